#include "platform/clock.h"

#include <ctime>

namespace pelmo::platform {
namespace {

int64_t Now(clockid_t clock) {
  timespec now{};
  clock_gettime(clock, &now);
  return int64_t{now.tv_sec} * 1'000'000'000 + now.tv_nsec;
}

}  // namespace

uint64_t TickCount() { return static_cast<uint64_t>(MonotonicNanoseconds()) / 1'000'000; }

// The boot clock also counts the time that the machine sleeps.
int64_t MonotonicNanoseconds() { return Now(CLOCK_BOOTTIME); }

int64_t UnixNanoseconds() { return Now(CLOCK_REALTIME); }

CalendarTime LocalTime(int64_t unix_seconds) {
  const time_t seconds = unix_seconds;
  tm parts{};
  if (localtime_r(&seconds, &parts) == nullptr) return {};
  return {.year = parts.tm_year + 1900,
          .month = parts.tm_mon + 1,
          .day = parts.tm_mday,
          .hour = parts.tm_hour,
          .minute = parts.tm_min,
          .second = parts.tm_sec,
          .weekday = parts.tm_wday,
          .day_of_year = parts.tm_yday};
}

}  // namespace pelmo::platform
