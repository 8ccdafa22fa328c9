#include "overlay/popup.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "base/common.h"
#include "codec/json.h"

namespace pelmo {
namespace {

constexpr uint32_t kAdviceType = 7;

// clang-format off
constexpr std::string_view kAdvice =
    R"(<font size="18">           健康游戏忠告</font><br><font size="14">  抵制不良游戏， 拒绝盗版游戏。<br>  注意自我保护， 谨防上当受骗。<br>  适度游戏益脑， 沉迷游戏伤身。<br>  合理安排时间， 享受健康生活。</font>)";

struct Kind {
  uint32_t window_type;
  uint32_t height;
  std::string_view message_key;
  std::string_view message;
  std::string_view hour_line;  // empty: hours are part of the message
};

constexpr Kind kKinds[] = {
    {8, 180, "aas_1_hour_msg", "您累计在线时间已满1小时。<br><br><br><br>", ""},
    {9, 180, "aas_2_hour_msg", "您累计在线时间已满2小时。<br><br><br><br>", ""},
    {10, 180, "aas_3_hour_msg",
     R"(您累计在线时间已满3小时，您的<font color="0x0000ff">游戏收益</font>将<font color="0x0000ff">降为正常值的50%</font>，为了您的健康，请尽快下线休息，做适当身体活动，合理安排学习生活。<br>)",
     ""},
    {11, 205, "aas_fatigue_msg",
     R"(您已经进入疲劳游戏时间，您的<font color="0x0000ff">游戏收益</font>将<font color="0x0000ff">降为正常值的50%</font>，为了您的健康，请尽快下线休息，做适当身体活动，合理安排学习生活。<br>)",
     "您累计在线时间已满{}小时。"},
    {12, 205, "aas_unhealthy_msg",
     R"(您已进入不健康游戏时间，为了您的健康，请您立即下线休息。如不下线，您的身体将受到损害，<font color="0x0000ff">您的收益已降为零，直到您的累积下线时间满5小时后</font>，才能恢复正常。)",
     "您累积在线时间已满{}小时。"}};
// clang-format on

/// The member as text; empty when it is missing, a list or an object.
std::string TextOf(const Json::Value& object, std::string_view name) {
  const Json::Value* member = FindJsonMember(object, name);
  return member != nullptr && member->isConvertibleTo(Json::stringValue) ? member->asString() : "";
}

std::string HourLine(const Kind& kind, const std::string& hours) {
  std::string line(hours.empty() ? "" : kind.hour_line);
  Common::ReplaceFirst(&line, "{}", hours);
  return line;
}

}  // namespace

std::optional<PopupNotice> MakePopupNotice(uint32_t window_type, const std::string& custom_param) {
  if (window_type == kAdviceType) {
    return PopupNotice{.position = 4, .duration = 6, .desc = std::string(kAdvice)};
  }
  const auto* kind = std::ranges::find(kKinds, window_type, &Kind::window_type);
  if (kind == std::end(kKinds)) return std::nullopt;

  Json::Value param;
  const bool is_object = ParseJsonString(custom_param, &param) && param.isObject();
  const std::string message = is_object ? TextOf(param, kind->message_key) : "";
  const std::string hours = is_object ? TextOf(param, "hour_string") : custom_param;
  return PopupNotice{
      .height = kind->height,
      .title = "温馨提示",
      .desc = HourLine(*kind, hours) + (message.empty() ? std::string(kind->message) : message),
      .confirm_button = "确定"};
}

}  // namespace pelmo
