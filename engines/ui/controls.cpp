/*
 * Turns layout elements into controls that scripts operate and a partner program displays. Make
 * picks the class by the element's name, and the constructor announces the new control through
 * Screen at once; later changes go out as JSON commands too. Events come back through OnEvent,
 * which updates the control and calls Raise to run the script function that was set for the event.
 * That function may delete the control, so Raise must be the last thing a handler does.
 */
#include "controls.h"

#include <utility>

#include "codec/encoding.h"
#include "config.h"
#include "host.h"
#include "parameters.h"
#include "pictures.h"
#include "platform/file.h"
#include "platform/process.h"
#include "platform/text.h"
#include "screen.h"
#include "script_manager.h"

namespace ui {
namespace {

/// Implements the operations that the interfaces of all controls have.
template <typename Interface>
class ControlOf : public Control, public Interface {
 public:
  // Runs after the destructor of the derived class, so a dialog has already sent "close", but
  // before the Interface part is destroyed.
  ~ControlOf() override { ScriptManager::Instance().Forget(this); }

  Vandu::IControl* interface() override { return this; }

  Vandu::IControl* GetParent() override { return dialog_ ? dialog_->interface() : nullptr; }
  uint32_t GetControlID() override { return id_; }
  uint32_t GetCustomID() override { return custom_id_; }
  int32_t IsVisible() override { return is_visible_; }
  void Show(int32_t visible) override {
    is_visible_ = visible != 0;
    Json::Value values;
    values["visible"] = is_visible_;
    Send("visible", values);
  }
  int32_t SetScriptFunction(int32_t event_id, const char16_t* function) override {
    // A null function is stored as an empty name, which Raise treats like no function at all. That
    // is how a script unsets one.
    functions_[event_id] = function != nullptr ? pelmo::WideToUtf8(function) : "";
    return 1;
  }

 protected:
  using Control::Control;

  /// Adds the control to its dialog, at the place that the layout tells.
  void Add(const char* type, const XmlNode& node) {
    Json::Value values;
    values["type"] = type;
    values["window"] = dialog_->id();
    // The first pair is spelled out to give the list its type; the others can then be bare braces.
    for (const auto& [attribute, name] :
         {std::pair("X", "left"), {"Y", "top"}, {"Width", "width"}, {"Height", "height"}}) {
      values[name] = NumberAttribute(node, attribute);
    }
    values["style"] = Attribute(node, "Style");
    values["text"] = Attribute(node, "Text");
    Send("add", values);
  }
  void SendText(const char16_t* text) {
    Json::Value values;
    values["text"] = pelmo::WideToUtf8(text);
    Send("text", values);
  }
};

class Dialog final : public ControlOf<Vandu::ITDialog> {
 public:
  Dialog(uint32_t id, const XmlNode& node) : ControlOf(id, node, nullptr) {
    Json::Value values;
    values["title"] = Attribute(node, "Title");
    values["width"] = NumberAttribute(node, "Width");
    values["height"] = NumberAttribute(node, "Height");
    values["resizable"] = NumberAttribute(node, "Resizable") != 0;
    values["process"] = pelmo::platform::CurrentProcessId();
    SendOfWindow("open", values);
    // Control starts as visible, which suits the parts of a dialog. The dialog itself counts as
    // hidden until Show is called.
    is_visible_ = false;
  }
  ~Dialog() override { SendOfWindow("close"); }

  void Show(int32_t visible) override {
    is_visible_ = visible != 0;
    Json::Value values;
    values["visible"] = is_visible_;
    SendOfWindow("show", values);
  }
  Vandu::HWND GetHwnd() override { return window_; }

  void OnEvent(const Json::Value& event) override {
    if (event["event"] == "shown") {
      // The handle belongs to the other program's window and arrives only with this event, so
      // GetHwnd returns zero between Show and the event.
      window_ = static_cast<Vandu::HWND>(event["handle"].asUInt64());
    } else if (event["event"] == "closed" || event["event"] == "lost") {
      // The state is reset before Raise, so the script function already sees a hidden dialog
      // without a handle, and no member is touched after a possible deletion. The script gets the
      // event's own name, "closed" or "lost", as the result.
      is_visible_ = false;
      window_ = {};
      Raise(kOnDialogClose, {{kResult, event["event"].asString()}});
    }
  }

 private:
  void SendOfWindow(const char* command, Json::Value values = {}) {
    // Commands for a whole window carry the number as "window", those for a control as "control"
    // (see Control::Send).
    values["window"] = id_;
    Screen::Instance().Send(command, std::move(values));
  }

  Vandu::HWND window_{};
};

class Static final : public ControlOf<Vandu::ITStatic> {
 public:
  Static(uint32_t id, const XmlNode& node, Control* dialog) : ControlOf(id, node, dialog) {
    text_ = pelmo::Utf8ToWide(Attribute(node, "Text"));
    Add("text", node);
  }
  // The assignment comes first, so the text that is sent is the control's own copy. A pointer from
  // GetText holds until the next SetText.
  void SetText(const char16_t* text) override { SendText((text_ = text).c_str()); }
  const char16_t* GetText() override { return text_.c_str(); }

 private:
  std::u16string text_;
};

class Button final : public ControlOf<Vandu::ITButton> {
 public:
  Button(uint32_t id, const XmlNode& node, Control* dialog) : ControlOf(id, node, dialog) {
    caption_ = pelmo::Utf8ToWide(Attribute(node, "Text"));
    Add("button", node);
  }
  void SetCaption(const char16_t* text) override { SendText((caption_ = text).c_str()); }
  const char16_t* GetCaption() override { return caption_.c_str(); }
  void OnEvent(const Json::Value& event) override {
    if (event["event"] == "clicked") Raise(kOnClick, {});
  }

