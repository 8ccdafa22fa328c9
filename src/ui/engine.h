// Finds and loads the UI engine, a shared object beside the library, and creates its components.
//
//   TVanduPtr<Vandu::IUILib> ui_lib(EngineIniPath());
//   if (ui_lib) ui_lib->ClearAll();
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

#include "contract/vandu.h"

namespace pelmo {

/// The path of "Vandu\Vandu.ini" beside this library.
std::string EngineIniPath();

/// The path of the factory library that the engine's ini file names.
std::string FactoryLibraryPath(std::string_view ini_path);

/// Describes why the engine can't be loaded, with the name of the file.
std::string WhyThereIsNoEngine();

/// Returns null when there is no engine, and writes the reason to the debug output. An empty path
/// stands for "Vandu.ini" beside the program.
Vandu::IComponent* MakeEngineComponent(uint32_t class_number, std::string_view ini_path);
void ReleaseEngineComponent(Vandu::IComponent* component);

/// Passes the path of the configuration to the engine.
void LoadVanduConfig();

/// Owns a component of the engine, or nothing when there is no engine.
template <typename T>
class TVanduPtr {
 public:
  explicit TVanduPtr(std::string_view ini_path = {})
      : component_(static_cast<T*>(MakeEngineComponent(ClassNumber(), ini_path))) {}
  ~TVanduPtr() {
    if (component_ != nullptr) ReleaseEngineComponent(component_);
  }
  TVanduPtr(const TVanduPtr&) = delete;
  TVanduPtr& operator=(const TVanduPtr&) = delete;

  T* get() const { return component_; }
  T* operator->() const { return component_; }
  explicit operator bool() const { return component_ != nullptr; }

 private:
  static constexpr uint32_t ClassNumber() {
    if constexpr (std::is_same_v<T, Vandu::IUILib>) return Vandu::kUILib;
    if constexpr (std::is_same_v<T, Vandu::IUIConfig>) return Vandu::kUIConfig;
    if constexpr (std::is_same_v<T, Vandu::IUILuaScriptManager>) return Vandu::kUILuaScriptManager;
  }

  T* const component_;
};

}  // namespace pelmo
