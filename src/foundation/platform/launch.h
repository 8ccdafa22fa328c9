// Starts other programs. They inherit no terminal and none of the files that this process has open,
// and may outlive it.
#pragma once

#include <stop_token>
#include <string>

#include "platform/file.h"

namespace pelmo::platform {

/// Starts a program in a folder, with one argument, and leaves it to itself. False (last error)
/// when it cannot be started.
bool LaunchProgram(const PathText& path, const std::string& argument, const PathText& folder);

/// Starts a program and waits until it has ended, however that was. False (last error) when it
/// cannot be started; `kOperationAborted` when `stop` came first, and then it still runs. As long
/// as it runs, also after the end of this process, nobody gets the `FolderLock` of
/// `locked_folder`.
bool RunProgram(const PathText& path, const PathText& locked_folder, std::stop_token stop);

}  // namespace pelmo::platform
