// The way into the engine's scripts. It stays after the windows have gone: calls then find nobody.
#pragma once

#include <string>

#include "ui/engine.h"

namespace pelmo {

class Script_adapter {
 public:
  /// The one of the process; made by the first call, on the thread that drives the windows.
  static Script_adapter& Instance();

  bool Init();
  void Uninit();

  /// Null while there is none.
  lua_State* GetLuaState() const;
  bool DoFile(const std::string& path);

  /// Calls a global Lua function, such as "utility.open_browser". The signature has a letter for
  /// each argument: "i" a 32-bit number, "s" a text. False when it is missing or ended with an
  /// error.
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
