// Windows and what is in them, by the numbers that their owner gives them.
#pragma once

#include <json/value.h>

namespace screen {

/// Does what one packet says. What it does not know, or cannot do, changes nothing.
void Run(const Json::Value& command);

}  // namespace screen
