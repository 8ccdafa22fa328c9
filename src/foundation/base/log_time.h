// The time that stands in the log.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace pelmo {

struct LogTimestamp {
  int64_t seconds = 0;  // since 1970-01-01 UTC
  int32_t nanoseconds = 0;
};

/// Never goes back: it is set by the system's clock once and does not follow its later changes.
LogTimestamp LogTimeNow();

/// The rules of `strftime` over local time, and "%f" for the fraction of the second: six digits,
/// or as many as a digit behind it says ("%f3").
std::string FormatLogTime(LogTimestamp time, std::string_view format = "%Y-%m-%d_%H-%M-%S.%f");

}  // namespace pelmo
