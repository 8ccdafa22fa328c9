// What must still happen when the process exits, for hosts that forget `OrvaFinalize`.
//
//   AtLibraryExit(ExitStep::kCloseServices, [this] { SaveSettings(); });
//
// Process-wide objects are never destroyed, so this is the only way in which they hear that the
// process ends.
#pragma once

#include <functional>

namespace pelmo {

enum class ExitStep {
  kEndStart,       // a start or a stop that another thread is still making
  kStopTasks,      // the pool: from here on nothing runs beside the exit
  kCloseServices,  // files, channels, last lines for the log
  kCloseLog,
};

/// Runs `action` when the process exits: step by step, and within a step the last one first. After
/// `OrvaFinalize` the actions still run, and must find nothing left to do.
void AtLibraryExit(ExitStep step, std::function<void()> action);

/// For a start of the library, which the process may be overtaking with its exit: `action`, which
/// can wait for the start, then runs at once, and otherwise also at the exit. False when the exit
/// has gone too far for a start, since OpenSSL can't be used any more.
bool HoldExit(void (*action)());

/// Lets the exit actions run in this process. A copy that `fork` made of a process with the library
/// calls it when it starts the library itself.
void OwnLibraryExit();

}  // namespace pelmo
