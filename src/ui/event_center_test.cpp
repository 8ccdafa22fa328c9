#include "ui/event_center.h"

#include <gtest/gtest.h>

#include <string>

namespace pelmo {
namespace {

class EventCenterTest : public testing::Test {
 protected:
  /// The calls since the last time.
  std::string Calls() { return std::exchange(calls_, {}); }

  std::string calls_;
  std::function<void()> during_call_ = [] {};
  EventCenter events_{{.event =
                           [this](const std::string& name, uint32_t, const std::string& text) {
                             calls_ += name + "(" + text + ") ";
                             during_call_();
                             return false;
                           },
                       .interval =
                           [this](const std::string& name, uint32_t user_data, int32_t time) {
                             calls_ += name + std::to_string(user_data) + "@" +
                                       std::to_string(time) + " ";
                             during_call_();
                             return true;
                           }}};
};

TEST_F(EventCenterTest, CallsAnIntervalOnceForAllTheTimeThatHasPassed) {
  events_.Update(1000);
  events_.AddInterval("b", 100, 2);
  events_.AddInterval("b", 100, 1);
  events_.AddInterval("a", 100, 9);
  const std::pair<double, std::string> steps[] = {{1050, ""}, {1100, "a9@1100 b1@1100 b2@1100 "},
                                                  {1150, ""}, {1350, "a9@1350 b1@1350 b2@1350 "},
                                                  {1440, ""}, {900, ""}};
  for (const auto& [now, calls] : steps) {
    events_.Update(now);
    EXPECT_EQ(Calls(), calls) << now;
  }
}

TEST_F(EventCenterTest, GoesOnWhenTheTimeStartsAgain) {
  events_.Update(4294967200);
  events_.AddInterval("a", 100, 0);
  events_.Update(3);
  EXPECT_EQ(Calls(), "");
  events_.Update(5);
  EXPECT_EQ(Calls(), "a0@5 ");
}

TEST_F(EventCenterTest, LetsFunctionsChangeWhoIsCalledNext) {
  events_.AddLuaListener(7, "a");
  events_.AddLuaListener(7, "b");
  during_call_ = [this] {
    events_.RemoveLuaListener(7, "b");
    events_.RemoveLuaListener(7, "a");
    events_.AddLuaListener(7, "c");
  };
  EXPECT_TRUE(events_.SendToLua(7, "x"));
  EXPECT_EQ(Calls(), "a(x) b(x) ");
  EXPECT_TRUE(events_.SendToLua(7, "y"));
  EXPECT_EQ(Calls(), "c(y) ");
  EXPECT_FALSE(events_.SendToLua(8, "z"));
}

}  // namespace
}  // namespace pelmo
