#include "overlay/popup.h"

#include <gtest/gtest.h>

#include <tuple>

namespace pelmo {
namespace {

TEST(PopupNotice, SaysWhatThePlatformHasWritten) {
  const std::tuple<uint32_t, size_t, uint32_t> cases[] = {
      {7, 271, 180}, {11, 241, 205}, {12, 253, 205}};
  for (const auto& [type, size, height] : cases) {
    const auto notice = MakePopupNotice(type, "{}");
    EXPECT_EQ(notice->desc.size(), size) << type;
    EXPECT_EQ(notice->height, height) << type;
  }
  const auto advice = MakePopupNotice(7, "");
  EXPECT_EQ(advice->title + advice->confirm_button, "");
  EXPECT_EQ(advice->position, 4u);
  EXPECT_EQ(advice->duration, 6u);
  EXPECT_FALSE(MakePopupNotice(6, "") || MakePopupNotice(13, ""));
}

TEST(PopupNotice, TakesWordsOfTheGame) {
  const std::string one_hour = "您累计在线时间已满1小时。<br><br><br><br>";
  const std::string tired = MakePopupNotice(11, "{}")->desc;
  const std::tuple<uint32_t, const char*, std::string> cases[] = {
      {8, R"({"aas_1_hour_msg":"abc"})", "abc"},
      {8, R"({"aas_2_hour_msg":"abc"})", one_hour},
      {8, R"({"aas_1_hour_msg":["abc"]})", one_hour},
      {8, "no JSON", one_hour},
      {9, R"({"aas_2_hour_msg":2.5})", "2.5"},
      {11, "4", "您累计在线时间已满4小时。" + tired},
      {12, R"({"hour_string":5,"aas_unhealthy_msg":"x"})", "您累积在线时间已满5小时。x"}};
  for (const auto& [type, param, desc] : cases) {
    EXPECT_EQ(MakePopupNotice(type, param)->desc, desc) << param;
  }
}

}  // namespace
}  // namespace pelmo
