// A game whose player signs in: on a page of the login site, and through the platform's client.
//
//   login_test WEB CA_FILE [FOLDER FOR PICTURES]
#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <thread>

#include "account/login_helper.h"
#include "account/signed_in.h"
#include "core/common_info.h"
#include "core/platform_info.h"
#include "link/link_testing.h"
#include "orva/platform.h"
#include "person.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/process.h"
#include "service/sandbox_testing.h"
#include "utils/platform_utils.h"

namespace pelmo {
namespace {

std::string web, ca_file;

bool FireUntil(const std::function<bool()>& done) { return PumpUntil(done, OrvaFireEvents); }

/// The last event of each identifier, as text: its result, its player and the caller's text.
struct Events final : IOrvaEvent {
  Events() {
    for (uint32_t id : kIds) OrvaRegisterEvent(id, this);
  }
  ~Events() {
    for (uint32_t id : kIds) OrvaUnregisterEvent(id, this);
  }
  void OnOrvaEvent(uint32_t event_id, EventBase* event) override {
    heard[event_id] += std::to_string(event->result) + " " + std::to_string(event->player) + " " +
                       event->user_data.text() + "; ";
    if (event_id == kOrvaAcquirePlatformSessionTicketResult) {
      ticket = static_cast<OrvaAcquirePlatformSessionTicketResult*>(event)->session_ticket.text();
    }
    if (event_id == kOrvaRequestPlatformGameNicknameResult) {
      nickname = static_cast<OrvaRequestPlatformGameNicknameResult*>(event)->game_nickname.text();
    }
    if (event_id == kOrvaPlatformGetAuthenticatedURLResult) {
      url = static_cast<OrvaPlatformGetAuthenticatedURLResult*>(event)->authenticated_url.text();
    }
    if (event_id == kOrvaGetUrlResult) url = static_cast<OrvaGetUrlResult*>(event)->url.text();
  }
  /// The next event, once it has come.
  std::string Next(uint32_t event_id) {
    EXPECT_TRUE(FireUntil([&] { return heard.count(event_id) > 0; })) << event_id;
    const std::string text = heard[event_id];
    heard.erase(event_id);
    return text;
  }

  static constexpr uint32_t kIds[] = {kOrvaLoginResult,
                                      kOrvaAcquirePlatformSessionTicketResult,
                                      kOrvaLoginSwitchResult,
                                      kOrvaRequestPlatformGameNicknameResult,
                                      kOrvaPlatformDirtyWordsFilterSetupResult,
                                      kOrvaPlatformGetAuthenticatedURLResult,
                                      kOrvaGetUrlResult,
                                      kOrvaPlatformSetupCookieResult,
                                      kOrvaPlatformCookieRefreshNotify};
  std::map<uint32_t, std::string> heard;
  std::string ticket, nickname, url;
};

IOrvaLoginHelper& Helper() { return *OrvaPlatformFactory()->LoginHelper(); }

std::string PlayerName() {
  OrvaLoggedUserInfo info;
  return Helper().GetLoggedUserInfo(&info) == kSuccess ? info.nickname.text() : "nobody";
}

std::string SavesFolder() {
  return CommonInfo::Instance().GetWStringValue(FolderKey::kCloudRootFolder);
}

/// The player to whom the browser's cookies belong.
std::string CookieOwner() {
  OrvaArray<OrvaPlatformCookie> cookies;
  EXPECT_EQ(OrvaPlatformFactory()->PlatformUtils()->GetBrowserCookies(&cookies), kSuccess);
  if (cookies.empty()) return "nobody";
  const std::string value = cookies[0].value.text();
  return value.substr(value.size() - 6);
}

void UsePlatformPages(Events* events) {
  IOrvaPlatformUtils& utils = *OrvaPlatformFactory()->PlatformUtils();
  EXPECT_EQ(utils.AsyncGetAuthenticatedURL(0, "shop"), kSuccess);
  EXPECT_EQ(events->Next(kOrvaPlatformGetAuthenticatedURLResult), "0 700004 shop; ");
  EXPECT_NE(events->url.find("/orva/mall_demo.html?code="), std::string::npos) << events->url;
  EXPECT_EQ(utils.AsyncGetAuthenticatedURL(1, "other"), kSuccess);
  EXPECT_EQ(events->Next(kOrvaPlatformGetAuthenticatedURLResult), "1010002 700004 other; ");

  SandboxSite(web).SetFaults(R"([{"do": "status", "status": 200, "times": 1, "path": "upticket",
      "text": "{\"result\": 0, \"exp\": 900, \"iat\": 600, \"cookies\": []}"}])");
  EXPECT_EQ(utils.AsyncSetupBrowserCookies("short"), kSuccess);
  EXPECT_EQ(events->Next(kOrvaPlatformSetupCookieResult), "0 700004 short; ");

