// Carts and gifts as JSON, as games write and read them.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <string>
#include <string_view>

namespace google::protobuf {
class Message;
}

namespace pelmo {

/// A whole number; 0 for what cannot be one.
int32_t CartNumber(const Json::Value& object, const char* name);
/// Text, or a number as text; empty for all else.
std::string CartText(const Json::Value& value);
/// The member's elements; none for what is no array.
const Json::Value& CartList(const Json::Value& object, const char* name);

/// The fields of a gift, a price or what belongs to them, with the names that games know.
Json::Value CartMessageToJson(const google::protobuf::Message& message);

/// The text without the codes of gifts, for the log.
std::string HideGifts(std::string_view json);

}  // namespace pelmo
