// Programs of others, started and left to themselves.
#pragma once

#include <string>

#include "platform/file.h"

namespace pelmo::platform {

/// Starts a program in a folder, with one argument. It has no file of ours and no terminal, may
/// outlive this process, and nobody hears of its end. False (last error) when it cannot be started.
bool LaunchProgram(const PathText& path, const std::string& argument, const PathText& folder);

}  // namespace pelmo::platform
