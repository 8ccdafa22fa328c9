#include "ui/script_adapter.h"

#include "codec/encoding.h"

namespace pelmo {

Script_adapter& Script_adapter::Instance() {
  static Script_adapter& adapter = *new Script_adapter;
  return adapter;
}

Script_adapter::Script_adapter() : manager_((LoadVanduConfig(), EngineIniPath())) {}

bool Script_adapter::Init() {
  if (manager_ && manager_->Initialize() == 0) return false;
  initialized_ = true;
  return true;
}

void Script_adapter::Uninit() {
  if (initialized_ && manager_) manager_->UnInitialize();
}

lua_State* Script_adapter::GetLuaState() const {
  return manager_ ? manager_->GetLuaState() : nullptr;
}

bool Script_adapter::DoFile(const std::string& path) {
  return manager_ && manager_->LoadScriptFile(Utf8ToWide(path).c_str()) != 0;
}

}  // namespace pelmo
