#include <gtest/gtest.h>

#include <string>

#include "ui/account_switch_window.h"
#include "ui/login_window.h"

namespace pelmo {
namespace {

/// Passes an answer to the login window. Without an engine there is nothing to see, but the answer
/// is read.
std::string LoginAnswer(const char* json) {
  std::string answer = "none";
  GetLoginWindow()->Navigate("", [&](const OrvaLoginWindowResult& result) {
    answer = result.cancel ? "cancel" : result.error ? "error" : "usid " + result.usid;
  });
  GetLoginWindow()->SetLoginResult(json);
  return answer;
}

TEST(LoginWindow, ReadsTheAnswerOfThePage) {
  const std::pair<const char*, std::string> cases[] = {
      {R"({"user_cancel":true})", "cancel"},
      {R"({"user_cancel":false,"result":0,"usid":"abc"})", "usid abc"},
      {R"({"result":"0","usid":"abc"})", "usid abc"},
      {R"({"result":0.0,"usid":"abc"})", "usid abc"},
      {R"({"result":0})", "usid "},
      {R"({"result":0,"usid":""})", "error"},
      {R"({"result":"00","usid":"abc"})", "error"},
      {R"({"result":7,"usid":"abc"})", "error"},
      {R"({"result":true,"usid":"abc"})", "error"},
      {R"({"usid":"abc"})", "error"},
      {"[]", "error"},
      {"5", "error"},
      {"{", "error"},
      {nullptr, "error"}};
  for (const auto& [json, answer] : cases) EXPECT_EQ(LoginAnswer(json), answer) << json;
}

TEST(LoginWindow, CanBeOpenedAgainByWhoeverHearsTheAnswer) {
  std::string answers;
  GetLoginWindow()->Navigate("", [&](const auto&) {
    answers += "first ";
    GetLoginWindow()->Navigate("", [&](const auto&) { answers += "second "; });
  });
  for (int i = 0; i < 3; ++i) GetLoginWindow()->SetLoginResult("{}");
  EXPECT_EQ(answers, "first second ");
}

TEST(AccountSwitchWindow, TakesNothingButAPlainYesForAYes) {
  const std::pair<const char*, std::string> cases[] = {{R"({"confirmed":true})", "yes"},
                                                       {R"({"confirmed":false})", "no"},
                                                       {R"({"confirmed":1})", "error"},
                                                       {"{}", "error"},
                                                       {"[]", "error"}};
  for (const auto& [json, answer] : cases) {
    std::string heard;
    GetAccountSwitchWindow()->Show({}, [&](const OrvaAccountSwitchWindowResult& result) {
      heard = result.error ? "error" : result.confirmed ? "yes" : "no";
    });
    GetAccountSwitchWindow()->SetResult(json);
    EXPECT_EQ(heard, answer) << json;
  }
}

}  // namespace
}  // namespace pelmo
