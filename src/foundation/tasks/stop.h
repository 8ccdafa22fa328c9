// The library's stop signal: given once, when the library shuts down.
//
// Nothing that blocks is ever killed, so every wait must end by itself when stopping begins: hand
// `LibraryStop()` to waits that take a token, hang a `std::stop_callback` on it to wake the
// others, and sleep with `WaitForStop` only.
#pragma once

#include <chrono>
#include <stop_token>

namespace pelmo {

std::stop_token LibraryStop();
bool IsStopping();

/// Sleeps for `limit`, or until stopping begins: then true, at once.
bool WaitForStop(std::chrono::milliseconds limit);

void RequestLibraryStop();

}  // namespace pelmo
