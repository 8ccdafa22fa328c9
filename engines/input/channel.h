// The socket to whoever has started this program. Each packet is one JSON object (README.md).
#pragma once

#include <json/value.h>

namespace input {

/// Never waits: what the other side has not read yet is kept.
void Send(const char* event, Json::Value values);

/// The other side does not keep up.
bool IsBehind();

}  // namespace input
