// A game that installs and removes additional content, and the platform's own program that keeps
// it, each a process. sandbox/local_platform.py runs this program as the game:
//
//   dlc_test [platform-first]
//
// The tests follow each other: each finds what the last one has left.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <csignal>
#include <filesystem>

#include "account/player.h"
#include "codec/json.h"
#include "core/settings.h"
#include "link/link_testing.h"
#include "link/named_pipe_mgr.h"
#include "orva/dlc.h"
#include "orva/platform.h"
#include "orva/platform_side.h"
#include "platform/text.h"
#include "platform_program.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;
using ::testing::ElementsAre;

constexpr OrvaGameID kGame = 2000123, kOtherGame = 2000124;
constexpr OrvaID kPlayer = 700001, kOtherPlayer = 700002;
constexpr OrvaDlcID kCastle = 1001, kForest = 1002, kNotForSale = 1003, kOtherGamesTower = 2001;

std::string program;
std::filesystem::path place;  // what the platform has installed, and its notes of that
OrvaID player = kPlayer;      // whose notes the platform reads and writes

std::filesystem::path DataFolder(OrvaGameID game_id) {
  return place / std::to_string(player) / std::to_string(game_id);
}
std::filesystem::path InstallFile(OrvaGameID game_id = kGame) {
  return DataFolder(game_id) / "dlc/InstallFile.conf";
}
std::string Content(OrvaDlcID dlc_id) { return place / std::to_string(dlc_id); }

// The platform's program

/// Installs content whose uninstall program waits as long as a test wants, and removes itself.
void Install(OrvaDlcID dlc_id, OrvaGameID game_id = kGame) {
  const std::string folder = Content(dlc_id);
  std::filesystem::create_directories(folder + "/maps");
  platform::ReplaceFile(folder + "/maps/level", "walls");
  platform::ReplaceFile(folder + "/install-config.ini",
                        "[UnInstallConfig]\nuninstall_post_event = remove.sh\n");
  platform::ReplaceFile(folder + "/remove.sh",
                        "#!/bin/sh\n"
                        "echo begun >> \"$0.notes\"\n"
                        "while [ -e \"${0%/*}/../hold\" ]; do sleep 0.02; done\n"
                        "rm -r \"${0%/*}/maps\" \"$0\"\n"
                        "mv \"$0.notes\" \"${0%/*}.removed\"\n");
  std::filesystem::permissions(folder + "/remove.sh", std::filesystem::perms::owner_all);

  Json::Value file, entry;
  const std::string notes = InstallFile(game_id).string();
  ParseJsonString(Common::ReadFileToString(notes), &file);
  ParseJsonString(fmt::format(R"({{"dlc_id": "{}", "install_path": "{}", "version": "1.0.0.1",
                                  "install_list": [{{"user_id": "{}", "is_installed": true}}]}})",
                              dlc_id, folder, player),
                  &entry);
  file["dlc_install_list"].append(entry);
  std::filesystem::create_directories(InstallFile(game_id).parent_path());
  platform::ReplaceFile(notes, JsonValueToString(file));
}

bool ReadInstalled(OrvaGameID game_id = kGame) {
  OrvaDlcInitInfo init{.reload = 1, .is_platform = 1, .game_id = game_id};
  platform::Utf8ToWide((DataFolder(game_id) / "").string()).copy(init.folder_path, 511);
  return OrvaDlcHelper::Instance().Initialize(&init);
}

class Shop final : public IOrvaPlatformSideListener {
 public:
  void OnGamePackage(OrvaGameID game_id, uint32_t, const OrvaBaseString& bytes) override {
    OrvaGameMessage package;
    package.ParseFromString(std::string(bytes));
    if (package.cmd() == ORVA_GT_GAME_INITIALIZE_RESULT) {
      if (package.game_initialize_result().result() == 0) return Open();
      OrvaPlatformSide::Instance().SetListener(nullptr);
    }
    if (package.cmd() == ORVA_GT_INSTALL_DLC) Sell(game_id, package.install_dlc().dlc_id());
  }

