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
  /// Waits for the script that calls it. After it every call answers 0.
  void UnInitialize() override;
  /// A path below the scripts' root, or one that says where it begins.
  int32_t LoadScriptFile(const char16_t* path) override;
  int32_t ExecuteFunction(Vandu::LPCSTR name, Vandu::LPCSTR signature,
                          Vandu::ArgumentList& arguments) override;
  int32_t ExecuteFunction(Vandu::LPCSTR name, Vandu::LPCSTR signature, ...) override;

  /// The same for a function that is told of a control's event.
  void TellOfEvent(const std::string& function, uint32_t control, Vandu::IVariableParam& event);

  /// For an object that is about to go. Scripts know objects by their address, which may soon be
  /// that of an object of another class. A script that still holds the old one gets an error from
  /// each use.
  void Forget(const Vandu::IComponent* object);

 private:
  bool PushFunction(const char* name);
  int32_t Run(int argument_count);

  lua_State* lua_ = nullptr;
  int running_ = 0;
  bool has_ended_ = false;
};

}  // namespace ui
