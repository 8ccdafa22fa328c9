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

/// The member as a whole number, which may be decimal text; 0 when it is none.
int32_t CartNumber(const Json::Value& object, const char* name);
/// A text, or a number as text; empty for other values.
std::string CartText(const Json::Value& value);
/// The member's elements; none when it is no array.
const Json::Value& CartList(const Json::Value& object, const char* name);

/// The fields of a gift or a price as JSON, with the names that games know.
Json::Value CartMessageToJson(const google::protobuf::Message& message);

/// The text without the codes of gifts, for the log.
std::string HideGifts(std::string_view json);

}  // namespace pelmo
