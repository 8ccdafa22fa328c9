#include "game/game_helper.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "core/common_info.h"
#include "link/link_testing.h"
#include "orva/callback_mgr.h"
#include "service/sandbox_testing.h"

namespace pelmo {
namespace {

constexpr OrvaGameID kGame = 2000123, kHarbour = 2000124, kLanterns = 2000125, kForeign = 7;
const std::string kClient =
    platform::Quoted(ORVA_SANDBOX "/client.py") + " --until-input-ends --no-game-pipe";
constexpr uint32_t kEvents[] = {kOrvaQueryPlayerGameListResult, kOrvaQueryGameInfoResult,
                                kOrvaGameLaunchNotice, kOrvaGameExitNotice};

OrvaArray<OrvaGameID> Games(std::initializer_list<OrvaGameID> games) {
  OrvaArray<OrvaGameID> array;
  for (OrvaGameID game : games) array.PushBack(game);
  return array;
}

/// An answer of the platform's web site that lists the games 1 to `count`.
std::string AnswerWith(int count) {
  std::string items;
  for (int i = 1; i <= count; ++i) items += R"({"game_id": ")" + std::to_string(i) + "\"},";
  items.resize(items.size() - 1);
  return R"({"result": {"error_code": 0}, "items": [)" + items + "]}";
}

class GameHelperTest : public testing::Test, public IOrvaEvent {
 protected:
  GameHelperTest() {
    for (uint32_t event : kEvents) CallbackMgr::Instance().AddCallback(event, this);
    CommonInfo::Instance().SetLongValue(LongKey::kGame, kGame);
    CommonInfo::Instance().SetLongValue(LongKey::kAccount, 900001);
    SignIn(700001);
    PelmoConnector::Instance().SetGame(kGame, true);
    PelmoConnector::Instance().AddReceiver(games_);
  }
  ~GameHelperTest() override {
    for (uint32_t event : kEvents) CallbackMgr::Instance().RemoveCallback(event, this);
  }

  void SignIn(OrvaID player) { CommonInfo::Instance().SetLongValue(LongKey::kPlayer, player); }

  void OnOrvaEvent(uint32_t event_id, EventBase* event) override {
    told_ += std::to_string(event->result) + event->user_data.text();
    if (event_id == kOrvaQueryPlayerGameListResult) {
      for (const auto& game : static_cast<OrvaQueryPlayerGameListResult*>(event)->game_list) {
        told_ += " " + std::to_string(game.game_id) + ":" + std::to_string(game.type);
      }
    } else if (event_id == kOrvaQueryGameInfoResult) {
      for (const auto& game : static_cast<OrvaQueryGameInfoResult*>(event)->game_infos) {
        told_ += " " + std::to_string(game.game_id) + ":" + game.game_name.text();
      }
    } else if (event_id == kOrvaGameLaunchNotice) {
      told_ += " launched " +
               std::to_string(static_cast<OrvaGameLaunchNotice*>(event)->launched_game_id);
    } else {
      told_ += " ended " + std::to_string(static_cast<OrvaGameExitNotice*>(event)->exited_game_id);
    }
    told_ += "\n";
  }

  /// Waits for the next events, and answers their content as text.
  std::string Told(int events = 1) {
    PumpUntil([&] {
      CallbackMgr::Instance().PeekEvents();
      return std::count(told_.begin(), told_.end(), '\n') >= events;
    });
    return std::exchange(told_, {});
  }
  std::string AskForPlayersGames() {
    EXPECT_EQ(games_->AsyncQueryPlayerGameList(" mine"), kSuccess);
    return Told();
  }
  std::string AskForInfo(std::initializer_list<OrvaGameID> games) {
    EXPECT_EQ(games_->AsyncQueryGameInfo(Games(games), ""), kSuccess);
    return Told();
  }
  /// How often the servers have been asked something.
  size_t Asked(const std::string& what) const {
    size_t count = 0;
    for (const Json::Value& request : host_.AskJson("/sandbox/requests")) {
      count += request["path"].asString().ends_with(what);
    }
    return count;
  }