 private:
  static void Open() {
    ReadInstalled();
    std::string list = R"({"data": {"dlc_list": [
        {"id": "1001", "name": "Castle", "description": "Walls", "original_price": 9.99,
         "discount_price": 4.5, "branch_id": 7, "version": "2.0.0.0"},
        {"id": 1002, "name": "Forest", "description": "Trees", "original_price": 1,
         "discount_price": 1, "branch_id": 8, "version": "1.0.0.1"}]}})";
    list.replace(list.find("Trees"), 5, std::string(102'400, 't'));  // more than a package holds
    OrvaDlcHelper::Instance().SetDlcInfoJson(kGame, list.c_str());
  }

  static void Sell(OrvaGameID game_id, OrvaDlcID dlc_id) {
    OrvaGameMessage answer;
    answer.set_cmd(ORVA_TG_START_INSTALL_DLC_RESULT);
    answer.mutable_start_install_dlc_result()->set_game_id(game_id);
    answer.mutable_start_install_dlc_result()->set_dlc_id(dlc_id);
    answer.mutable_start_install_dlc_result()->set_result(dlc_id == kNotForSale ? 5 : 0);
    Send(game_id, answer);
    if (dlc_id == kNotForSale) return;

    answer.Clear();
    answer.set_cmd(ORVA_TG_INSTALL_DLC_PROGRESS);
    answer.mutable_install_dlc_progress()->set_game_id(game_id);
    answer.mutable_install_dlc_progress()->set_dlc_id(dlc_id);
    answer.mutable_install_dlc_progress()->set_finished_bytes(3);
    answer.mutable_install_dlc_progress()->set_total_bytes(5);
    Send(game_id, answer);

    Install(dlc_id, game_id);
    ReadInstalled(game_id);
    OrvaDlcHelper::Instance().SyncDlcInfoToGame(game_id);
    answer.Clear();
    answer.set_cmd(ORVA_TG_INSTALL_DLC_RESULT);
    answer.mutable_install_dlc_result()->set_game_id(game_id);
    answer.mutable_install_dlc_result()->set_dlc_id(dlc_id);
    answer.mutable_install_dlc_result()->set_version("1.0.0.1");
    answer.mutable_install_dlc_result()->set_version_num(1);
    Send(game_id, answer);
  }

  static void Send(OrvaGameID game_id, const OrvaGameMessage& package) {
    OrvaPlatformSide::Instance().SendToGame(game_id, package.SerializeAsString());
  }
};

/// Until its input ends. "die" kills this program, "player" and a number signs in that player, and
/// a process alone is added as that of the other game.
int RunPlatform(uint32_t game_process, bool knows_content) {
  OrvaPlatformSide& side = OrvaPlatformSide::Instance();
  if (!StartLibrary(0) || side.Begin() != kSuccess) return 1;
  Shop shop;
  side.SetListener(&shop);
  const auto add_game = [&](OrvaGameID game_id, uint32_t process) {
    OrvaGameInitializeInfo info;
    info.set_orva_ip("127.0.0.1");
    info.set_orva_port(80);
    info.set_game_id(game_id);
    info.set_orva_id(kPlayer);
    return side.AddGame(game_id, process, info.SerializeAsString()) == kSuccess;
  };
  if (knows_content) ReadInstalled();
  if (!add_game(kGame, game_process)) return 1;

  return RunUntilInputEnds([&](const std::string& line) {
    if (line == "die") raise(SIGKILL);
    if (line.starts_with("player ")) {
      player = std::stoull(line.substr(7));
      ReadInstalled();
      fmt::print("{}\n", line);
      return std::fflush(stdout) == 0;
    }
    ReadInstalled(kOtherGame);
    return add_game(kOtherGame, static_cast<uint32_t>(std::stoul(line)));
  });
}

