// Other shared objects in this process. They are never unloaded, since pointers to their functions
// and data may still be in use.
#pragma once

#include <string>
#include <string_view>

#include "platform/file.h"

namespace pelmo::platform {

class Module {
 public:
  Module() = default;  // none
  /// Finds a shared object that the process has loaded already, by its file name in any case.
  static Module FindLoaded(std::string_view file_name);
  /// Loads a shared object. Its exported names are not used to link others.
  static Module Load(const PathText& path);
  /// Loads the libcurl that lies beside the system's C library, even where the game has loaded
  /// another one. That may be too old, or use another OpenSSL than this library.
  static Module LoadCurl();
  /// Why `Load` has just failed on this thread: the loader names the file that is missing.
  static std::string TakeLoadError();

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
