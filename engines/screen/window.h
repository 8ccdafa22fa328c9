// Windows and their controls. The other program refers to them by numbers of its choice.
#pragma once

#include <json/value.h>

namespace screen {

/// Runs a command. Unknown and impossible ones change nothing.
void Run(const Json::Value& command);

}  // namespace screen
