// The library's own windows on a screen, with a person who types and clicks.
//
//   windows_test WEB [FOLDER FOR PICTURES]
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <functional>
#include <optional>
#include <string>

#include "codec/encoding.h"
#include "game_window.h"
#include "lua/lua.h"
#include "orva/platform.h"
#include "person.h"
#include "platform/process.h"
#include "platform/screen.h"
#include "tasks/task_testing.h"
#include "ui/account_switch_window.h"
#include "ui/login_window.h"
#include "ui/qmf_ui.h"
#include "ui/script_adapter.h"

namespace pelmo {
namespace {

// Where the test server is, set by `main` before the tests run. Tests append paths to it, so it
// has no slash at its end.
std::string web;

// Hands `OrvaFireEvents` to the waiting loop, so that the library's events are served while a test
// waits. Calls that block, such as `std::system`, do not do that.
bool FireUntil(const std::function<bool()>& done) { return PumpUntil(done, OrvaFireEvents); }

/// Lets a simulated person do something. Waits until `done` returns true, or without it until the
/// person is ready.
bool Act(const std::string& title, const std::string& command,
         const std::function<bool()>& done = nullptr) {
  // Lives until the wait is over. With the shell command `true` the person touches nothing, and
  // the call just waits for the window with this title.
  const Person person(title, command);
  return FireUntil([&] { return done ? done() : person.is_done(); });
}

// Ends with a semicolon, so that a test can append the command that sends the form.
const std::string kAda = Keys("type Ada; xdotool key Tab; xdotool type ada1; ");

class LoginWindow : public testing::Test {
 protected:
  void Open(const std::string& address) {
    // Clears the answer of an earlier sign-in, which `HasAnswered` would otherwise take for the
    // new one. The callback writes into this object, so a test should see its answer before it
    // ends.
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
                  kAda + "xdotool key Tab Tab Return; sleep 0.5; " + Picture("sign-in") +
                      "xdotool key shift+Tab Return",  // the mail to the helpers changes nothing
                  [&] { return HasAnswered(); }));
  EXPECT_FALSE(result_->cancel);
  EXPECT_FALSE(result_->error);
  EXPECT_FALSE(result_->usid.empty());
  // The answer can come before the window has gone. An ID of 0 means that no control has this name
  // any more.
  EXPECT_TRUE(FireUntil([] { return GetQMFUI()->GetUILib()->GetControlID(u"login", 0) == 0; }));
}

TEST_F(LoginWindow, TellsThatThePlayerHasClosedIt) {
  Open(web + "/web/index.html");
  ASSERT_TRUE(Act("Sign in to Pelmo", Keys("key Escape"), [&] { return HasAnswered(); }));
  EXPECT_TRUE(result_->cancel);
  EXPECT_FALSE(result_->error);
}

// This game creates its window during the sign-in, and takes the keyboard for it.
TEST_F(LoginWindow, StaysAboveTheGameAndReturnsItsKeyboard) {
  Open(web + "/web/index.html");
  ASSERT_TRUE(Act("Sign in to Pelmo", "true"));
  GameWindow game;
  // The game handles its own events inside the condition, as `FireUntil` serves just those of the
  // library.
  ASSERT_TRUE(FireUntil([&] {
    game.Pump();
    return game.has_keyboard();
  }));
  ASSERT_TRUE(Act("Sign in to Pelmo", kAda + "xdotool key Return", [&] { return HasAnswered(); }));
  // Waited for here because `std::system` below blocks, and the library could not close its window
  // meanwhile.
  ASSERT_TRUE(FireUntil([] { return GetQMFUI()->GetUILib()->GetControlID(u"login", 0) == 0; }));
  // The `!` turns the search round: it succeeds once no visible window's name begins with "Sign".
  // The g is pressed after that, or it might still go to the sign-in.
  const std::string gone = "! xdotool search --onlyvisible --name '^Sign' > /dev/null 2>&1";
  ASSERT_EQ(std::system((Until(gone) + "xdotool key g").c_str()), 0);
  EXPECT_TRUE(FireUntil([&] {
    game.Pump();
    // One press and one release of g, and nothing of what was typed into the sign-in.
    return game.keys() == "+g-g";
  }));
}

TEST_F(LoginWindow, HearsNoPageOfAnotherSite) {
  std::string elsewhere = web;
  elsewhere.replace(elsewhere.find("127.0.0.1"), 9, "localhost");
  Open(web + "/web/leave?to=" + elsewhere + "/web/index.html");
  ASSERT_TRUE(Act("Sign in to Pelmo", kAda + "xdotool key Return"));
  ASSERT_TRUE(Act("Signed in", "true"));  // the text on the page
  // The page has signed the player in by its own account, yet its answer must not count, since it
  // came from the other site. Escape then ends the window as usual.
  EXPECT_FALSE(HasAnswered());
  ASSERT_TRUE(Act("Signed in", Keys("key Escape"), [&] { return HasAnswered(); }));
  EXPECT_TRUE(result_->cancel);
}

TEST_F(LoginWindow, EndsWithTheProgramThatShowsIt) {
  const std::string program =
      " -P " + std::to_string(platform::CurrentProcessId()) + " orva-screen";
  const std::string kill = "pkill -KILL" + program;
  Open(web + "/web/index.html");
  ASSERT_TRUE(Act("Sign in to Pelmo", kill, [&] { return HasAnswered(); }));
  EXPECT_TRUE(result_->error);

  // After the loss the next `Navigate` has to start the program anew.
  Open(web + "/web/index.html");
  EXPECT_TRUE(Act("Sign in to Pelmo", kAda + "xdotool key Return", [&] { return HasAnswered(); }));
  EXPECT_FALSE(result_->error);

  // Without a window there is no event about its end.
  ASSERT_TRUE(FireUntil([] { return GetQMFUI()->GetUILib()->GetControlID(u"login", 0) == 0; }));
  // `pidwait` returns when the program has ended, so the next `Navigate` cannot still meet it
  // alive.
  ASSERT_EQ(std::system((kill + " && pidwait" + program).c_str()), 0);
  Open(web + "/web/index.html");
  EXPECT_TRUE(Act("Sign in to Pelmo", Keys("key Escape"), [&] { return HasAnswered(); }));
  EXPECT_TRUE(result_->cancel);
}

TEST_F(LoginWindow, OutlivesAShortOutage) {
  Open(web + "/web/outage");
  ASSERT_TRUE(Act("Sign in to Pelmo", kAda + "xdotool key Return", [&] { return HasAnswered(); }));
  EXPECT_FALSE(result_->error);
}

TEST_F(LoginWindow, RefusesWhatIsNoWebAddress) {
  // A local file, a script and an empty text. They are refused by the return value, so no callback
  // is needed.
  for (const char* address : {"file:///etc/passwd", "javascript:alert(1)", ""}) {
    EXPECT_FALSE(GetLoginWindow()->Navigate(address, nullptr)) << address;
  }
}

TEST(AccountSwitchWindow, TakesAYesAndANo) {
  // Return alone takes the button that has the keyboard at the start, which is yes. Shift+Tab
  // first moves to the no.
  for (const auto& [key, confirmed] : {std::pair("Return", true), {"shift+Tab Return", false}}) {
    std::optional<OrvaAccountSwitchWindowResult> result;
    ASSERT_TRUE(GetAccountSwitchWindow()->Show(
        {"小明 \"Ming\"", web + "/pictures/title.png"},
        [&](const OrvaAccountSwitchWindowResult& answer) { result = answer; }));
    ASSERT_TRUE(Act("Switch account", Picture("account-switch") + Keys("key ") + key,
                    [&] { return result.has_value(); }));
    EXPECT_FALSE(result->error);
    EXPECT_EQ(result->confirmed, confirmed);
  }
}

TEST(AccountSwitchWindow, StaysWhenTheScriptsStartAnew) {
  // Starts the scripts again. The window must still open and close afterwards.
  GetQMFUI()->InitUI();
  EXPECT_TRUE(GetAccountSwitchWindow()->Show({"Ming", ""}, nullptr));
  EXPECT_TRUE(GetAccountSwitchWindow()->Close());
}

TEST(AccountSwitchWindow, SaysNoWhenTheLibraryClosesIt) {
  std::optional<OrvaAccountSwitchWindowResult> result;
  GetAccountSwitchWindow()->Show({"Ming", ""}, [&](const auto& answer) { result = answer; });
  EXPECT_TRUE(GetAccountSwitchWindow()->Close());
  // Checked without serving events in between: `Close` has to call back before it returns.
  ASSERT_TRUE(result.has_value());
  EXPECT_FALSE(result->confirmed);
}

std::string OutputOf(const std::string& command) {
  std::string output;
  FILE* pipe = popen(command.c_str(), "r");
  // `c` is an int so that EOF differs from the byte 0xFF. The loop blocks until the command closes
  // its output.
  for (int c; (c = std::fgetc(pipe)) != EOF;) output += static_cast<char>(c);
  pclose(pipe);
  return output;
}

// Looks a control up by name, then by ID. The cast is not checked, so the caller must name the
// right kind. `WindowOf` counts on null for a control that does not exist yet.
template <typename Kind>
Kind* Find(const char16_t* control) {
  Vandu::IUILib* lib = GetQMFUI()->GetUILib();
  return static_cast<Kind*>(
      lib->GetControlPtr(static_cast<int32_t>(lib->GetControlID(control, 0))));
}

/// Waits for a dialog on the screen, and returns its X11 number.
uint64_t WindowOf(const char16_t* dialog) {
  // 0 stands for both a missing control and one without a window so far, so the wait covers both.
  // If the wait fails, the caller gets 0 too.
  const auto window = [=] {
    auto* control = Find<Vandu::IControl>(dialog);
    return control != nullptr ? static_cast<uint64_t>(control->GetHwnd()) : 0;
  };
  EXPECT_TRUE(FireUntil([&] { return window() != 0; }));
  return window();
}

TEST_F(LoginWindow, TakesNoAnswerOfThePageBefore) {
  const std::string address = web + "/web/index.html";
  // Opens the second sign-in from inside the answer to the first. The page sets its title after
  // both calls, so waiting for that title makes sure that the second answer is already on its way.
  GetLoginWindow()->Navigate(address, [&](const auto&) {
    const Person person("Answered twice", "true");
    Open(address);
  });
  ASSERT_TRUE(Act("Sign in to Pelmo", "true"));
  // Remembered now, because the name `login` will later belong to the second window.
  const uint64_t first = WindowOf(u"login");
  Find<Vandu::IXBlinkWebBrowser>(u"login_page")
      ->ExecuteJS(
          u"for (let i = 0; i < 2; ++i) orva.call('login_result', '{\"result\":0}');"
          u"document.title = 'Answered twice'");
  ASSERT_TRUE(FireUntil([=] { return !platform::IsScreenWindow(first); }));
  ASSERT_TRUE(Act("Sign in to Pelmo", Keys("key Escape"), [&] { return HasAnswered(); }));
  // Had the old page's second answer been taken for the new window, it would have come without
  // `cancel`.
  EXPECT_TRUE(result_->cancel);
}

// The page also moves by itself, which must not look as if it used the key. Its question fades out.
TEST_F(LoginWindow, LeavesEscapeToAQuestionOfItsPage) {
  Open(web + "/web/index.html");
  ASSERT_TRUE(Act("Sign in to Pelmo", "true"));
  // The first Escape closes the question, which is hidden 600 ms later. The title changes 1200 ms
  // after the closing, so the check that nothing was answered comes well after both. The timer
  // changes the page every 20 ms.
  Find<Vandu::IXBlinkWebBrowser>(u"login_page")
      ->ExecuteJS(
          u"document.body.innerHTML = '<dialog>Really?</dialog>';"
          u"const question = document.querySelector('dialog');"
          u"question.onclose = () => {"
          u"  setTimeout(() => { question.hidden = true; }, 600);"
          u"  setTimeout(() => { document.title = 'Answered'; }, 1200);"
          u"};"
          u"question.showModal(); document.title = 'A question';"
          u"setInterval(() => { document.body.dataset.time = Date.now(); }, 20)");
  ASSERT_TRUE(Act("A question", Keys("key Escape")));
  ASSERT_TRUE(Act("Answered", "true"));
  EXPECT_FALSE(HasAnswered());
  ASSERT_TRUE(Act("Answered", Keys("key Escape"), [&] { return HasAnswered(); }));
  EXPECT_TRUE(result_->cancel);
}

TEST_F(LoginWindow, ShowsItsPageAgainAfterAWindowThatThePageHasOpened) {
  Open(web + "/web/index.html");
  // Half of the name is typed before the other window opens, and the last letter after it has
  // closed. "Ad" and "a" make "Ada" only if the page kept its text and its field kept the
  // keyboard.
  ASSERT_TRUE(Act("Sign in to Pelmo", Keys("type Ad")));
  Find<Vandu::IXBlinkWebBrowser>(u"login_page")->ExecuteJS(u"open('shop.html')");
  ASSERT_TRUE(Act("Shop", Keys("key Escape")));
  ASSERT_TRUE(Act("Sign in to Pelmo",
                  Keys("type a; xdotool key Tab; xdotool type ada1; ") + "xdotool key Return",
                  [&] { return HasAnswered(); }));
  EXPECT_FALSE(result_->error);
  EXPECT_FALSE(result_->cancel);
}

TEST_F(LoginWindow, ShowsItsPageWhileThatAsksThePlayer) {
  Open(web + "/web/index.html");
  ASSERT_TRUE(Act("Sign in to Pelmo", "true"));
  Find<Vandu::IXBlinkWebBrowser>(u"login_page")
      ->ExecuteJS(
          u"open('shop.html').onload = () => {"
          u"  document.title = confirm('Link this account?') && confirm('Really?');"
          u"}");
  ASSERT_TRUE(Act("Shop", Picture("question") + Keys("key Return sleep 0.5 key Return sleep 0.5") +
                              "; xdotool key Escape"));
  EXPECT_TRUE(Act("true", Keys("key Escape"), [&] { return HasAnswered(); }));
}

TEST_F(LoginWindow, GivesThePlayerTimeToSayWhetherToLeaveItsPage) {
  Open(web + "/web/index.html");
  ASSERT_TRUE(Act("Sign in to Pelmo", "true"));
  auto* page = Find<Vandu::IXBlinkWebBrowser>(u"login_page");
  page->ExecuteJS(
      u"onbeforeunload = event => event.preventDefault();"
      u"document.title = 'A letter'");
  // Browsers ask before leaving a page only if the player has done something on it, so one letter
  // is typed.
  ASSERT_TRUE(Act("A letter", Keys("type A")));
  ASSERT_TRUE(page->Navigate(Utf8ToWide(web + "/web/shop.html").c_str()));
  // A page that hangs is ended within ten seconds.
  ASSERT_TRUE(Act("A letter", "sleep 11; xdotool key Escape"));
  // Adds to the old title, which works only if the same page is still alive.
  page->ExecuteJS(u"document.title += ' that is still there'");
  EXPECT_TRUE(
      Act("A letter that is still there", Keys("key Escape"), [&] { return HasAnswered(); }));
}

TEST(AccountSwitchWindow, KeepsItsSizeWhateverThePlayerIsCalled) {
  // In a raw string the backslashes stay as they are: 16 characters, then 10,000 W's and two line
  // breaks, 10,018 in all. The name must come back unchanged, neither read as markup nor as an
  // escape.
  const std::string name = R"(<b>\u0041\n"</b>)" + std::string(10000, 'W') + "\n\n";
  GetAccountSwitchWindow()->Show({name, web + "/status/404"}, nullptr);
  EXPECT_EQ(WideToUtf8(Find<Vandu::ITStatic>(u"switch_name")->GetText()), name);
  const std::string look = "xwininfo -id " + std::to_string(WindowOf(u"account_switch"));
  // Neither the long name nor the missing picture may change the size of 420 by 300.
  EXPECT_TRUE(FireUntil([&] { return OutputOf(look).find("420x300") != std::string::npos; }));
  GetAccountSwitchWindow()->Close();
}

