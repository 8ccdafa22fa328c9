// For games that load the library at run time instead of linking it.
//
//   pelmo::OrvaLibrary orva("./liborva.so");
//   if (!orva) return Fail(dlerror());
//   orva.Initialize(game_id, arguments);
//   orva.Component<pelmo::OrvaUtils>()->GetTimeFromServer();
#pragma once

#include <dlfcn.h>

#include <string>

#include "orva/platform.h"

namespace pelmo {

/// The seven functions under their names without "Orva". The library stays loaded for good.
class OrvaLibrary {
 public:
  /// A path without a "/" is looked for in the system's folders only.
  explicit OrvaLibrary(const char* path) : handle_(dlopen(path, RTLD_NOW | RTLD_LOCAL)) {
    if (handle_ == nullptr) return;
    Find("OrvaInitialize", &Initialize);
    Find("OrvaFinalize", &Finalize);
    Find("OrvaFireEvents", &FireEvents);
    Find("OrvaRegisterEvent", &RegisterEvent);
    Find("OrvaUnregisterEvent", &UnregisterEvent);
    Find("OrvaGetSdkVersion", &GetSdkVersion);
    Find("OrvaPlatformFactory", &PlatformFactory);
  }

  explicit operator bool() const { return PlatformFactory != nullptr; }

  /// What `T::Instance()` answers in the library; null when it has no such component.
  template <class T>
  T* Component() const {
    std::string name = __PRETTY_FUNCTION__;  // "... [with T = pelmo::OrvaUtils]", also without RTTI
    name = name.substr(name.rfind(':') + 1);
    name.pop_back();
    T& (*instance)() = nullptr;
    Find(("_ZN5pelmo" + std::to_string(name.size()) + name + "8InstanceEv").c_str(), &instance);
    return instance == nullptr ? nullptr : &instance();
  }

  decltype(&::OrvaInitialize) Initialize = nullptr;
  decltype(&::OrvaFinalize) Finalize = nullptr;
  decltype(&::OrvaFireEvents) FireEvents = nullptr;
  decltype(&::OrvaRegisterEvent) RegisterEvent = nullptr;
  decltype(&::OrvaUnregisterEvent) UnregisterEvent = nullptr;
  decltype(&::OrvaGetSdkVersion) GetSdkVersion = nullptr;
  decltype(&::OrvaPlatformFactory) PlatformFactory = nullptr;

 private:
  template <class Function>
  void Find(const char* name, Function* function) const {
    *function = reinterpret_cast<Function>(dlsym(handle_, name));
  }

  void* handle_;
};

}  // namespace pelmo