 private:
  std::u16string caption_;
};

class ImageBox final : public ControlOf<Vandu::IImageBox> {
 public:
  ImageBox(uint32_t id, const XmlNode& node, Control* dialog) : ControlOf(id, node, dialog) {
    Add("picture", node);
  }
  /// A picture from the web appears once it is downloaded.
  int32_t LoadFromFile(const char16_t* path) override {
    // Hands over the number instead of a pointer, because the control may be gone when a download
    // ends.
    return Pictures::Instance().Load(pelmo::WideToUtf8(path), id_);
  }
};

class Browser final : public ControlOf<Vandu::IXBlinkWebBrowser> {
 public:
  Browser(uint32_t id, const XmlNode& node, Control* dialog) : ControlOf(id, node, dialog) {
    Add("page", node);
  }

  using ControlOf::Show;
  // Leads to the int32_t overload, so both keep the same flag and send the same command.
  void Show(bool visible) override { ControlOf::Show(int32_t{visible}); }

  bool Navigate(const char16_t* address) override {
    address_ = pelmo::WideToUtf8(address);
    // Only http and https addresses have a site; for others nothing is sent.
    if (SiteOf(address_).empty()) return false;
    Json::Value values;
    values["address"] = address_;
    values["ca_file"] = CaFile();
    values["insistent"] = true;
    Send("navigate", values);
    return true;
  }
  void ExecuteJS(const char16_t* code) override {
    Json::Value values;
    values["code"] = pelmo::WideToUtf8(code);
    Send("script", values);
  }
  void Close() override { Show(false); }

  /// Ignores calls from pages of other sites, to which a link may have led.
  void OnEvent(const Json::Value& event) override {
    if (event["event"] != "called") return;
    if (SiteOf(event["address"].asString()) != SiteOf(address_)) {
      return Log("[UI engine]a page of another site has called " + event["name"].asString());
    }
    Raise(kOnPageCall,
          {{kFunctionName, event["name"].asString()}, {kFunctionJson, event["json"].asString()}});
  }

 private:
  /// Returns scheme, host and port in small letters; empty when the text is no web address.
  static std::string SiteOf(std::string_view address) {
    for (const auto& [scheme, port] :
         {std::pair<std::string_view, std::string_view>("http://", ":80"), {"https://", ":443"}}) {
      if (!pelmo::platform::SameName(address.substr(0, scheme.size()), scheme)) continue;
      // The search starts behind the scheme, whose own slashes would end the site too early. A
      // backslash ends it as well, since browsers read it as a slash in web addresses. Without a
      // path, the whole text is the site.
      std::string site(address.substr(0, address.find_first_of("/?#\\", scheme.size())));
      for (char& c : site) c = pelmo::platform::LowerAscii(c);
      // Dropping the default port makes both spellings equal: with https, Shop:443/cart and
      // shop/help both give the scheme and "shop". The colon is part of the comparison, so port
      // 8443 stays.
      return site.ends_with(port) ? site.substr(0, site.size() - port.size()) : site;
    }
    return {};
  }

  /// The certificates that the library's own transfers trust, too.
  static std::string CaFile() {
    const std::string& engine = pelmo::platform::LibraryPath();
    // The settings lie one folder above the library's: for C:\a\b\c.dll, the folder is C:\a\b and
    // the settings file is in C:\a.
    const std::string folder = engine.substr(0, engine.rfind('\\'));
    const std::string settings = folder.substr(0, folder.rfind('\\')) + "\\orva.cfg";
    return pelmo::platform::ReadIniPath(settings, "service", "ca_file");
  }

  std::string address_;
};

}  // namespace

// custom_id_ is looked up with name_, so name_ must stay declared before it in the class: members
// are initialized in that order.
Control::Control(uint32_t id, const XmlNode& node, Control* dialog)
    : id_(id),
      name_(Attribute(node, "Name")),
      custom_id_(UIConfig::Instance().CustomIdOf(name_)),
      dialog_(dialog) {}

std::unique_ptr<Control> Control::Make(uint32_t id, const XmlNode& node, Control* dialog) {
  const std::string_view type(node.name(), node.name_size());
  // Without a dialog only a "Dialog" element is accepted, and within one it yields null, so
  // dialogs can't be nested.
  if (dialog == nullptr) {
    return type == "Dialog" ? std::make_unique<Dialog>(id, node) : nullptr;
  }
  if (type == "Static") return std::make_unique<Static>(id, node, dialog);
  if (type == "Button") return std::make_unique<Button>(id, node, dialog);
  if (type == "ImageBox") return std::make_unique<ImageBox>(id, node, dialog);
  if (type == "WebBrowser") return std::make_unique<Browser>(id, node, dialog);
  return nullptr;
}

void Control::Send(const char* command, Json::Value values) {
  // Storing the number turns the default null value into an object, so commands without values
  // work too.
  values["control"] = id_;
  Screen::Instance().Send(command, std::move(values));
}

void Control::Raise(int32_t event_id, const std::map<int32_t, std::string>& texts) {
  const auto function = functions_.find(event_id);
  if (function == functions_.end() || function->second.empty()) return;
  // Lives on the stack rather than in the control, so it survives the control's deletion, but ends
  // with this call.
  Parameters parameters(texts);
  // The function may delete this control.
  ScriptManager::Instance().TellOfEvent(std::string(function->second), id_, parameters);
}

}  // namespace ui
