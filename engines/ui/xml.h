// Reads XML files of the windows' archive.
#pragma once

#include <functional>
#include <rapidxml/rapidxml.hpp>
#include <string>

namespace ui {

using XmlNode = rapidxml::xml_node<char>;

/// Calls `use` with the root element of the file. Returns false and logs the reason when the file
/// is missing or no XML.
bool ReadXml(const std::string& path, const std::function<void(const XmlNode&)>& use);

/// Returns an empty text, or 0, when there is no such attribute.
std::string Attribute(const XmlNode& node, const char* name);
int NumberAttribute(const XmlNode& node, const char* name);

}  // namespace ui