/// The other game prints its process number, and installs its tower when it gets an order.
int RunOtherGame() {
  struct Installation final : IOrvaEvent {
    void OnOrvaEvent(uint32_t, EventBase* event) override {
      const auto& end = static_cast<const DlcInstallFinished&>(*event);
      fmt::print("installed {}: {}, of {}\n", end.dlc_id, ResultText(end.result).text(),
                 OrvaDlcHelper::Instance().GetDlcCount());
      std::fflush(stdout);
    }
  } installation;
  if (!StartLibrary(kOtherGame)) return 1;
  OrvaRegisterEvent(kDlcInstallFinished, &installation);
  OrvaDlcInitInfo init{.game_id = kOtherGame};
  OrvaDlcHelper::Instance().Initialize(&init);
  fmt::print("{}\n", platform::CurrentProcessId());
  std::fflush(stdout);
  return RunUntilInputEnds([](const std::string&) {
    return OrvaDlcHelper::Instance().AsyncInstallDlc(kOtherGamesTower, "");
  });
}

// The game

std::unique_ptr<Program> client, platform_program;
bool platform_first = false;  // whether the platform's program knows the content before a game asks

void StartPlatformProgram() {
  platform_program = std::make_unique<Program>(
      fmt::format("--platform {} {} {} {:d}", getenv("ORVA_SCOPE"), platform::CurrentProcessId(),
                  platform::Quoted(place), platform_first),
      program);
}

OrvaDlcHelper& Dlcs() { return OrvaDlcHelper::Instance(); }

class DlcTest : public testing::Test, public IOrvaEvent {
 protected:
  DlcTest() {
    for (const uint32_t event : kEvents) OrvaRegisterEvent(event, this);
  }
  ~DlcTest() override {
    for (const uint32_t event : kEvents) OrvaUnregisterEvent(event, this);
  }

  void OnOrvaEvent(uint32_t event_id, EventBase* event) override {
    std::string what = "ready";
    if (event_id == kDlcInstallFinished) {
      const auto& end = static_cast<const DlcInstallFinished&>(*event);
      what = fmt::format("installed {}: {}", end.dlc_id, ResultText(end.result).text());
    } else if (event_id == kDlcUninstallFinished) {
      const auto& end = static_cast<const DlcUninstallFinished&>(*event);
      what = fmt::format("removed {}: {}", end.dlc_id, ResultText(end.result).text());
    }
    events_.push_back(fmt::format("{}, {}", what, event->user_data.text()));
    last_player_ = event->player;
    EXPECT_EQ(event->game, kGame);
  }

  /// The events that have come since the last call, and at least one.
  std::vector<std::string> Events() {
    EXPECT_TRUE(PumpUntil([this] { return !events_.empty(); }, OrvaFireEvents));
    return std::exchange(events_, {});
  }

  /// Tells the platform that its shop may open, or closes. What was asked before it opened has come
  /// too early.
  static void OpenShop(bool open = true) {
    OrvaGameMessage package;
    package.set_cmd(ORVA_GT_GAME_INITIALIZE_RESULT);
    package.mutable_game_initialize_result()->set_game_id(kGame);
    package.mutable_game_initialize_result()->set_result(open ? 0 : 1);
    EXPECT_TRUE(PumpUntil([&] { return NamedPipeMgr::Instance().SendToGame(kGame, package); },
                          OrvaFireEvents));
  }

  static bool IsInstalled(OrvaDlcID dlc_id) { return Dlcs().IsDlcInstalled(dlc_id, nullptr); }
  static bool IsWhole(OrvaDlcID dlc_id) {
    return std::filesystem::exists(Content(dlc_id) + "/maps/level") &&
           std::filesystem::exists(Content(dlc_id) + "/remove.sh");
  }

  /// Signs a player in, at the platform and then in the game, and waits for the player's list. The
  /// platform answers in turn: when it refuses an installation, the list has come.
  void Play(OrvaID new_player) {
    player = new_player;
    const std::string order = fmt::format("player {}", player);
    platform_program->Say(order);
    ASSERT_TRUE(PumpUntil([&] { return platform_program->Output().ends_with(order + "\n"); },
                          OrvaFireEvents));
    SetPlayer({.id = player});
    ASSERT_TRUE(Dlcs().AsyncInstallDlc(kNotForSale, "after the list"));
    EXPECT_THAT(Events(), ElementsAre("installed 1003: kErrorDlcInstallFailed, after the list"));
  }

  OrvaID last_player_ = 0;  // whom the last event named