  EXPECT_EQ(utils.AsyncGetUrl(0, ""), kFailure);
  EXPECT_EQ(utils.AsyncGetUrl(1, "store"), kSuccess);
  EXPECT_EQ(events->Next(kOrvaGetUrlResult), "0 700004 store; ");
  EXPECT_NE(events->url.find("/orva/mall_demo.html"), std::string::npos) << events->url;

  EXPECT_EQ(CookieOwner(), "nobody");
  SandboxSite(web).SetFaults(R"([{"do": "delay", "seconds": 1, "times": 1, "path": "upticket"}])");
  EXPECT_EQ(utils.AsyncSetupBrowserCookies("cookies"), kSuccess) << "others are not fetched yet";
  EXPECT_EQ(utils.AsyncSetupBrowserCookies("more"), kFailure);
  EXPECT_EQ(events->Next(kOrvaPlatformSetupCookieResult), "0 700004 cookies; ");
  EXPECT_EQ(CookieOwner(), "700004");

  SandboxSite(web).SetFaults(
      R"([{"do": "status", "status": 500, "times": 1, "path": "upticket"}])");
  const uint64_t in_an_hour = platform::TickCount() + 3'600'000;
  for (const auto& [seconds, event] : {std::pair(0, "1010001 700004 ; "), {61, "0 700004 ; "}}) {
    static_cast<OrvaPlatformUtilsImpl&>(utils).Update(in_an_hour + seconds * 1000);
    EXPECT_EQ(events->Next(kOrvaPlatformCookieRefreshNotify), event);
  }
}

void FilterWords(Events* events) {
  IOrvaPlatformUtils& utils = *OrvaPlatformFactory()->PlatformUtils();
  OrvaDirtyWordsCheckResult checked;
  EXPECT_EQ(utils.DirtyWordsFilter("heck", true, &checked), kErrorUtilsDirtyWordsNotReady);
  SandboxSite(web).SetFaults(
      R"([{"do": "delay", "seconds": 1, "times": 1, "path": "DownloadDirtyWordsLib"}])");
  EXPECT_EQ(utils.AsyncSetupDirtyWordsFilter("words"), kSuccess);
  EXPECT_EQ(utils.AsyncSetupDirtyWordsFilter("again"), kFailure);
  EXPECT_EQ(events->Next(kOrvaPlatformDirtyWordsFilterSetupResult), "0 700004 words; ");
  const struct {
    const char* text;
    bool replace;
    const char* result;
  } cases[] = {{"oh H-e c k!", true, "2 oh *******!"},
               {"oh heck", false, "2 oh heck"},
               {"good day", true, "0 good day"}};
  for (const auto& [text, replace, result] : cases) {
    EXPECT_EQ(utils.DirtyWordsFilter(text, replace, &checked), kSuccess);
    EXPECT_EQ(std::to_string(checked.dirty_type) + " " + checked.replace_string.text(), result);
  }
  EXPECT_EQ(utils.DirtyWordsFilter("", true, &checked), kFailure) << "the platform has it so";
}

