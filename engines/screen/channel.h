// Sends events to the program that has started this one, as JSON objects (README.md).
#pragma once

#include <json/value.h>

#include <string>
#include <string_view>

namespace screen {

void Send(const Json::Value& event);

std::string WriteJson(const Json::Value& value);
bool ReadJson(std::string_view text, Json::Value* value);

}  // namespace screen
