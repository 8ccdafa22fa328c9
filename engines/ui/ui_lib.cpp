#include "ui_lib.h"

#include <vector>

#include "codec/encoding.h"
#include "config.h"
#include "host.h"
#include "screen.h"

namespace ui {
namespace {

/// Drives all controls: each `Ring` is one step.
class Clock final : public Vandu::IUIClock {
 public:
  void Ring() override { UILib::Instance().Step(); }
};

}  // namespace

UILib& UILib::Instance() {
  static UILib& lib = *new UILib;
  return lib;
}

int32_t UILib::RestoreFromXMLFile(const char16_t* file, int32_t) {
  if (controls_.empty()) Step();  // the program may have ended since the last window
  if (!Screen::Instance().Start()) {
    Log("[UI engine]the program that shows windows cannot be started");
    return 0;
  }
  uint32_t dialog_id = 0;
  ReadXml(UIConfig::Instance().layout_root() + pelmo::WideToUtf8(file), [&](const XmlNode& node) {
    std::unique_ptr<Control> dialog = Control::Make(++last_id_, node, nullptr);
    if (!dialog) return;
    dialog_id = last_id_;
    Control* parent = (controls_[dialog_id] = std::move(dialog)).get();
    for (const XmlNode* child = node.first_node(); child; child = child->next_sibling()) {
      if (auto control = Control::Make(++last_id_, *child, parent)) {
        controls_[last_id_] = std::move(control);
      }
    }
  });
  return static_cast<int32_t>(dialog_id);
}

void UILib::ClearAll() {
  controls_.clear();
  Screen::Instance().Stop();
}

int32_t UILib::DeleteControl(int32_t id) {
  const auto found = controls_.find(static_cast<uint32_t>(id));
  if (found == controls_.end()) return 0;
  const Control* control = found->second.get();
  std::erase_if(controls_, [=](const auto& entry) { return entry.second->dialog() == control; });
  controls_.erase(static_cast<uint32_t>(id));
  return 1;
}

template <typename Condition>
uint32_t UILib::FindLast(Condition condition) const {
  for (auto entry = controls_.rbegin(); entry != controls_.rend(); ++entry) {
    if (condition(*entry->second)) return entry->first;
  }
  return 0;
}

uint32_t UILib::GetControlID(const char16_t* name, int32_t) {
  return FindLast(
      [name = pelmo::WideToUtf8(name)](const Control& control) { return control.name() == name; });
}

uint32_t UILib::GetControlIDbyCustomID(uint32_t custom_id) {
  return FindLast(
      [=](const Control& control) { return custom_id != 0 && control.custom_id() == custom_id; });
}

Vandu::IControl* UILib::GetControlPtr(int32_t id) {
  const auto found = controls_.find(static_cast<uint32_t>(id));
  return found != controls_.end() ? found->second->interface() : nullptr;
}

Vandu::IUIClock* UILib::GetUIClock(int32_t) {
  static Clock& clock = *new Clock;
  return &clock;
}

void UILib::Tell(uint32_t id, const Json::Value& event) {
  const auto found = controls_.find(id);
  if (found != controls_.end()) found->second->OnEvent(event);
}

void UILib::Step() {
  const auto on_event = [this](const Json::Value& event) {
    const Json::Value& id = event[event.isMember("window") ? "window" : "control"];
    if (id.isUInt()) Tell(id.asUInt(), event);
  };
  const auto on_end = [this] {
    std::vector<uint32_t> dialogs;
    for (const auto& [id, control] : controls_) {
      if (control->dialog() == nullptr) dialogs.push_back(id);
    }
    Json::Value lost;
    lost["event"] = "lost";
    for (uint32_t id : dialogs) Tell(id, lost);
  };
  Screen::Instance().Receive(on_event, on_end);
}

}  // namespace ui
