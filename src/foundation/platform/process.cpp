#include "platform/process.h"

#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <climits>
#include <cstdlib>
#include <memory>

#include "platform/file_descriptor.h"
#include "platform/text.h"

namespace pelmo::platform {
namespace {

std::string Variable(const char* name) {
  const char* value = std::getenv(name);
  return value == nullptr ? "" : value;
}

/// The program that /proc/PROCESS/exe leads to; the system marks files that are gone.
std::string ProgramOf(const std::string& process) {
  constexpr std::string_view kDeleted = " (deleted)";
  char target[PATH_MAX];
  const ssize_t size = readlink(("/proc/" + process + "/exe").c_str(), target, sizeof target);
  std::string path(target, static_cast<size_t>(std::max<ssize_t>(size, 0)));
  if (path.ends_with(kDeleted)) path.resize(path.size() - kDeleted.size());
  return path;
}

/// The program's name as the process states it: the link to the program of another user's process
/// can't be read.
std::string FirstArgumentOf(const std::string& process) {
  const std::string arguments = ReadWholeFile("/proc/" + process + "/cmdline").value_or("");
  return arguments.substr(0, arguments.find('\0'));
}

/// The file under a path that UTF-16 and JSON can hold too: a folder whose name is no UTF-8 gets
/// another one, which lasts as long as this process.
std::string SpeltInUtf8(const std::string& path) {
  if (WideToUtf8(Utf8ToWide(path)) == path) return path;
  const size_t name = path.rfind('/');
  const int folder = OpenDescriptor(path.substr(0, name), O_PATH | O_DIRECTORY).Release();
  if (folder < 0) return path;
  return "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(folder) + path.substr(name);
}

std::string FindLibraryPath() {
  Dl_info info;
  link_map* library = nullptr;
  if (dladdr1(reinterpret_cast<const void*>(&FindLibraryPath), &info,
              reinterpret_cast<void**>(&library), RTLD_DL_LINKMAP) == 0) {
    return {};
  }
  if (*library->l_name == 0) return ExecutablePath();  // linked into the program itself
  const std::unique_ptr<char, void (*)(void*)> path(realpath(library->l_name, nullptr), std::free);
  return path ? PortablePath(SpeltInUtf8(path.get())) : std::string();
}

/// The host may have loaded the library by a relative path, and may change its current folder
/// later: so the full path is worked out while the library is being loaded.
[[gnu::constructor]] void RememberLibraryPath() { LibraryPath(); }

/// "HOST:PORT" of an HTTP proxy's address. No name and no password: the text may be logged.
std::string ProxyAddress(std::string_view address) {
  if (const size_t scheme = address.find("://"); scheme != address.npos) {
    if (address.substr(0, scheme) != "http") return {};
    address.remove_prefix(scheme + 3);
  }
  address = address.substr(0, address.find_first_of("/?#"));
  return std::string(address.substr(address.rfind('@') + 1));
}

}  // namespace

uint32_t CurrentProcessId() { return static_cast<uint32_t>(getpid()); }

std::string ComputerName() {
  char name[HOST_NAME_MAX + 1] = {};
  return gethostname(name, sizeof name - 1) == 0 ? name : "";
}

uint32_t CurrentUserId() { return geteuid(); }

void InForkedChild(void (*action)()) { pthread_atfork(nullptr, nullptr, action); }

void OpenStandardStreams() {
  int file;
  do {
    file = open("/dev/null", O_RDWR);  // gets the lowest free number
  } while (file >= 0 && file <= STDERR_FILENO);
  if (file >= 0) close(file);
}

void KeepFromPrograms(int descriptor) { fcntl(descriptor, F_SETFD, FD_CLOEXEC); }

const std::string& Scope() {
  static const std::string& scope = *new std::string([] {
    const std::string value = Variable("ORVA_SCOPE");
    return value.empty() ? "orva" : value;
  }());
  return scope;
}

const std::string& ExecutablePath() {
  static const std::string& path = *new std::string(PortablePath(ProgramOf("self")));
  return path;
}

const std::string& LibraryPath() {
  static const std::string& path = *new std::string(FindLibraryPath());
  return path;
}

std::vector<std::string> RunningPrograms() {
  std::vector<uint32_t> processes;
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir("/proc"), closedir);
  while (const dirent* entry = folder ? readdir(folder.get()) : nullptr) {
    const std::string_view name = entry->d_name;
    uint32_t process = 0;
    std::from_chars(name.data(), name.data() + name.size(), process);
    if (process != 0) processes.push_back(process);
  }
  std::ranges::sort(processes);

  std::vector<std::string> names;
  for (const uint32_t process : processes) {
    std::string path = ProgramOf(std::to_string(process));
    if (path.empty()) path = FirstArgumentOf(std::to_string(process));
    if (!path.empty()) names.push_back(path.substr(path.rfind('/') + 1));
  }
  return names;
}

std::optional<ProxyConfig> ReadProxyConfig() {
  ProxyConfig config;
  for (const auto& [scheme, lower, upper] : {std::tuple("http=", "http_proxy", "HTTP_PROXY"),
                                             std::tuple("https=", "https_proxy", "HTTPS_PROXY")}) {
    const std::string value = Variable(lower);
    const std::string address = ProxyAddress(value.empty() ? Variable(upper) : value);
    if (address.empty()) continue;
    if (!config.static_text.empty()) config.static_text += ';';
    config.static_text += scheme + address;
  }
  return config;
}

}  // namespace pelmo::platform
