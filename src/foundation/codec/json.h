// JSON from outside and for outside. Nothing here throws, whatever the text or the value holds.
#pragma once

#include <json/value.h>

#include <cstdint>
#include <string>
#include <string_view>

namespace pelmo {

/// `error` receives the reader's messages, and `value` stays as it was. Nesting beyond a thousand
/// levels is an error.
bool ParseJsonString(std::string_view text, Json::Value* value, std::string* error = nullptr);
/// Compact, on one line, with raw UTF-8.
std::string JsonValueToString(const Json::Value& value);

/// Null when `object` has no member of that name, or is no JSON object.
const Json::Value* FindJsonMember(const Json::Value& object, std::string_view name);

/// A copy of an object without its members that are null. For senders who write null for "none".
Json::Value WithoutNulls(Json::Value object);

// Optional members. When `object` has no member `name` (or is no object) they return
// `if_missing` and leave `out` alone; a member of another type gives false.
bool GetJsonUInt64(const Json::Value& object, std::string_view name, bool if_missing,
                   uint64_t* out);  // a number, or decimal text
bool GetJsonUInt(const Json::Value& object, std::string_view name, bool if_missing, uint32_t* out);
bool GetJsonBool(const Json::Value& object, std::string_view name, bool if_missing, bool* out);
bool GetJsonString(const Json::Value& object, std::string_view name, bool if_missing,
                   std::string* out);

// Members that must be there. An empty name means the value itself; `out` may be null.
bool ReadJsonUInt(const Json::Value& object, std::string_view name, uint32_t* out);
bool ReadJsonUInt64Text(const Json::Value& object, std::string_view name,
                        uint64_t* out);  // decimal text only
bool ReadJsonString(const Json::Value& object, std::string_view name, std::string* out);

}  // namespace pelmo
