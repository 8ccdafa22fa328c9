#include "platform/clock.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/file.h"

namespace pelmo::platform {
namespace {

TEST(Clock, CountsFromTheStartOfTheMachine) {
  const double uptime = std::strtod(ReadWholeFile("/proc/uptime")->c_str(), nullptr);
  EXPECT_NEAR(static_cast<double>(TickCount()) / 1000, uptime, 1);
}

TEST(Clock, TellsTheTimeOnTheWall) {
  setenv("TZ", "XYZ-5:30", 1);
  const CalendarTime time = LocalTime(1'583'001'000);  // 18:30 on 29 February 2020 in UTC
  const int parts[] = {time.year,   time.month,  time.day,     time.hour,
                       time.minute, time.second, time.weekday, time.day_of_year};
  EXPECT_THAT(parts, testing::ElementsAre(2020, 3, 1, 0, 0, 0, 0, 60));
}

}  // namespace
}  // namespace pelmo::platform
