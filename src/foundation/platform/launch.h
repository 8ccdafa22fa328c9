// Starts other programs. They inherit no open file and no terminal, and may outlive this process.
#pragma once

#include <stop_token>
#include <string>

#include "platform/file.h"

namespace pelmo::platform {

/// Starts a program in a folder, with one argument, and leaves it to itself. False (last error)
/// when it cannot be started.
bool LaunchProgram(const PathText& path, const std::string& argument, const PathText& folder);

/// Starts a program and waits until it has ended, however that was. False (last error) when it
/// cannot be started; `kOperationAborted` when `stop` came first, and then it still runs.
bool RunProgram(const PathText& path, std::stop_token stop);

}  // namespace pelmo::platform
