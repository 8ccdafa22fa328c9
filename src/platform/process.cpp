#include "platform/process.h"

#include <dirent.h>
#include <dlfcn.h>
#include <elf.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "platform/error.h"
#include "platform/version_note.h"

namespace pelmo::platform {
namespace {

std::string ReadLink(const std::string& path) {
  char target[PATH_MAX];
  ssize_t size = readlink(path.c_str(), target, sizeof target);
  return size < 0 ? std::string() : std::string(target, static_cast<size_t>(size));
}

std::string FindLibrary() {
  Dl_info info;
  if (dladdr(reinterpret_cast<const void*>(&FindLibrary), &info) == 0) return {};
  std::unique_ptr<char, decltype(&free)> path(realpath(info.dli_fname, nullptr), free);
  return path ? PortablePath(path.get()) : std::string();
}

/// Resolved while the library loads: the loader may have been given a relative path.
[[gnu::constructor]] void RememberLibraryPath() { LibraryPath(); }

template <typename T>
bool ReadAt(const File& file, uint64_t offset, T* value) {
  return file.ReadAt(offset, std::as_writable_bytes(std::span(value, 1))) == sizeof *value;
}

}  // namespace

uint32_t CurrentProcessId() { return static_cast<uint32_t>(getpid()); }
uint32_t CurrentUserId() { return getuid(); }

const std::string& Scope() {
  static const std::string& scope = *new std::string([] {
    const char* value = std::getenv("ORVA_SCOPE");
    return value != nullptr && *value != 0 ? value : "orva";
  }());
  return scope;
}

const std::string& ExecutablePath() {
  static const std::string& path = *new std::string(PortablePath(ReadLink("/proc/self/exe")));
  return path;
}

const std::string& LibraryPath() {
  static const std::string& path = *new std::string(FindLibrary());
  return path;
}

std::optional<std::array<uint16_t, 4>> FileVersion(const PathText& path) {
  std::optional<File> file =
      File::Open(path, Access::kRead, Share::kAll, Disposition::kOpenExisting);
  if (!file) return std::nullopt;

  Elf64_Ehdr head;
  bool elf = ReadAt(*file, 0, &head) && std::memcmp(head.e_ident, ELFMAG, SELFMAG) == 0 &&
             head.e_ident[EI_CLASS] == ELFCLASS64;
  for (int i = 0; elf && i < head.e_phnum; ++i) {
    Elf64_Phdr segment;
    if (!ReadAt(*file, head.e_phoff + i * sizeof segment, &segment)) break;
    if (segment.p_type != PT_NOTE) continue;
    VersionNote note;
    const VersionNote wanted;
    for (uint64_t at = 0; at + sizeof note <= segment.p_filesz; at += 4) {
      if (!ReadAt(*file, segment.p_offset + at, &note)) break;
      if (std::memcmp(&note, &wanted, offsetof(VersionNote, numbers)) == 0) {
        return std::to_array(note.numbers);
      }
    }
  }
  SetLastError(kNoVersionBlock);
  return std::nullopt;
}

std::vector<std::string> RunningPrograms() {
  std::vector<long> processes;
  if (DIR* folder = opendir("/proc")) {
    while (const dirent* entry = readdir(folder)) {
      if (long number = std::strtol(entry->d_name, nullptr, 10)) processes.push_back(number);
    }
    closedir(folder);
  }
  std::sort(processes.begin(), processes.end());

  std::vector<std::string> names;
  for (long process : processes) {
    std::string path = ReadLink("/proc/" + std::to_string(process) + "/exe");
    if (!path.empty()) names.push_back(path.substr(path.rfind('/') + 1));
  }
  return names;
}

std::optional<ProxyConfig> ReadProxyConfig() {
  ProxyConfig config;
  for (std::string scheme : {"http", "https"}) {
    std::string upper = scheme;
    std::transform(upper.begin(), upper.end(), upper.begin(), [](char c) { return c - 32; });
    const char* value = std::getenv((scheme + "_proxy").c_str());
    if (value == nullptr) value = std::getenv((upper + "_PROXY").c_str());
    if (value == nullptr) continue;

    std::string_view address = value;
    if (size_t at = address.find("://"); at != address.npos) address.remove_prefix(at + 3);
    if (size_t at = address.rfind('@'); at != address.npos) address.remove_prefix(at + 1);
    address = address.substr(0, address.find('/'));
    if (address.empty()) continue;
    if (!config.static_text.empty()) config.static_text += ';';
    config.static_text += scheme + "=" + std::string(address);
  }
  return config;
}

}  // namespace pelmo::platform
