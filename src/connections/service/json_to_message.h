// Fills a protocol-buffer message from a JSON object that names its fields.
#pragma once

#include <json/value.h>

#include <string>

namespace google::protobuf {
class Message;
}

namespace pelmo {

/// Strict: the first value that does not fit its field ends it with false and one text in `error`
/// (which may be null); what was set before stays. 64-bit numbers come as decimal text. Bytes are
/// percent-decoded always, strings when `decode_strings` is set.
bool JsonToMessage(const Json::Value& json, google::protobuf::Message* message, std::string* error,
                   bool decode_strings);

}  // namespace pelmo
