// For games that load the library at run time instead of linking it.
//
//   pelmo::OrvaLibrary orva("liborva.so");
//   if (!orva) return Fail(dlerror());
//   orva.Initialize(game_id, arguments);
//   orva.Component<pelmo::OrvaUtils>()->GetTimeFromServer();
#pragma once

#include <dlfcn.h>

#include <string>
#include <typeinfo>

#include "orva/platform.h"

namespace pelmo {

/// The seven functions under their names without "Orva". The library stays loaded for good.
class OrvaLibrary {
 public:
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
    std::string name = typeid(T).name();  // "N5pelmo9OrvaUtilsE"
    name.pop_back();
    T& (*instance)() = nullptr;
    Find(("_Z" + name + "8InstanceEv").c_str(), &instance);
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
