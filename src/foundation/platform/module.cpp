#include "platform/module.h"

#include <dlfcn.h>
#include <link.h>

#include <string>
#include <utility>

#include "platform/error.h"
#include "platform/text.h"

namespace pelmo::platform {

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
  void* handle = dlopen(SystemPath(path).c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
  if (handle == nullptr) SetLastError(kModuleNotFound);
  return Module(handle);
}

std::string Module::TakeLoadError() {
  const char* const error = dlerror();
  return error != nullptr ? error : "";
}

void* Module::Symbol(const char* name) const {
  return handle_ != nullptr ? dlsym(handle_, name) : nullptr;
}

}  // namespace pelmo::platform