/// One process, one player after the other.
TEST(Login, SignsAPlayerInAndLetsAnotherTakeOver) {
  Events events;
  EXPECT_EQ(PlayerName(), "nobody");
  EXPECT_EQ(Helper().AsyncAcquirePlatformSessionTicket("early"), kFailure);

  // Without the client: the page of the login site. It may be closed, and takes no wrong password.
  {
    EXPECT_EQ(Helper().AsyncPelmoLogin(0, "closed"), kSuccess);
    EXPECT_EQ(Helper().AsyncPelmoLogin(0, "second"), kFailure);
    const Person person("Sign in to Pelmo", Keys("key Escape"));
    EXPECT_EQ(events.Next(kOrvaLoginResult), "1010001 0 closed; ");
  }
  {
    EXPECT_EQ(Helper().AsyncPelmoLogin(0, "password"), kSuccess);
    const Person wrong("Sign in to Pelmo",
                       Keys("type Chlo; xdotool key Tab; xdotool type x; xdotool key Return"));
    const Person right("Try again",
                       Keys("key shift+Tab; xdotool key ctrl+a; sleep 0.3; xdotool type Dora; "
                            "xdotool key Tab; xdotool type dora1; sleep 0.2; ") +
                           Picture("login") + "xdotool key Return");
    EXPECT_EQ(events.Next(kOrvaLoginResult), "0 700004 password; ");
  }
  EXPECT_EQ(PlayerName(), "Dora");
  EXPECT_EQ(CurrentAccount(), 900004u);

  EXPECT_EQ(Helper().AsyncAcquirePlatformSessionTicket("ticket"), kSuccess);
  EXPECT_EQ(events.Next(kOrvaAcquirePlatformSessionTicketResult), "0 700004 ticket; ");
  EXPECT_EQ(events.ticket, "session of 700004");
  EXPECT_EQ(Helper().AsyncRequestPlatformGameNickname(7, "name"), kSuccess);
  EXPECT_EQ(events.Next(kOrvaRequestPlatformGameNicknameResult), "0 700004 name; ");
  EXPECT_EQ(events.nickname, "Dora of 7");
  EXPECT_EQ(Helper().IsAccountSameAsPelmo(nullptr), kFailure);

  UsePlatformPages(&events);
  FilterWords(&events);

  // The client comes, with Ada.
  const auto client = std::make_unique<Program>(platform::Quoted(ORVA_SANDBOX "/client.py") +
                                                " --until-input-ends --servers " + web +
                                                " --ca-file " + platform::Quoted(ca_file));
  bool same = true;
  ASSERT_TRUE(FireUntil([&] { return Helper().IsAccountSameAsPelmo(&same) == kSuccess; }));
  EXPECT_FALSE(same);
  EXPECT_EQ(PlayerName(), "Dora");
  EXPECT_EQ(SavesFolder(), "") << "the client's is Ada's";
  {
    EXPECT_EQ(Helper().AsyncSwitchAccount("no"), kSuccess);
    EXPECT_EQ(Helper().AsyncPelmoLogin(0, "meanwhile"), kFailure);
    const Person person("Switch account", Keys("key Escape"));
    EXPECT_EQ(events.Next(kOrvaLoginSwitchResult), "1010001 700004 no; ");
  }
  {
    // Another one was there when the game asked.
    const auto let_client_have = [&](const std::string& account, const std::string& name) {
      client->Say(R"({"user": {"pelmo_id": ")" + account + R"(", "nick_name": ")" + name + "\"}}");
      EXPECT_TRUE(FireUntil([&] { return client->Heard("\"" + name + "\""); }));
      static_cast<OrvaLoginHelperImpl&>(Helper()).OnPelmoUser(1, 2);  // the client is asked anew
      EXPECT_TRUE(FireUntil([&] { return Helper().IsAccountSameAsPelmo(&same) == kSuccess; }));
    };
    let_client_have("900002", "Bo");
    EXPECT_EQ(Helper().AsyncSwitchAccount("yes"), kSuccess);
    let_client_have("900001", "Ada");
    const Person person("Switch account", Picture("switch") + Keys("key Return"));
    EXPECT_EQ(events.Next(kOrvaLoginSwitchResult), "0 700001 yes; ");
  }
  EXPECT_EQ(PlayerName(), "Ada");
  EXPECT_EQ(CurrentAccount(), 900001u);
  EXPECT_TRUE(SavesFolder().ends_with("/700001/2000123")) << SavesFolder();
  EXPECT_EQ(CommonInfo::Instance().GetWStringValue(FolderKey::kUserDataFolder), SavesFolder());
  OrvaBaseString language;
  OrvaPlatformInfo::Instance().GetPlatformLanguage(&language);
  EXPECT_EQ(language, "en_US") << "what the client said while Dora played counts now";
  EXPECT_EQ(events.Next(kOrvaPlatformCookieRefreshNotify), "0 700001 ; ");
  EXPECT_EQ(CookieOwner(), "700001");
  EXPECT_EQ(Helper().IsAccountSameAsPelmo(&same), kSuccess);
  EXPECT_TRUE(same);

  // With the client a yes is enough, also for a game that is busy while the client answers.
  {
    static_cast<OrvaLoginHelperImpl&>(Helper()).OnPelmoUser(1, 2);  // the client is asked anew
    EXPECT_EQ(Helper().AsyncPelmoLogin(0, "quick"), kSuccess);
    for (int i = 0; i < 4; ++i) OrvaFireEvents();
    std::this_thread::sleep_for(std::chrono::milliseconds(5500));
    const Person person("Welcome back", Picture("quick-login") + Keys("key Return"));
    EXPECT_EQ(events.Next(kOrvaLoginResult), "0 700001 quick; ");
  }
  // A link that breaks in the moment of the call comes up again.
  {
    EXPECT_EQ(Helper().AsyncPelmoLogin(0, "linked"), kSuccess);
    client->Say(R"({"close": true})");
    EXPECT_TRUE(PumpUntil([] { return !PelmoConnector::Instance().IsConnected(); }, [] {}));
    const Person person("Welcome back", Keys("key Return"));
    EXPECT_EQ(events.Next(kOrvaLoginResult), "0 700001 linked; ");
  }
  // And without the client a yes is worth nothing.
  {
    const std::string asked =
        testing::TempDir() + "orva_asked_" + std::to_string(platform::CurrentProcessId());
    EXPECT_EQ(Helper().AsyncPelmoLogin(0, "alone"), kSuccess);
    const Person person("Welcome back", "touch " + asked + "; sleep 0.5; xdotool key Return");
    EXPECT_TRUE(FireUntil([&] { return platform::DeleteFile(asked); }));
    client->Say(R"({"die": true})");
    EXPECT_EQ(events.Next(kOrvaLoginResult), "1010001 700001 alone; ");
  }

  // One that hangs is as good as none. What is under way when another player comes is his.
  const Program hanging(platform::Quoted(ORVA_SANDBOX "/client.py") +
                        " --until-input-ends --no-answers");
  ASSERT_TRUE(FireUntil([&] { return hanging.Heard("request"); }));
  SandboxSite(web).SetFaults(R"([{"do": "delay", "seconds": 60, "times": 1, "path": "upticket"},
      {"do": "delay", "seconds": 9, "times": 1, "path": "SessionTicket"},
      {"do": "delay", "seconds": 9, "times": 1, "path": "Thirdparty"}])");
  EXPECT_EQ(OrvaPlatformFactory()->PlatformUtils()->AsyncSetupBrowserCookies("late"), kSuccess);
  EXPECT_EQ(Helper().AsyncAcquirePlatformSessionTicket("hers"), kSuccess);
  EXPECT_EQ(Helper().AsyncRequestPlatformGameNickname(7, "hers"), kSuccess);
  {
    EXPECT_EQ(Helper().AsyncPelmoLogin(0, "again"), kSuccess);
    const Person person("Sign in to Pelmo",
                        Keys("type Dora; xdotool key Tab; xdotool type dora1; sleep 0.2; "
                             "xdotool key Return"));
    EXPECT_EQ(events.Next(kOrvaLoginResult), "0 700004 again; ");
  }
  EXPECT_EQ(events.Next(kOrvaAcquirePlatformSessionTicketResult), "0 700001 hers; ");
  EXPECT_EQ(events.Next(kOrvaRequestPlatformGameNicknameResult), "0 700001 hers; ");
  EXPECT_EQ(events.Next(kOrvaPlatformSetupCookieResult), "0 700004 late; ");
  EXPECT_EQ(CookieOwner(), "700004");
  EXPECT_TRUE(events.heard.empty());
}

