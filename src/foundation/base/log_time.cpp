#include "base/log_time.h"

#include <fmt/format.h>

#include <algorithm>
#include <ctime>

#include "platform/clock.h"

namespace pelmo {
namespace {

constexpr int64_t kSecond = 1'000'000'000;

std::tm LocalCalendar(int64_t seconds) {
  const platform::CalendarTime local = platform::LocalTime(seconds);
  std::tm calendar{};
  calendar.tm_year = local.year - 1900;
  calendar.tm_mon = local.month - 1;
  calendar.tm_mday = local.day;
  calendar.tm_hour = local.hour;
  calendar.tm_min = local.minute;
  calendar.tm_sec = local.second;
  calendar.tm_wday = local.weekday;
  calendar.tm_yday = local.day_of_year;
  return calendar;
}

/// Puts digits in place of "%f"; all other conversions stay.
std::string FillInFraction(std::string_view format, int32_t nanoseconds) {
  const std::string digits = fmt::format("{:09}", nanoseconds);
  std::string filled;
  for (size_t at = 0; at < format.size(); ++at) {
    if (format[at] != '%' || at + 1 == format.size()) {
      filled += format[at];
    } else if (format[++at] != 'f') {
      filled.append(format, at - 1, 2);
    } else if (at + 1 < format.size() && format[at + 1] >= '1' && format[at + 1] <= '9') {
      filled.append(digits, 0, static_cast<size_t>(format[++at] - '0'));
    } else {
      filled.append(digits, 0, 6);
    }
  }
  return filled;
}

}  // namespace

LogTimestamp LogTimeNow() {
  static const int64_t offset = platform::UnixNanoseconds() - platform::MonotonicNanoseconds();
  const int64_t now = std::max<int64_t>(platform::MonotonicNanoseconds() + offset, 0);
  return {now / kSecond, static_cast<int32_t>(now % kSecond)};
}

std::string FormatLogTime(LogTimestamp time, std::string_view format) {
  const std::tm calendar = LocalCalendar(time.seconds);
  char text[256];
  const std::string filled = FillInFraction(format, time.nanoseconds);
  return {text, std::strftime(text, sizeof text, filled.c_str(), &calendar)};
}

}  // namespace pelmo
