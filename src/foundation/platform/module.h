// Other shared objects in this process. They stay loaded: what they have given out may be in use.
#pragma once

#include <string_view>

#include "platform/file.h"

namespace pelmo::platform {

class Module {
 public:
  /// One that somebody has loaded, by its file name without regard to case.
  static Module FindLoaded(std::string_view file_name);
  /// Keeps its names to itself.
  static Module Load(const PathText& path);

  explicit operator bool() const { return handle_ != nullptr; }

  /// Null when it exports no function of that plain name.
  template <typename Function>
  Function* Find(const char* name) const {
    return reinterpret_cast<Function*>(Symbol(name));
  }

 private:
  explicit Module(void* handle) : handle_(handle) {}
  void* Symbol(const char* name) const;

  void* handle_ = nullptr;
};

}  // namespace pelmo::platform