/// Runs a script in the windows' Lua state. Returns its result or its error.
std::string RunScript(const char* script) {
  lua_State* lua = Script_adapter::Instance().GetLuaState();
  luaL_dostring(lua, script);
  // Copied before the stack is cleared, since Lua may free a string that is no longer on it. A
  // script without a result gives "nothing".
  const std::string text = luaL_optstring(lua, -1, "nothing");
  lua_settop(lua, 0);
  return text;
}

// A new window may get the memory address of a closed one.
TEST(Windows, AreNotTakenForThoseThatWereThereBefore) {
  // Ten windows in turn are loaded, cast to their real kinds and deleted. If tolua remembered a
  // cast for an address, a later window there would show the old kind, and a second entry in
  // `kinds` would lengthen the result. The page is expected at the ID after its dialog's. A call
  // on a deleted page must fail.
  EXPECT_EQ(RunScript(R"(
    local lib = obsu_hvb.qmf_ui.GetQMFUI():GetUILib()
    local kinds = {}
    for i = 1, 10 do
      local id = lib:RestoreFromXMLFile((U8toCUIStr("login.xml")))
      local window, page = lib:GetControlPtr(id), lib:GetControlPtr(id + 1)
      kinds[tolua.type(window)], kinds[tolua.type(page)] = true, true
      tolua.cast(window, "Vandu::ITDialog")
      tolua.cast(page, "Vandu::IXBlinkWebBrowser")
      lib:DeleteControl(id)
      if pcall(page.GetControlID, page) then return "a page that has gone still answers" end
    end
    local kind = next(kinds)
    return kind .. (next(kinds, kind) or "")
  )"),
            "Vandu::IControl");
}

