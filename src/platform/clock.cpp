#include "platform/clock.h"

#include <ctime>

namespace pelmo::platform {
namespace {

int64_t Nanoseconds(clockid_t clock) {
  timespec now;
  clock_gettime(clock, &now);
  return now.tv_sec * 1'000'000'000LL + now.tv_nsec;
}

}  // namespace

uint64_t TickCount() { return static_cast<uint64_t>(MonotonicNanoseconds() / 1'000'000); }
int64_t MonotonicNanoseconds() { return Nanoseconds(CLOCK_MONOTONIC); }
int64_t UnixNanoseconds() { return Nanoseconds(CLOCK_REALTIME); }

CalendarTime LocalTime(int64_t unix_seconds) {
  time_t seconds = unix_seconds;
  tm local;
  if (localtime_r(&seconds, &local) == nullptr) return {};
  return {.year = local.tm_year + 1900,
          .month = local.tm_mon + 1,
          .day = local.tm_mday,
          .hour = local.tm_hour,
          .minute = local.tm_min,
          .second = local.tm_sec,
          .weekday = local.tm_wday,
          .day_of_year = local.tm_yday};
}

}  // namespace pelmo::platform
