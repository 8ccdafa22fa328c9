#include "ui/qmf_ui.h"

#include <set>
#include <utility>
#include <vector>

#include "base/log.h"
#include "base/path.h"
#include "codec/encoding.h"
#include "lua/lua.h"
#include "platform/screen.h"
#include "ui/engine.h"
#include "ui/event_center.h"
#include "ui/file_sys.h"
#include "ui/host_services.h"
#include "ui/lua_package.h"
#include "ui/script/text_functions.h"
#include "ui/script_adapter.h"

namespace pelmo {

struct Qmf_ui::Pimpl {
  const TVanduPtr<Vandu::IUILib> ui_lib{(LoadVanduConfig(), EngineIniPath())};
  EventCenter events{
      {.event =
           [](const std::string& name, uint32_t event_id, const std::string& text) {
             return Script_adapter::Instance().CallFunction(name, "is", event_id, text.c_str());
           },
       .interval =
           [](const std::string& name, uint32_t user_data, int32_t time) {
             return Script_adapter::Instance().CallFunction(name, "ii", user_data, time);
           }}};
  std::set<uint32_t> deleted_controls;
  std::vector<std::weak_ptr<IQmfUIObserver>> observers;
};

IQmf_ui* GetQMFUI() {
  static Qmf_ui& ui = *new Qmf_ui;
  return &ui;
}

Qmf_ui::Qmf_ui() : pimpl_((QMFUISetting::Instance(), std::make_shared<Pimpl>())) {
  Script_adapter::Instance();
  ORVA_LOG(kTrace, "[Qmf_ui] Qmf_ui construction.");
}

// Start and end

bool Qmf_ui::Init() {
  ORVA_LOG(kTrace, "Qmf_ui init");
  if (!pimpl_) return false;
  if (QMFUISetting::Instance() == nullptr) {
    ORVA_LOG(kError,
             "[Qmf_ui]the game runs without the library's windows, on which players sign in: there "
             "is no shared memory to be had in /dev/shm, error = {}",
             QMFUISetting::PublishError());
    return true;
  }
  if (!pimpl_->ui_lib) ORVA_LOG(kError, "[Qmf_ui]{}", WhyThereIsNoEngine());
  if (!OpenLua()) {
    ORVA_LOG(kError, "[Qmf_ui]liblua5.1.so.0 cannot be loaded: the package liblua5.1-0 has it");
  }
  return Script_adapter::Instance().Init() && LoadScriptFile();
}

void Qmf_ui::InitUI() {
  if (pimpl_) LoadScriptFile();
}

bool Qmf_ui::LoadScriptFile() {
  Script_adapter& scripts = Script_adapter::Instance();
  if (lua_State* lua = scripts.GetLuaState(); lua != nullptr && OpenLua()) {
    RegisterTextFunctions(lua);
    RegisterQmfUiLuaPackage(lua);
  }
  if (!scripts.DoFile("init.lua")) {
    LogUnreadableUiArchive();
    if (scripts.GetLuaState() != nullptr) {
      ORVA_LOG(kError,
               "[Qmf_ui]the scripts in the folder \"Vandu\" don't run. Is it the one that "
               "came with this library?");
    }
    return ORVA_FAIL(false, "[Qmf_ui]LoadScriptFile Fail.");
  }
  std::string pattern = JoinPath(GetModuleDirectory(), "Vandu\\?.dll");
  TryUtf8ToAnsi(pattern, &pattern);
  if (!scripts.CallFunction("add_cpath", "s", pattern.c_str())) {
    return ORVA_FAIL(false, "[Qmf_ui]add cpath Fail.");
  }
  return true;
}

void Qmf_ui::Uninitialize() {
  if (!pimpl_) return;
  const std::shared_ptr<Pimpl> self = std::exchange(pimpl_, nullptr);
  if (self->ui_lib) self->ui_lib->ClearAll();
  self->events.ClearLuaListeners();
  Script_adapter::Instance().Uninit();
  if (QMFUISetting* setting = QMFUISetting::Instance()) setting->ReleaseArchive();
}

void Qmf_ui::Update(double now) {
  const std::shared_ptr<Pimpl> self = pimpl_;
  if (!self) return;
  // Controls that scripts add to the list meanwhile are deleted in the next step.
  for (uint32_t control_id : std::exchange(self->deleted_controls, {})) {
    if (self->ui_lib) self->ui_lib->DeleteControl(static_cast<int32_t>(control_id));
  }
  self->events.Update(now);
}

// Scripts and the library

void Qmf_ui::AddLuaListener(uint32_t event_id, const char* function) {
  if (pimpl_ && function != nullptr) pimpl_->events.AddLuaListener(event_id, function);
}

void Qmf_ui::RemoveLuaListener(uint32_t event_id, const char* function) {
  if (pimpl_ && function != nullptr) pimpl_->events.RemoveLuaListener(event_id, function);
}

void Qmf_ui::AddInterval(const char* function, uint32_t interval, uint32_t user_data) {
  if (pimpl_ && function != nullptr) pimpl_->events.AddInterval(function, interval, user_data);
}

void Qmf_ui::RemoveInterval(const char* function, uint32_t user_data) {
  if (pimpl_ && function != nullptr) pimpl_->events.RemoveInterval(function, user_data);
}

bool Qmf_ui::SendToLua(uint32_t event_id, const char* text) {
  const std::shared_ptr<Pimpl> self = pimpl_;
  return self && text != nullptr && self->events.SendToLua(event_id, text);
}

bool Qmf_ui::ExecuteLua(const std::string& function, const std::string& text) {
  return Script_adapter::Instance().CallFunction(function, "s", text.c_str());
}

void Qmf_ui::AddObserver(std::weak_ptr<IQmfUIObserver> observer) {
  if (pimpl_) pimpl_->observers.push_back(std::move(observer));
}

void Qmf_ui::SendToCpp(uint32_t number, const char* text) {
  const std::shared_ptr<Pimpl> self = pimpl_;
  if (!self || text == nullptr) return;
  const size_t count = self->observers.size();  // an observer may add others, not called yet
  for (size_t i = 0; i < count; ++i) {
    const std::shared_ptr<IQmfUIObserver> observer = self->observers[i].lock();
    std::string copy = text;
    if (observer) observer->OnLuaCall(number, copy);
  }
}

// Windows

Vandu::IUILib* Qmf_ui::GetUILib() { return pimpl_ ? pimpl_->ui_lib.get() : nullptr; }

void Qmf_ui::DelayDeleteCtrl(uint32_t control_id) {
  if (pimpl_) pimpl_->deleted_controls.insert(control_id);
}

Vandu::HWND Qmf_ui::number_to_hwnd(int64_t number) { return static_cast<Vandu::HWND>(number); }

Vandu::RECT Qmf_ui::GetWindowsTaskbarPosition() {
  const auto area = platform::TaskBarArea().value_or(platform::ScreenArea{});
  return {area.left, area.top, area.right, area.bottom};
}

void Qmf_ui::SetControlParent(uint32_t custom_id, Vandu::HWND parent, Vandu::RECT area) {
  Vandu::IUILib* ui_lib = GetUILib();
  if (ui_lib == nullptr) return;
  Vandu::IControl* control =
      ui_lib->GetControlPtr(static_cast<int32_t>(ui_lib->GetControlIDbyCustomID(custom_id)));
  if (control == nullptr) {
    ORVA_LOG(kError, "[Qmf_ui]SetControlParent invalid control.");
    return;
  }
  const auto window = static_cast<uint64_t>(control->GetHwnd());
  if (!platform::IsScreenWindow(window)) {
    ORVA_LOG(kError, "[Qmf_ui]SetControlParent invalid hwnd.");
    return;
  }
  platform::PutIntoWindow(window, static_cast<uint64_t>(parent),
                          {area.left, area.top, area.right, area.bottom});
  ORVA_LOG(kTrace, "[Qmf_ui]SetControlParent done.");
}

}  // namespace pelmo
