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

/// The common part of all controls. Scripts use the interfaces of the different kinds.
class Control {
 public:
  virtual ~Control() = default;

  /// Creates a control of a dialog from an element of its layout. Null when the element is no
  /// control.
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
  std::map<int32_t, std::string> functions_;  // names of script functions, by event
  bool is_visible_ = true;
};

}  // namespace ui
