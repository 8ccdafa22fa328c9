// XML files of the windows.
#pragma once

#include <functional>
#include <rapidxml/rapidxml.hpp>
#include <string>

namespace ui {

using XmlNode = rapidxml::xml_node<char>;

/// Calls `use` with the file's outermost element. False, and a line in the log, when there is no
/// such file or it is no XML.
bool ReadXml(const std::string& path, const std::function<void(const XmlNode&)>& use);

/// Empty when there is none.
std::string Attribute(const XmlNode& node, const char* name);
int NumberAttribute(const XmlNode& node, const char* name);

}  // namespace ui
