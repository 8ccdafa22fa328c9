// Clocks: the time since the machine started, the time since 1970, and the local date and time.
#pragma once

#include <cstdint>

namespace pelmo::platform {

/// Milliseconds since the machine started. Never goes back.
uint64_t TickCount();
/// The same clock in nanoseconds.
int64_t MonotonicNanoseconds();

/// Nanoseconds since 1970-01-01 UTC.
int64_t UnixNanoseconds();
inline int64_t UnixSeconds() { return UnixNanoseconds() / 1'000'000'000; }

struct CalendarTime {
  int year = 1970, month = 1, day = 1, hour = 0, minute = 0, second = 0;
  int weekday = 4;  // 0 is Sunday
  int day_of_year = 0;
};

/// In the machine's time zone.
CalendarTime LocalTime(int64_t unix_seconds);

}  // namespace pelmo::platform
