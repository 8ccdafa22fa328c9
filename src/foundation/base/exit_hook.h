// What must still happen when the process exits, for hosts that forget `OrvaFinalize`.
//
//   AtLibraryExit(ExitStep::kCloseServices, [this] { SaveSettings(); });
//
// Process-wide objects are never destroyed, so this is the one place where they hear of the end.
#pragma once

#include <functional>

namespace pelmo {

enum class ExitStep {
  kStopTasks,      // the pool: from here on nothing runs beside the exit
  kCloseServices,  // files, channels, last lines for the log
  kCloseLog,
};

/// Runs `action` when the process exits: step by step, and within a step the last one first. After
/// `OrvaFinalize` the actions still run, and must find nothing left to do.
void AtLibraryExit(ExitStep step, std::function<void()> action);

/// This process starts the library, which may have been loaded by the one that it is a copy of.
void OwnLibraryExit();

}  // namespace pelmo
