// A lock that its own thread may enter again. It is for the few tables under whose lock a callback
// runs that may come back to them; others use std::mutex.
#pragma once

#include <mutex>

namespace pelmo {

using CriticalSectionLock = std::recursive_mutex;
using ScopedCriticalSection = std::lock_guard<CriticalSectionLock>;

}  // namespace pelmo
