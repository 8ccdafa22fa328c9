// The functions with which the library gets the engine's objects. There is one object of each
// class, which is never deleted.
#include "config.h"
#include "contract/vandu.h"
#include "script_manager.h"
#include "ui_lib.h"

namespace ui {
namespace {

class Factory final : public Vandu::ComponentFactory {
 public:
  Vandu::IComponent* CreateInstance(uint32_t class_number, const char16_t*) override {
    switch (class_number) {
      case Vandu::kUIConfig:
        return &UIConfig::Instance();
      case Vandu::kUILib:
        return &UILib::Instance();
      case Vandu::kUILuaScriptManager:
        return &ScriptManager::Instance();
    }
    return nullptr;
  }
  int32_t ReleaseInstance(Vandu::IComponent*) override { return 1; }
};

}  // namespace
}  // namespace ui

extern "C" __attribute__((visibility("default"))) Vandu::ComponentFactory* CreateComponent(
    uint32_t component, uint32_t) {
  static ui::Factory& factory = *new ui::Factory;
  return component == Vandu::kComponentFactory ? &factory : nullptr;
}