 private:
  static constexpr uint32_t kEvents[] = {kDlcInstallFinished, kDlcUninstallFinished,
                                         kCheckAllDlcsStateReadyResult};
  std::vector<std::string> events_;
};

TEST_F(DlcTest, TheListComesWhenThePlatformHasOne) {
  EXPECT_FALSE(Dlcs().AsyncRemoveDlc(kCastle, "")) << "nobody knows which game this is";
  OrvaDlcInitInfo init{.game_id = kGame};
  Dlcs().Initialize(&init);
  Dlcs().AsyncCheckAllDlcsStateReady("first");
  Dlcs().AsyncCheckAllDlcsStateReady("second");
  if (!platform_first) {
    StartPlatformProgram();
    OpenShop();
  }
  EXPECT_THAT(Events(), ElementsAre("ready, second"));
  if (platform_first) OpenShop();  // the game hears of what the store has told later
  ASSERT_TRUE(PumpUntil([] { return Dlcs().GetDlcCount() == 2; }, OrvaFireEvents));
  OrvaDlcInfo castle;
  ASSERT_TRUE(Dlcs().GetDlcInfo(0, &castle));
  EXPECT_EQ(castle.dlc_id, kCastle);
  EXPECT_STREQ(castle.name.text(), "Castle");
  EXPECT_STREQ(castle.version.text(), "1.0.0.1") << "is installed";
  EXPECT_EQ(castle.discount_price, 4.5);
  OrvaBaseString path;
  EXPECT_TRUE(Dlcs().IsDlcInstalled(kCastle, &path));
  EXPECT_EQ(path, Content(kCastle));
  EXPECT_FALSE(IsInstalled(kForest));
  Dlcs().AsyncCheckAllDlcsStateReady("third");
  EXPECT_THAT(Events(), ElementsAre("ready, third"));
}

TEST_F(DlcTest, ThePlatformInstalls) {
  ASSERT_TRUE(Dlcs().AsyncInstallDlc(kForest, "trees"));
  EXPECT_FALSE(Dlcs().AsyncInstallDlc(kNotForSale, "")) << "one at a time";
  EXPECT_FALSE(Dlcs().AsyncRemoveDlc(kCastle, ""));
  EXPECT_THAT(Events(), ElementsAre("installed 1002: kSuccess, trees"));
  EXPECT_TRUE(IsInstalled(kForest));
  OrvaHvbDlcInfo forest;
  ASSERT_TRUE(Dlcs().GetHvbDlcInfo(kPlayer, 1, &forest));
  EXPECT_EQ(forest.finished_bytes, 3u);
  EXPECT_EQ(forest.total_bytes, 5u);

  ASSERT_TRUE(Dlcs().AsyncInstallDlc(kForest, "again"));
  EXPECT_THAT(Events(), ElementsAre("installed 1002: kSuccess, "));
  ASSERT_TRUE(Dlcs().AsyncInstallDlc(kNotForSale, "rare"));
  EXPECT_THAT(Events(), ElementsAre("installed 1003: kErrorDlcInstallFailed, rare"));
}

TEST_F(DlcTest, ThePlatformRemovesWithTheContentsOwnProgram) {
  ASSERT_TRUE(Dlcs().AsyncRemoveDlc(kCastle, "walls"));
  EXPECT_FALSE(Dlcs().AsyncRemoveDlc(kForest, "")) << "one at a time";
  EXPECT_THAT(Events(), ElementsAre("removed 1001: kSuccess, walls"));
  EXPECT_FALSE(IsInstalled(kCastle));
  EXPECT_TRUE(IsInstalled(kForest));
  EXPECT_TRUE(std::filesystem::exists(Content(kCastle) + ".removed")) << "the program's note";
  EXPECT_TRUE(std::filesystem::exists(Content(kCastle)));
  EXPECT_EQ(std::filesystem::is_empty(Content(kCastle)),
            SettingInt(Setting::kRemoveContentFiles) != 0);

  ASSERT_TRUE(Dlcs().AsyncRemoveDlc(kCastle, "twice"));
  EXPECT_THAT(Events(), ElementsAre("removed 1001: kFailure, twice"));
}