  const SandboxHost& host_ = SandboxHost::Instance();
  std::shared_ptr<OrvaGameHelperImpl> games_ = std::make_shared<OrvaGameHelperImpl>();
  std::string told_;
};

TEST_F(GameHelperTest, ListsThePlayersGames) {
  EXPECT_EQ(AskForPlayersGames(), "0 mine 2000124:3 2000125:2\n");

  const struct {
    std::string by_platform, told;
  } lists[] = {
      {R"({"result": {"error_code": 5}, "items": []})", "1010001 mine\n"},
      {R"({"result": {"error_code": "0"}, "items": []})", "1010005 mine\n"},
      {R"({"result": {"error_code": 0}, "items": [{"game_id": "2000124"}, {}]})", "1010005 mine\n"},
      {R"([{"result": 0}])", "1010005 mine\n"},
      {R"({"result": {"error_code": 0}})", "0 mine\n"},
  };
  for (const auto& [by_platform, told] : lists) {
    host_.AnswerNext("by_platform", by_platform);
    EXPECT_EQ(AskForPlayersGames(), told) << by_platform;
  }
}

TEST_F(GameHelperTest, ListsTheGamesOfWhoHasAsked) {
  host_.SetFaults(R"([{"do": "delay", "seconds": 1, "times": 1}])");
  EXPECT_EQ(games_->AsyncQueryPlayerGameList(" mine"), kSuccess);
  EXPECT_TRUE(PumpUntil([&] { return Asked("by_platform") == 1; }));
  CommonInfo::Instance().SetLongValue(LongKey::kAccount, 900002);  // an account without games
  EXPECT_EQ(Told(), "0 mine 2000124:3 2000125:2\n");
}

TEST_F(GameHelperTest, AsksForFiftyGamesAtOnce) {
  const std::string list = R"({"do": "answer", "path": "by_platform", "answer": )";
  const std::string refusal =
      R"({"do": "answer", "path": "UserGameBatch", "answer": {"result": 5})";
  const struct {
    std::string refused;
    int games;
    std::string told;
    size_t asked;
  } cases[] = {{R"("times": 0)", 50, "0 mine\n", 1},
               {R"("times": 2)", 101, "1101001 mine\n", 4},
               {R"("times": 2)", 51, "1010001 mine\n", 6}};
  for (const auto& [refused, games, told, asked] : cases) {
    host_.SetFaults("[" + list + AnswerWith(games) + "}, " + refusal + ", " + refused + "}]");
    EXPECT_EQ(AskForPlayersGames(), told) << games;
    EXPECT_EQ(Asked("QueryUserGameBatch"), asked) << games;
  }
}

TEST_F(GameHelperTest, DescribesGames) {
  EXPECT_EQ(games_->AsyncQueryGameInfo({}, ""), kErrorInvalidParam);
  EXPECT_EQ(AskForInfo({kLanterns, kHarbour}), "0 2000125:Nine Lanterns 2000124:Harbour Lights\n");
  EXPECT_EQ(AskForInfo({kHarbour, kForeign}), "1101001 2000124:Harbour Lights\n");
  EXPECT_EQ(AskForInfo({kGame}), "1010001\n") << "the running game is not in the list";

  host_.AnswerNext("by_game_id", R"({"result": {"error_code": 0}, "items": [
      {"game_id": 1}, {"game_id": "2000124", "game_name": 7}, {"game_id": "2000125"}]})");
  EXPECT_EQ(AskForInfo({kHarbour, kLanterns}), "0 2000124: 2000125:\n");
  host_.AnswerNext("by_game_id", R"({"result": {"error_code": 5}})");
  EXPECT_EQ(AskForInfo({kHarbour}), "1010001\n");

  const size_t asked = Asked("by_game_id");
  OrvaArray<OrvaGameID> many;
  for (OrvaGameID game = 1; game <= 120; ++game) many.PushBack(game);
  host_.AnswerNext("by_platform", AnswerWith(120));
  games_->AsyncQueryGameInfo(many, "");
  EXPECT_EQ(Told(), "1010001\n") << "the site knows none of them";
  EXPECT_EQ(Asked("by_game_id") - asked, 3u);
}

TEST_F(GameHelperTest, KnowsTheRunningGameAndAsksOnceAMinute) {
  SignIn(0);
  EXPECT_EQ(games_->FindPlatformGame(), 0u);
  EXPECT_EQ(Asked("by_platform"), 0u);
  SignIn(700001);
  host_.AnswerNext("by_platform", R"({"result": {"error_code": 5}})");
  EXPECT_EQ(games_->FindPlatformGame(), 0u);
  EXPECT_EQ(games_->FindPlatformGame(), kGame) << "a failure does not count";
  EXPECT_EQ(games_->FindPlatformGame(), kGame);
  EXPECT_EQ(Asked("by_platform"), 2u);
}

TEST_F(GameHelperTest, HearsFromTheClient) {
  Program client(kClient);
  ASSERT_TRUE(PumpUntil([&] { return client.Heard("ready"); }));
  ASSERT_TRUE(PelmoConnector::Instance().ConnectToPelmo());
  ASSERT_TRUE(PumpUntil([&] { return games_->GetGameState(kHarbour) != 0; }));
  client.Say(R"({"push": {"cmd": 8, "game_info_list": [{"game_id": "2000125", "state": 2}]}})");
  ASSERT_TRUE(PumpUntil([&] { return games_->GetGameState(kLanterns) != 0; }));
  EXPECT_EQ(games_->GetGameState(kHarbour), 1u);
  EXPECT_EQ(games_->GetGameState(kLanterns), 2u);
  EXPECT_EQ(games_->GetGameState(kGame), 0u) << "the client says 3";

  client.Say(R"({"push": {"cmd": 5, "game_id": "7"}})");
  client.Say(R"({"push": {"cmd": 5, "game_id": "2000124"}})");
  client.Say(R"({"push": {"cmd": 6, "game_id": "2000124"}})");
  EXPECT_EQ(Told(2), "0 launched 2000124\n0 ended 2000124\n") << "game 7 is not the platform's";
  SignIn(0);
  client.Say(R"({"push": {"cmd": 6, "game_id": "7"}})");
  EXPECT_EQ(Told(), "0 ended 7\n") << "nobody can tell";
}

