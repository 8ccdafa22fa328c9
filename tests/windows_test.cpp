// The library's own windows on a screen, with a person who types and clicks.
//
//   windows_test WEB [FOLDER FOR PICTURES]
#include <gtest/gtest.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <optional>
#include <string>
#include <thread>

#include "orva/platform.h"
#include "platform/process.h"
#include "platform/screen.h"
#include "tasks/task_testing.h"
#include "ui/account_switch_window.h"
#include "ui/login_window.h"
#include "ui/qmf_ui.h"

namespace pelmo {
namespace {

std::string web, pictures;

bool FireUntil(const std::function<bool()>& done) { return PumpUntil(done, OrvaFireEvents); }

/// A person who waits for a window of that title and then does something. True when `done` is, or
/// when there is nothing more to wait for than him.
bool Act(const std::string& title, const std::string& action,
         const std::function<bool()>& done = nullptr) {
  const std::string command = "for i in $(seq 300); do if xdotool search --onlyvisible --name '^" +
                              title + "$' > /dev/null 2>&1; then sleep 0.2; " + action +
                              "; exit; fi; sleep 0.1; done; exit 1";
  std::atomic<int> status = -1;
  std::thread person([&] { status = std::system(command.c_str()); });
  const bool is_done = FireUntil([&] { return done ? done() : status >= 0; });
  person.join();
  return is_done && status == 0;
}

/// A command that keeps what is on the screen.
std::string Picture(const std::string& name) {
  return pictures.empty() ? "" : "import -window root '" + pictures + "/" + name + ".png'; ";
}

constexpr const char* kAda = "xdotool type Ada; xdotool key Tab; xdotool type ada1; ";

class LoginWindow : public testing::Test {
 protected:
  void Open(const std::string& address) {
    result_.reset();
    ASSERT_TRUE(GetLoginWindow()->Navigate(
        address, [this](const OrvaLoginWindowResult& result) { result_ = result; }));
  }
  bool HasAnswered() const { return result_.has_value(); }

