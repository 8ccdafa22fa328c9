#include "platform/module.h"

#include <dlfcn.h>
#include <link.h>

#include <string>
#include <utility>

#include "platform/error.h"
#include "platform/text.h"

namespace pelmo::platform {
namespace {

constexpr int kMode = RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE;

/// The function that the process has under this name: the game's own, where it brings one.
void* GamesFunction(const char* name) { return dlsym(dlopen(nullptr, RTLD_LAZY), name); }

/// Whether this library calls another function of this name than the game. Then the game has its
/// own, and has opened the library with `RTLD_DEEPBIND` to keep both apart.
bool IsKeptApart(const char* name) {
  void* const function = GamesFunction(name);
  return function != nullptr && function != dlsym(RTLD_DEFAULT, name);
}
bool IsOpenSslKeptApart() { return IsKeptApart("ERR_clear_error"); }
bool IsJsonKeptApart() { return IsKeptApart("_ZN4Json5ValueD1Ev"); }

}  // namespace

Module Module::FindLoaded(std::string_view file_name) {
  std::pair search(file_name, std::string());
  const auto compare = [](dl_phdr_info* info, size_t, void* data) {
    auto& [wanted, found] = *static_cast<decltype(search)*>(data);
    const std::string_view path = info->dlpi_name;
    if (!SameName(path.substr(path.rfind('/') + 1), wanted)) return 0;
    found = path;
    return 1;
  };
  if (dl_iterate_phdr(compare, &search) == 0) return Module(nullptr);
  return Module(dlopen(search.second.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NOLOAD));
}

Module Module::Load(const PathText& path) {
  // The module must be kept apart from such a game, too, but from no other one: `RTLD_DEEPBIND`
  // would also part it from variables like `std::cout`, of which programs have copies.
  const bool is_apart = IsOpenSslKeptApart() || IsJsonKeptApart();
  void* handle = dlopen(SystemPath(path).c_str(), kMode | (is_apart ? RTLD_DEEPBIND : 0));
  if (handle == nullptr) SetLastError(kModuleNotFound);
  return Module(handle);
}

Module Module::LoadCurl() {
  constexpr char kName[] = "libcurl.so.4";
  void* const c_library = dlopen("libc.so.6", RTLD_LAZY);
  link_map* place = nullptr;
  dlinfo(c_library, RTLD_DI_LINKMAP, &place);
  const std::string path = place->l_name;

  // Without `RTLD_DEEPBIND`, libcurl would call functions of the game's libcurl or OpenSSL. It is
  // left out elsewhere, since libcurl then passes by what players preload, such as a proxy.
  const bool is_apart = GamesFunction("curl_easy_init") != nullptr || IsOpenSslKeptApart();
  const int mode = kMode | (is_apart ? RTLD_DEEPBIND : 0);
  void* const handle = dlopen((path.substr(0, path.rfind('/') + 1) + kName).c_str(), mode);
  return Module(handle != nullptr ? handle : dlopen(kName, mode));
}

std::string Module::TakeLoadError() {
  const char* const error = dlerror();
  return error != nullptr ? error : "";
}

void* Module::Symbol(const char* name) const {
  return handle_ != nullptr ? dlsym(handle_, name) : nullptr;
}

}  // namespace pelmo::platform