TEST_F(DlcTest, NobodyAsksForAnotherGame) {
  OrvaGameMessage foreign;
  foreign.set_cmd(ORVA_GT_UNINSTALL_DLC);
  foreign.mutable_uninstall_dlc()->set_game_id(kOtherGame);
  foreign.mutable_uninstall_dlc()->set_dlc_id(kForest);
  ASSERT_TRUE(NamedPipeMgr::Instance().SendToGame(kGame, foreign));
  ASSERT_TRUE(Dlcs().AsyncInstallDlc(kNotForSale, "next"));
  EXPECT_THAT(Events(), ElementsAre("installed 1003: kErrorDlcInstallFailed, next"));
  EXPECT_TRUE(IsInstalled(kForest));
  EXPECT_FALSE(std::filesystem::exists(Content(kForest) + ".removed"));
}

TEST_F(DlcTest, ABrokenRemovalLeavesWhatCanBeInstalledAnew) {
  const std::string hold = place / "hold", notes = Content(kForest) + "/remove.sh.notes";
  // As from a game that was started anew: it doesn't know that a removal runs.
  OrvaGameMessage early;
  early.set_cmd(ORVA_GT_INSTALL_DLC);
  early.mutable_install_dlc()->set_game_id(kGame);
  early.mutable_install_dlc()->set_dlc_id(kForest);
  for (const bool is_killed : {true, false}) {
    platform::ReplaceFile(hold, "");
    ASSERT_TRUE(Dlcs().AsyncRemoveDlc(kForest, "trees"));
    ASSERT_TRUE(PumpUntil([&] { return std::filesystem::exists(notes); }, OrvaFireEvents));
    ASSERT_TRUE(NamedPipeMgr::Instance().SendToGame(kGame, early));
    EXPECT_THAT(Events(), ElementsAre("installed 1002: kErrorDlcInstallFailed, "));
    if (is_killed) platform_program->Say("die");
    platform_program->Stop();  // it does not wait for the content's program
    EXPECT_THAT(Events(), ElementsAre("removed 1002: kFailure, trees"));
    EXPECT_FALSE(IsInstalled(kForest)) << "some of its files have gone";
    EXPECT_FALSE(Dlcs().AsyncRemoveDlc(kForest, "")) << "there is nobody to ask";

    StartPlatformProgram();
    OpenShop();
    EXPECT_TRUE(PumpUntil([] { return !IsInstalled(kForest); }, OrvaFireEvents));
    ASSERT_TRUE(Dlcs().AsyncInstallDlc(kForest, "early"));
    EXPECT_THAT(Events(), ElementsAre("installed 1002: kErrorDlcInstallFailed, early"));
    std::filesystem::remove(hold);
    EXPECT_TRUE(PumpUntil([&] {
      return Dlcs().AsyncInstallDlc(kForest, "anew") &&
             Events().front() == "installed 1002: kSuccess, anew";
    })) << "as soon as the content's program has ended";
    EXPECT_TRUE(IsWhole(kForest));
  }
}

TEST_F(DlcTest, ContentWhoseFilesAreDeletedIsNotInstalled) {
  std::filesystem::remove_all(Content(kForest));
  ASSERT_TRUE(Dlcs().AsyncInstallDlc(kForest, "anew"));
  EXPECT_THAT(Events(), ElementsAre("installed 1002: kSuccess, anew"));
  EXPECT_TRUE(IsWhole(kForest));

  std::filesystem::remove_all(Content(kForest));
  ASSERT_TRUE(Dlcs().AsyncRemoveDlc(kForest, "trees"));
  EXPECT_THAT(Events(), ElementsAre("removed 1002: kSuccess, trees"));
  EXPECT_FALSE(IsInstalled(kForest));
}

