// Calls the engine's scripts. After the windows have ended, calls fail.
#pragma once

#include <string>

#include "ui/engine.h"

namespace pelmo {

class Script_adapter {
 public:
  /// The only object of the process. The first call creates it, and must come from the thread that
  /// drives the windows.
  static Script_adapter& Instance();

  bool Init();
  void Uninit();

  /// Null when there is no Lua state.
  lua_State* GetLuaState() const;
  bool DoFile(const std::string& path);

  /// Calls a global Lua function, such as "utility.open_browser". The signature has a letter for
  /// each argument: "i" a 32-bit number, "s" a text. False when the function is missing or ends
  /// with an error.
  template <typename... Arguments>
  bool CallFunction(const std::string& name, const char* signature, Arguments... arguments) {
    return manager_ && manager_->ExecuteFunction(name.c_str(), signature, arguments...) != 0;
  }

 private:
  Script_adapter();

  TVanduPtr<Vandu::IUILuaScriptManager> manager_;
  bool initialized_ = false;
};

}  // namespace pelmo
