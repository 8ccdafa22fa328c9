// The controls that layouts can hold: dialogs, and texts, buttons, pictures and web pages in them.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "contract/vandu.h"
#include "xml.h"

namespace ui {

/// What all kinds have in common, whichever interface scripts see.
class Control {
 public:
  virtual ~Control() = default;

  /// Makes it from its element of a layout, in a dialog that is shown or will be. Null for an
  /// element that is no control.
  static std::unique_ptr<Control> Make(uint32_t id, const XmlNode& node, Control* dialog);

  virtual Vandu::IControl* interface() = 0;
  virtual void OnEvent(const Json::Value& /*event*/) {}

  uint32_t id() const { return id_; }
  uint32_t custom_id() const { return custom_id_; }
  const std::string& name() const { return name_; }
  Control* dialog() const { return dialog_; }  // null for a dialog

 protected:
  Control(uint32_t id, const XmlNode& node, Control* dialog);

  void Send(const char* command, Json::Value values = {});
  void Raise(int32_t event_id, const std::map<int32_t, std::string>& texts);

  const uint32_t id_;
  const std::string name_;
  const uint32_t custom_id_;
  Control* const dialog_;
  std::map<int32_t, std::string> functions_;  // of scripts, by the event that they want to hear of
  bool is_visible_ = true;
};

}  // namespace ui