  std::optional<OrvaLoginWindowResult> result_;
};

TEST_F(LoginWindow, BringsWhatThePageSays) {
  Open(web + "/web/index.html");
  ASSERT_TRUE(Act("Sign in to Pelmo",
                  kAda + ("sleep 0.1; " + Picture("sign-in")) + "xdotool key Return",
                  [&] { return HasAnswered(); }));
  EXPECT_FALSE(result_->cancel);
  EXPECT_FALSE(result_->error);
  EXPECT_FALSE(result_->usid.empty());
  EXPECT_TRUE(FireUntil([] { return GetQMFUI()->GetUILib()->GetControlID(u"login", 0) == 0; }));
}

TEST_F(LoginWindow, TellsThatThePlayerHasClosedIt) {
  Open(web + "/web/index.html");
  ASSERT_TRUE(Act("Sign in to Pelmo", "xdotool key Escape", [&] { return HasAnswered(); }));
  EXPECT_TRUE(result_->cancel);
  EXPECT_FALSE(result_->error);
}

TEST_F(LoginWindow, HearsNoPageOfAnotherSite) {
  std::string elsewhere = web;
  elsewhere.replace(elsewhere.find("127.0.0.1"), 9, "localhost");
  Open(web + "/web/leave?to=" + elsewhere + "/web/index.html");
  ASSERT_TRUE(Act("Sign in to Pelmo", std::string(kAda) + "xdotool key Return"));
  ASSERT_TRUE(Act("Signed in", "true"));  // as the page believes
  EXPECT_FALSE(HasAnswered());
  ASSERT_TRUE(Act("Signed in", "xdotool key Escape", [&] { return HasAnswered(); }));
  EXPECT_TRUE(result_->cancel);
}

TEST_F(LoginWindow, EndsWithTheProgramThatShowsIt) {
  Open(web + "/web/index.html");
  ASSERT_TRUE(Act("Sign in to Pelmo",
                  "pkill -KILL -P " + std::to_string(platform::CurrentProcessId()) + " orva-screen",
                  [&] { return HasAnswered(); }));
  EXPECT_TRUE(result_->error);

  Open(web + "/web/index.html");
  EXPECT_TRUE(Act("Sign in to Pelmo", std::string(kAda) + "xdotool key Return",
                  [&] { return HasAnswered(); }));
  EXPECT_FALSE(result_->error);
}

TEST_F(LoginWindow, RefusesWhatIsNoWebAddress) {
  for (const char* address : {"file:///etc/passwd", "javascript:alert(1)", ""}) {
    EXPECT_FALSE(GetLoginWindow()->Navigate(address, nullptr)) << address;
  }
}

TEST(AccountSwitchWindow, TakesAYesAndANo) {
  for (const auto& [key, confirmed] : {std::pair("Return", true), {"shift+Tab Return", false}}) {
    std::optional<OrvaAccountSwitchWindowResult> result;
    ASSERT_TRUE(GetAccountSwitchWindow()->Show(
        {"小明 \"Ming\"", web + "/pictures/title.png"},
        [&](const OrvaAccountSwitchWindowResult& answer) { result = answer; }));
    ASSERT_TRUE(Act("Switch account", Picture("account-switch") + "xdotool key " + key,
                    [&] { return result.has_value(); }));
    EXPECT_FALSE(result->error);
    EXPECT_EQ(result->confirmed, confirmed);
  }
}

TEST(AccountSwitchWindow, SaysNoWhenTheLibraryClosesIt) {
  std::optional<OrvaAccountSwitchWindowResult> result;
  GetAccountSwitchWindow()->Show({"Ming", ""}, [&](const auto& answer) { result = answer; });
  EXPECT_TRUE(GetAccountSwitchWindow()->Close());
  ASSERT_TRUE(result.has_value());
  EXPECT_FALSE(result->confirmed);
}

std::string OutputOf(const std::string& command) {
  std::string output;
  FILE* pipe = popen(command.c_str(), "r");
  for (int c; (c = std::fgetc(pipe)) != EOF;) output += static_cast<char>(c);
  pclose(pipe);
  return output;
}

/// The X11 number of a dialog, once it is on the screen.
uint64_t WindowOf(const char16_t* dialog) {
  const auto window = [=] {
    Vandu::IUILib* lib = GetQMFUI()->GetUILib();
    Vandu::IControl* control =
        lib->GetControlPtr(static_cast<int32_t>(lib->GetControlID(dialog, 0)));
    return control != nullptr ? static_cast<uint64_t>(control->GetHwnd()) : 0;
  };
  EXPECT_TRUE(FireUntil([&] { return window() != 0; }));
  return window();
}

TEST(Windows, CanBePutIntoAnotherOne) {
  constexpr uint32_t kAccountSwitch = 1002;
  GetLoginWindow()->Navigate(web + "/web/index.html", nullptr);
  const uint64_t outer = WindowOf(u"login");
  GetAccountSwitchWindow()->Show({"Ming", ""}, nullptr);
  const uint64_t inner = WindowOf(u"account_switch");
  EXPECT_TRUE(platform::IsScreenWindow(inner));
  GetQMFUI()->SetControlParent(kAccountSwitch, static_cast<Vandu::HWND>(outer), {10, 20, 430, 320});
  EXPECT_TRUE(FireUntil([&] {
    return OutputOf("xwininfo -children -id " + std::to_string(outer)).find("420x300+10+20") !=
           std::string::npos;
  }));
  GetAccountSwitchWindow()->Close();
  EXPECT_TRUE(FireUntil([&] { return !platform::IsScreenWindow(inner); }));
  EXPECT_FALSE(platform::IsScreenWindow(0xFFFFFFFFFF));
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  pelmo::web = argv[1];
  if (argc > 2) pelmo::pictures = argv[2];
  pelmo::OrvaArray<pelmo::OrvaBaseString> arguments;
  arguments.PushBack("--orva_dev_mode");
  if (!OrvaInitialize(2000123, arguments)) return 1;
  const int status = RUN_ALL_TESTS();
  OrvaFinalize();
  return status;
}