TEST_F(GameHelperTest, MissesNoNoticeWhileItLoadsTheGames) {
  Program client(kClient);
  ASSERT_TRUE(PumpUntil([&] { return client.Heard("ready"); }));
  ASSERT_TRUE(PelmoConnector::Instance().ConnectToPelmo());
  ASSERT_TRUE(PumpUntil([&] { return games_->GetGameState(kHarbour) != 0; }));
  host_.SetFaults(R"([{"do": "delay", "seconds": 2, "times": 1}])");
  games_->AsyncLaunchGame(kForeign);
  ASSERT_TRUE(PumpUntil([&] { return Asked("by_platform") == 1; }));
  client.Say(R"({"push": {"cmd": 5, "game_id": "2000124"}})");
  EXPECT_EQ(Told(), "0 launched 2000124\n");
}

TEST_F(GameHelperTest, LetsAllWaitingNoticesPassOnceTheGamesCannotBeLoaded) {
  Program client(kClient);
  ASSERT_TRUE(PumpUntil([&] { return client.Heard("ready"); }));
  ASSERT_TRUE(PelmoConnector::Instance().ConnectToPelmo());
  ASSERT_TRUE(PumpUntil([&] { return games_->GetGameState(kHarbour) != 0; }));
  CommonInfo::Instance().SetLongValue(LongKey::kGame, kForeign);  // the site knows no such platform
  host_.SetFaults(R"([{"do": "delay", "seconds": 1, "times": 1}])");
  client.Say(R"({"push": {"cmd": 5, "game_id": "7"}})");
  client.Say(R"({"push": {"cmd": 6, "game_id": "7"}})");
  EXPECT_EQ(Told(2), "0 launched 7\n0 ended 7\n");
  const size_t asked = Asked("by_platform");
  EXPECT_EQ(games_->FindPlatformGame(), 0u);
  EXPECT_EQ(Asked("by_platform"), 2 * asked) << "the notices have waited for one answer";
}

TEST_F(GameHelperTest, HasTheClientStartGames) {
  SignIn(0);
  EXPECT_EQ(games_->AsyncLaunchGame(0), kFailure);
  SignIn(700001);
  EXPECT_EQ(games_->AsyncLaunchGame(0), kErrorInvalidParam);
  ASSERT_EQ(games_->FindPlatformGame(), kGame);

  Program client(kClient);
  ASSERT_TRUE(PumpUntil([&] { return client.Heard("ready"); }));
  games_->AsyncLaunchGame(kForeign);
  games_->AsyncLaunchGame(kHarbour);
  EXPECT_TRUE(PumpUntil([&] { return client.Heard(R"("cmd": 3)"); }));
  EXPECT_TRUE(client.Heard(R"("game_id": "2000124", "orva_id": "700001")"));
  EXPECT_FALSE(client.Heard(R"("game_id": "7")"));
  EXPECT_FALSE(client.Heard("is_pending_launch_game"));
  EXPECT_EQ(Told(), "0 launched 2000124\n");
}

TEST_F(GameHelperTest, StartsGamesInTheirOrder) {
  ASSERT_EQ(games_->FindPlatformGame(), kGame);
  Program client(kClient);
  ASSERT_TRUE(PumpUntil([&] { return client.Heard("ready"); }));
  constexpr int kRounds = 50;
  std::string expected;
  for (int i = 0; i < kRounds; ++i) {
    for (const OrvaGameID game : {kHarbour, kLanterns}) {
      games_->AsyncLaunchGame(game);
      expected += "0 launched " + std::to_string(game) + "\n";
    }
  }
  EXPECT_EQ(Told(2 * kRounds), expected);
}

TEST_F(GameHelperTest, StartsTheClientWhereNoneRuns) {
  const std::filesystem::path folder =
      platform::SystemPath(GetModuleDirectory() + "/PelmoLauncher");
  std::filesystem::remove_all(folder);
  std::filesystem::create_directory(folder);
  std::filesystem::create_symlink(ORVA_SANDBOX "/launcher.py", folder / "launcher.exe");
  ASSERT_EQ(games_->FindPlatformGame(), kGame);

  games_->AsyncLaunchGame(kHarbour);
  const auto notes = [&] { return Common::ReadFileToString((folder / "notes").string()); };
  EXPECT_TRUE(PumpUntil([&] { return notes().find(R"("cmd": 3)") != std::string::npos; }));
  EXPECT_TRUE(notes().starts_with("ENV_PELMO_LAUNCHER_GAME_ID=2000124\n")) << notes();
  EXPECT_NE(notes().find(R"("is_pending_launch_game": true)"), std::string::npos) << notes();
  std::filesystem::remove_all(folder);  // the client ends
}

}  // namespace
}  // namespace pelmo
