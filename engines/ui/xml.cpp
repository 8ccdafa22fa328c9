#include "xml.h"

#include <charconv>
#include <optional>

#include "host.h"

namespace ui {

bool ReadXml(const std::string& path, const std::function<void(const XmlNode&)>& use) {
  std::optional<std::string> text = ReadFile(path);
  if (!text) {
    Log("[UI engine]" + path + " is missing");
    return false;
  }
  rapidxml::xml_document<char> document;
  try {
    document.parse<0>(text->data());
  } catch (const rapidxml::parse_error& error) {
    Log("[UI engine]" + path + ": " + error.what());
    return false;
  }
  if (document.first_node() == nullptr) return false;
  use(*document.first_node());
  return true;
}

std::string Attribute(const XmlNode& node, const char* name) {
  const auto* attribute = node.first_attribute(name);
  return attribute != nullptr ? std::string(attribute->value(), attribute->value_size())
                              : std::string();
}

int NumberAttribute(const XmlNode& node, const char* name) {
  const std::string text = Attribute(node, name);
  int number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

}  // namespace ui