TEST_F(DlcTest, AnotherPlayerHasAListOfHisOwn) {
  ASSERT_TRUE(Dlcs().AsyncInstallDlc(kForest, ""));
  EXPECT_THAT(Events(), ElementsAre("installed 1002: kSuccess, "));
  EXPECT_TRUE(IsInstalled(kForest));
  for (const auto& [next, installed] : {std::pair(kOtherPlayer, false), {kPlayer, true}}) {
    SetPlayer({.id = next});
    Dlcs().AsyncCheckAllDlcsStateReady("for him");
    EXPECT_THAT(Events(), ElementsAre("ready, for him"));
    EXPECT_EQ(IsInstalled(kForest), installed) << next;
  }
  ASSERT_TRUE(Dlcs().AsyncInstallDlc(kNotForSale, "his"));
  SetPlayer({.id = kOtherPlayer});
  EXPECT_THAT(Events(), ElementsAre("installed 1003: kErrorDlcInstallFailed, his"));
  EXPECT_EQ(last_player_, kPlayer) << "has asked for it";
  SetPlayer({.id = kPlayer});
}

TEST_F(DlcTest, WhatOnePlayerRemovesIsRemovedForAll) {
  Play(kOtherPlayer);
  ASSERT_TRUE(Dlcs().AsyncInstallDlc(kForest, "hers"));
  EXPECT_THAT(Events(), ElementsAre("installed 1002: kSuccess, hers"));
  ASSERT_TRUE(Dlcs().AsyncRemoveDlc(kForest, "hers"));
  EXPECT_THAT(Events(), ElementsAre("removed 1002: kSuccess, hers"));
  Play(kPlayer);
  EXPECT_FALSE(IsInstalled(kForest));
  ASSERT_TRUE(Dlcs().AsyncInstallDlc(kForest, "his"));
  EXPECT_THAT(Events(), ElementsAre("installed 1002: kSuccess, his"));
}

TEST_F(DlcTest, TwoGamesInstallAtOnce) {
  Program other(fmt::format("--other-game {}", getenv("ORVA_SCOPE")), program);
  ASSERT_TRUE(PumpUntil([&] { return other.Heard("\n"); }, OrvaFireEvents));
  platform_program->Say(std::to_string(std::stoul(other.Output())));
  ASSERT_TRUE(Dlcs().AsyncRemoveDlc(kForest, ""));
  EXPECT_THAT(Events(), ElementsAre("removed 1002: kSuccess, "));

  other.Say("install");
  ASSERT_TRUE(Dlcs().AsyncInstallDlc(kForest, "trees"));
  EXPECT_THAT(Events(), ElementsAre("installed 1002: kSuccess, trees"));
  EXPECT_TRUE(
      PumpUntil([&] { return other.Heard("installed 2001: kSuccess, of 1\n"); }, OrvaFireEvents));
  EXPECT_TRUE(IsInstalled(kForest));
  EXPECT_EQ(Dlcs().GetDlcCount(), 2u) << "the other game's is not among them";
}

TEST_F(DlcTest, NothingIsInstalledWhenNobodySells) {
  OpenShop(false);
  ASSERT_TRUE(Dlcs().AsyncInstallDlc(kCastle, "walls"));
  EXPECT_THAT(Events(), ElementsAre("installed 1001: kErrorDlcInstallFailed, walls"));
}

int RunGame() {
  std::string folder = testing::TempDir() + "orva_dlc_XXXXXX";
  place = mkdtemp(folder.data());
  Install(kCastle);
  client = std::make_unique<Program>(platform::Quoted(ORVA_SANDBOX "/client.py") +
                                     " --until-input-ends --no-game-pipe");
  if (platform_first) StartPlatformProgram();
  if (!StartLibrary(kGame)) return 1;
  const int result = RUN_ALL_TESTS();
  OrvaFinalize();
  platform_program.reset();
  client.reset();
  std::filesystem::remove_all(place);
  return result;
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  pelmo::program = argv[0];
  if (argc == 3) {  // --other-game SCOPE
    setenv("ORVA_SCOPE", argv[2], 1);
    return pelmo::RunOtherGame();
  }
  if (argc == 6) {  // --platform SCOPE GAME_PROCESS PLACE KNOWS_CONTENT
    setenv("ORVA_SCOPE", argv[2], 1);
    pelmo::place = argv[4];
    return pelmo::RunPlatform(static_cast<uint32_t>(std::atoi(argv[3])), *argv[5] == '1');
  }
  pelmo::platform_first = argc > 1;
  return pelmo::RunGame();
}