TEST(Login, LastsLongerThanItsTickets) {
  Events events;
  const SandboxSite servers(web);
  servers.Ask("/sandbox/tickets?last=10");
  Json::Value login;
  ASSERT_TRUE(ParseJsonString(servers.Ask("/api/sign_in", R"({"name": "Ada", "password": "ada1"})"),
                              &login));
  ASSERT_TRUE(SyncQueryOrvaTicket(login["usid"].asString()));
  const uint32_t end = ServiceInvoke::GetGameTicket()->expire_time;
  servers.SetFaults(R"([{"do": "status", "times": 1, "path": "get_game_orva_ticket"}])");
  ASSERT_TRUE(FireUntil([=] { return platform::UnixSeconds() > end; }));
  EXPECT_EQ(Helper().AsyncAcquirePlatformSessionTicket("late"), kSuccess);
  EXPECT_EQ(events.Next(kOrvaAcquirePlatformSessionTicketResult), "0 700001 late; ");

  // The client's tickets have no known end. When the client has gone, nobody else renews them.
  const auto is_clients = [] { return ServiceInvoke::GetGameTicket()->expire_time == 0; };
  {
    const Program client("'" ORVA_SANDBOX "/client.py' --until-input-ends --servers " + web);
    EXPECT_TRUE(FireUntil(is_clients));
  }
  EXPECT_TRUE(FireUntil([&] { return !is_clients(); }));
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  pelmo::web = argv[1];
  pelmo::ca_file = argv[2];
  if (argc > 3) pictures = argv[3];
  pelmo::OrvaArray<pelmo::OrvaBaseString> arguments;
  arguments.PushBack("--orva_dev_mode");
  if (!OrvaInitialize(2000123, arguments)) return 1;
  const int status = RUN_ALL_TESTS();
  OrvaFinalize();
  return status;
}
