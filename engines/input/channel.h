// The socket to the process that has started this program. Each packet is one JSON object
// (README.md).
#pragma once

#include <json/value.h>

namespace input {

/// Sends an event. It never waits: events that don't fit into the socket are kept and sent later.
void Send(const char* event, Json::Value values);

/// Whether events are kept because the other side doesn't read fast enough.
bool IsBehind();

}  // namespace input
