// The lock of the library's shared tables. A thread may enter a lock that it holds: callbacks run
// under many of them.
#pragma once

#include <mutex>

namespace pelmo {

using CriticalSectionLock = std::recursive_mutex;
using ScopedCriticalSection = std::lock_guard<CriticalSectionLock>;

}  // namespace pelmo