TEST(Windows, CanBePutIntoAnotherOneAndTellWhenTheyGoWithIt) {
  constexpr uint32_t kAccountSwitch = 1002;
  // The inner window is closed by itself in the first round and goes with the outer one in the
  // second. Both ways it must answer and leave the screen.
  for (const bool outer_goes : {false, true}) {
    GetLoginWindow()->Navigate(web + "/web/index.html", nullptr);
    const uint64_t outer = WindowOf(u"login");
    bool has_answered = false;
    GetAccountSwitchWindow()->Show({"Ming", ""}, [&](const auto&) { has_answered = true; });
    const uint64_t inner = WindowOf(u"account_switch");
    EXPECT_TRUE(platform::IsScreenWindow(inner));
    // 430 - 10 = 420 wide and 320 - 20 = 300 high, placed at 10, 20. That is the text
    // 420x300+10+20 in the list of the outer window's children, which shows that X11 knows the new
    // parent too.
    GetQMFUI()->SetControlParent(kAccountSwitch, static_cast<Vandu::HWND>(outer),
                                 {10, 20, 430, 320});
    EXPECT_TRUE(FireUntil([&] {
      return OutputOf("xwininfo -children -id " + std::to_string(outer)).find("420x300+10+20") !=
             std::string::npos;
    }));
    if (outer_goes) {
      GetQMFUI()->DelayDeleteCtrl(GetQMFUI()->GetUILib()->GetControlID(u"login", 0));
    } else {
      GetAccountSwitchWindow()->Close();
    }
    EXPECT_TRUE(FireUntil([&] { return has_answered && !platform::IsScreenWindow(inner); }));
  }
  // X11 numbers have 32 bits and this one has 40, so it must not be cut down to fit.
  EXPECT_FALSE(platform::IsScreenWindow(0xFFFFFFFFFF));
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  // Comes first because it removes GoogleTest's flags, which leaves the web address at 1.
  testing::InitGoogleTest(&argc, argv);
  pelmo::web = argv[1];
  if (argc > 2) pictures = argv[2];
  pelmo::OrvaArray<pelmo::OrvaBaseString> arguments;
  arguments.PushBack("--orva_dev_mode");
  if (!OrvaInitialize(2000123, arguments)) return 1;
  // Kept until after `OrvaFinalize`, so that the library is shut down whether or not tests have
  // failed.
  const int status = RUN_ALL_TESTS();
  OrvaFinalize();
  return status;
}
