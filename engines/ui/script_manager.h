// Runs the windows' scripts in the one Lua state of the process.
#pragma once

#include <string>

#include "contract/vandu.h"
#include "lua/lua.h"

namespace ui {

class ScriptManager final : public Vandu::IUILuaScriptManager {
 public:
  static ScriptManager& Instance();

  uint32_t GetComponentID() override { return Vandu::kUILuaScriptManager; }
  lua_State* GetLuaState() override { return lua_; }

  int32_t Initialize() override;
  /// Ends all scripts. When a script calls this, it still runs to its end. Every later call returns
  /// 0.
  void UnInitialize() override;
  /// Runs a file. The path is absolute, or relative to the root folder of the scripts.
  int32_t LoadScriptFile(const char16_t* path) override;
  int32_t ExecuteFunction(Vandu::LPCSTR name, Vandu::LPCSTR signature,
                          Vandu::ArgumentList& arguments) override;
  int32_t ExecuteFunction(Vandu::LPCSTR name, Vandu::LPCSTR signature, ...) override;

  /// Calls a function with an event of a control.
  void TellOfEvent(const std::string& function, uint32_t control, Vandu::IVariableParam& event);

  /// Must be called before an object is deleted. Scripts refer to objects by address, and an object
  /// of another class may get the same one later. A script that still uses the deleted object gets
  /// an error.
  void Forget(const Vandu::IComponent* object);

 private:
  bool PushFunction(const char* name);
  int32_t Run(int argument_count);

  lua_State* lua_ = nullptr;
  int running_ = 0;
  bool has_ended_ = false;
};

}  // namespace ui
