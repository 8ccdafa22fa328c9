// The socket to whoever has started this program. Each packet is one JSON object (README.md).
#pragma once

#include <json/value.h>

#include <string>
#include <string_view>

namespace screen {

void Send(const Json::Value& event);

std::string WriteJson(const Json::Value& value);
bool ReadJson(std::string_view text, Json::Value* value);

}  // namespace screen
