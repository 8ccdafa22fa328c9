/*
 * Reads two XML files into one shared object: the folders of scripts and layouts, and a table from
 * control names to numbers. Load the table before a control is made, since a control looks up its
 * number once, in its constructor.
 */
#include "config.h"

#include "codec/encoding.h"
#include "xml.h"

namespace ui {

UIConfig& UIConfig::Instance() {
  static UIConfig& config = *new UIConfig;
  return config;
}

void UIConfig::SetUIConfigFile(const char16_t* path) {
  ReadXml(pelmo::WideToUtf8(path), [this](const XmlNode& node) {
    script_root_ = Attribute(node, "ScriptRoot");
    layout_root_ = Attribute(node, "LayoutRoot");
  });
}

void UIConfig::SetName2IDFileRootPath(const char16_t* path) {
  ReadXml(pelmo::WideToUtf8(path), [this](const XmlNode& node) {
    for (const XmlNode* control = node.first_node(); control; control = control->next_sibling()) {
      custom_ids_[Attribute(*control, "Name")] =
          static_cast<uint32_t>(NumberAttribute(*control, "ID"));
    }
  });
}

int32_t UIConfig::GetScriptRootPath(char16_t* buffer, int32_t size) {
  const std::u16string path = pelmo::Utf8ToWide(script_root_);
  // The final zero needs room too: a path of 9 units fits a size of 10, but not 9. A path that
  // doesn't fit leaves the buffer untouched.
  if (size <= 0 || path.size() >= static_cast<size_t>(size)) return 0;
  buffer[path.copy(buffer, path.size())] = 0;
  return 1;
}

uint32_t UIConfig::CustomIdOf(const std::string& control) const {
  const auto found = custom_ids_.find(control);
  return found != custom_ids_.end() ? found->second : 0;
}

}  // namespace ui
