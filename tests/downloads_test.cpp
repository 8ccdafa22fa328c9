// A game and its dedicated server have the platform's own process download files, each a process of
// its own. sandbox/local_platform.py runs this program as the game:
//
//   downloads_test ADDRESS_OF_THE_WEB_SERVER FOLDER
//
// It starts the others, itself once more as the platform.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <csignal>
#include <numeric>

#include "core/common_info.h"
#include "link/link_testing.h"
#include "link/named_pipe_mgr.h"
#include "orva/platform.h"
#include "orva/platform_side.h"
#include "orva/utils.h"
#include "platform_program.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"
#include "service/sandbox_testing.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

// Exercises downloads from end to end: the same binary runs as the game with the tests or, given
// other arguments, as a small platform that registers that game. Requests go out as GameMessage
// packages, or as JSON lines typed into a dedicated server, and Answers collects what comes back
// while the tests pump. The platform process and its client serve the whole suite, whereas each
// test has its own Answers. The tests therefore wait for the pipe first, and the one that kills
// the platform has to start a new one.
constexpr uint64_t kGame = 2000123, kPlayer = 700001;
// The sizes fall on both sides of the 1 << 20 limit in Request. 1001 is no multiple of 4, so a
// file that ends in the middle of a number is covered too.
constexpr uint32_t kLarge = 4 << 20, kSmall = 1001;

std::string program, folder;
SandboxSite servers;

/// Of its input, the line "forget" lets it forget the game and take it for a new one, all others
/// kill it.
int RunPlatform(uint32_t game_process) {
  // Runs in the child process. The game is added under the process number from the command line,
  // so the pipe belongs to the program that started this one.
  OrvaPlatformSide& side = OrvaPlatformSide::Instance();
  if (!StartLibrary(0) || side.Begin() != kSuccess) return 1;
  OrvaGameInitializeInfo info;
  info.set_orva_ip("127.0.0.1");
  info.set_orva_port(0);
  info.set_game_id(kGame);
  info.set_orva_id(kPlayer);
  // Kept as a lambda because "forget" has to register the game again with the same information.
  const auto add_game = [&] { return side.AddGame(kGame, game_process, info.SerializeAsString()); };
  if (add_game() != kSuccess) return 1;

  return RunUntilInputEnds([&](const std::string& line) {
    // SIGKILL cannot be caught, so the platform goes without any cleanup, as in a crash. The lines
    // below are therefore reached with "forget" alone.
    if (line != "forget") raise(SIGKILL);
    side.RemoveGame(kGame, game_process);
    return add_game() == kSuccess;
  });
}

/// What comes back over the game's own pipe.
struct Answers final : INamedPipeListener {
  // The parts are checked independently and appended in order of arrival, so tests can tell from
  // the index which one came first.
  void OnReceivePlatformPackage(uint32_t, const GameMessage& package) override {
    if (package.has_download_start_response()) starts.push_back(package.download_start_response());
    if (package.has_download_cancel_response()) {
      cancels.push_back(package.download_cancel_response());
    }
    if (package.has_download_progress()) progress.push_back(package.download_progress());
    if (package.has_download_result()) results.push_back(package.download_result());
  }
  // The |= keeps the flag once it is set: the end of another pipe does not take it back.
  void OnPipeEnded(uint32_t pipe_id) override { platform_is_gone |= IsOwnGamePipe(pipe_id); }

  std::vector<OrvaDownloadStartResponse> starts;
  std::vector<OrvaDownloadCancelResonse> cancels;
  std::vector<OrvaDownloadProgress> progress;
  std::vector<OrvaDownloadResult> results;
  bool platform_is_gone = false;
};

class Downloads : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // The client is started before the platform and ended after it.
    client_ = std::make_unique<Program>(platform::Quoted(ORVA_SANDBOX "/client.py") +
                                        " --until-input-ends --no-game-pipe");
    StartPlatform();
  }
  static void TearDownTestSuite() {
    platform_.reset();
    client_.reset();
  }
  static void StartPlatform() {
    // The child gets the scope as an argument and puts it into its own environment, so ORVA_SCOPE
    // must be set here. On a second call the new process is started before the old Program object
    // is destroyed.
    platform_ = std::make_unique<Program>(
        fmt::format("--platform {} {}", getenv("ORVA_SCOPE"), platform::CurrentProcessId()),
        program);
  }

  Downloads() { NamedPipeMgr::Instance().AddListener(answers_); }
  // The pipe may not be there yet: the platform has just been started, or an earlier test made it
  // forget the game and add it again.
  void SetUp() override { ASSERT_TRUE(WaitForPlatform()); }
  static bool WaitForPlatform() {
    return PumpUntil([] { return NamedPipeMgr::Instance().IsPipeAvailable(0); });
  }

  // The size is part of the path, as in /files/1001/small, and the name follows, so a fault rule
  // can pick out a download by a word in its name.
  static std::string Url(uint32_t size, const std::string& name) {
    return servers.Url(fmt::format("/files/{}/{}", size, name));
  }
  static void Send(const GameMessage& package) {
    EXPECT_TRUE(NamedPipeMgr::Instance().SendToGame(kGame, package));
  }
  // Sends without waiting for the response. A foreign game_id goes into the request alone; the
  // package still travels over the pipe of kGame.
  static void Request(uint32_t size, const std::string& name, OrvaGameID game_id = kGame) {
    GameMessage package;
    package.set_cmd(ORVA_GT_DOWNLOAD_START_REQUEST);
    OrvaDownloadStartRequest& request = *package.mutable_download_start_request();
    request.set_game_id(game_id);
    // The name doubles as the uuid, so that Start can match the response to its request.
    request.set_uuid(name);
    request.set_remote_url(Url(size, name));
    request.set_local_path(Place(name));
    // The shift binds tighter than the comparison: 1001 is below 1048576 and gives type 1, while
    // 4194304 gives type 0.
    request.set_download_type(size < 1 << 20 ? 1 : 0);
    Send(package);
  }
  /// The task's number.
  uint32_t Start(uint32_t size, const std::string& name) {
    // Clearing makes index 0 the response to this request. A test that needs earlier responses
    // must read them before it calls this.
    answers_->starts.clear();
    Request(size, name);
    EXPECT_TRUE(PumpUntil([&] { return !answers_->starts.empty(); }));
    // at() throws on an empty list, so a wait that timed out ends the test here instead of reading
    // past the end.
    EXPECT_EQ(answers_->starts.at(0).uuid(), name);
    EXPECT_EQ(answers_->starts[0].result(), 0u);
    return answers_->starts[0].task_id();
  }
  bool WaitForResults(size_t count) {
    // Compares for equality, and results add up over the test, including those of dedicated
    // servers. If more than count have arrived, the wait fails.
    return PumpUntil([&] { return answers_->results.size() == count; });
  }
  bool WaitForProgress() {
    return PumpUntil([&] {
      // Looks at the latest report, whichever task it belongs to. A report of zero bytes does not
      // count, so data is known to be flowing.
      return !answers_->progress.empty() && answers_->progress.back().downloaded_bytes() > 0;
    });
  }

  static std::string Place(const std::string& name) { return folder + "/downloads/" + name; }
  /// As the server makes it.
  static bool IsWhole(uint32_t size, const std::string& name) {
    // The content is the 32-bit numbers 1, 2, 3 and so on. One more than size / 4 covers a
    // remainder: 1001 bytes take 251 numbers, 1004 bytes in all, of which the view compares the
    // first 1001. A file of another length is unequal as well.
    std::vector<uint32_t> numbers(size / 4 + 1);
    std::iota(numbers.begin(), numbers.end(), 1);
    return Common::ReadFileToString(Place(name)) ==
           std::string_view(reinterpret_cast<const char*>(numbers.data()), size);
  }

  // Static, so that both processes outlive the single tests; the last test replaces platform_.
  static inline std::unique_ptr<Program> client_, platform_;
  const std::shared_ptr<Answers> answers_ = std::make_shared<Answers>();
};

TEST_F(Downloads, BringAGameItsFiles) {
  // The large file is broken off once and then slowed down, so it has to be resumed or repeated,
  // and the small one can overtake it.
  servers.SetFaults(R"([{"do": "cut", "path": "large", "times": 1},
                        {"do": "slow", "path": "large", "speed": 4000000}])");
  // The declarators are evaluated from left to right, so the large file is asked for first. That
  // is what makes the order of the results below telling.
  const uint32_t large = Start(kLarge, "large"), small = Start(kSmall, "small");
  ASSERT_TRUE(WaitForResults(2));
  for (const OrvaDownloadResult& result : answers_->results) {
    EXPECT_EQ(result.result(), 0u);
    EXPECT_EQ(result.game_id(), kGame);
    EXPECT_EQ(result.total_bytes(), result.task_id() == large ? kLarge : kSmall);
    EXPECT_EQ(result.downloaded_bytes(), result.total_bytes());
  }
  EXPECT_EQ(answers_->results[0].task_id(), small) << "it did not wait for the other one";
  EXPECT_EQ(answers_->results[1].task_id(), large);
  EXPECT_FALSE(answers_->progress.empty());
  EXPECT_TRUE(IsWhole(kLarge, "large"));
  EXPECT_TRUE(IsWhole(kSmall, "small"));
}

TEST_F(Downloads, EndWhenTheGameWantsThatAndServeNoOtherGame) {
  servers.SetFaults(R"([{"do": "slow", "path": "slow", "speed": 100000}])");
  Request(kSmall, "foreign", kGame + 1);
  ASSERT_TRUE(PumpUntil([&] { return !answers_->starts.empty(); }));
  // Must be read before Start, which clears the list.
  EXPECT_EQ(answers_->starts[0].result(), uint32_t{kFailure});
  const uint32_t task = Start(kLarge, "slow");
  // Makes sure that the cancel request meets a download that is under way.
  ASSERT_TRUE(WaitForProgress());

  GameMessage package;
  package.set_cmd(ORVA_GT_DOWNLOAD_CANCEL_REQUEST);
  OrvaDownloadCancelRequest& cancel = *package.mutable_download_cancel_request();
  cancel.set_game_id(kGame);
  cancel.set_uuid("cancel");
  cancel.set_task_id(task);
  Send(package);
  // The same package again: the first one ends the task, so the second finds no task with that
  // number.
  Send(package);
  ASSERT_TRUE(PumpUntil([&] { return answers_->cancels.size() == 2; }));
  EXPECT_EQ(answers_->cancels[0].result(), 0u);
  EXPECT_EQ(answers_->cancels[1].result(), uint32_t{kFailure}) << "there is no such task any more";

  // A further download serves as a marker: a result for the cancelled or the foreign one would
  // have come before it and taken index 0.
  Start(kSmall, "next");
  ASSERT_TRUE(WaitForResults(1));
  EXPECT_EQ(answers_->results[0].remote_url(), Url(kSmall, "next")) << "nothing else ended";
  EXPECT_FALSE(platform::PathExists(Place("slow")));
  EXPECT_FALSE(platform::PathExists(Place("foreign")));
}

TEST_F(Downloads, EndWithTheGame) {
  servers.SetFaults(R"([{"do": "slow", "path": "left", "speed": 100000}])");
  Start(kLarge, "left");
  // The part file must have been there, or the wait for its disappearance would succeed at once.
  ASSERT_TRUE(PumpUntil([] { return platform::PathExists(Place("left_orvapart")); }));
  platform_->Say("forget");
  EXPECT_TRUE(PumpUntil([] { return !platform::PathExists(Place("left_orvapart")); }));
  EXPECT_FALSE(platform::PathExists(Place("left"))) << "nobody has waited for it";
  // Forgetting the game ends its pipe although the platform's process lives on. It adds the game
  // again, which gives the next test its pipe.
  EXPECT_TRUE(PumpUntil([&] { return answers_->platform_is_gone; }));
}

TEST_F(Downloads, EndWithTheServerThatHasAskedForThem) {
  servers.SetFaults(R"([{"do": "slow", "path": "orphan", "speed": 100000}])");
  OrvaBaseString switches;
  ASSERT_EQ(OrvaUtils::Instance().GetLaunchAppParameters(2, &switches), kSuccess);
  Program server(platform::Quoted(ORVA_SANDBOX "/dedicated_server.py") + " " +
                 std::string(switches));
  ASSERT_TRUE(PumpUntil([&] { return server.Heard("info"); }));
  // The doubled braces are how fmt writes single ones, so the server reads one line of JSON:
  // {"cmd": ..., "download_start_request": {"game_id": 2000123, ...}}.
  server.Say(fmt::format(
      R"({{"cmd": "ORVA_GT_DOWNLOAD_START_REQUEST", "download_start_request": {{"game_id": {},)"
      R"( "uuid": "orphan", "remote_url": "{}", "local_path": "{}"}}}})",
      kGame, Url(kLarge, "orphan"), Place("orphan")));
  server.Stop();  // it has gone before the game's next frame
  const auto has_orphan = [&] {
    // The game's own listener also sees responses to what a server has asked for, so the list is
    // searched by uuid instead of by index.
    return std::ranges::any_of(answers_->starts, [](const OrvaDownloadStartResponse& start) {
      return start.uuid() == "orphan" && start.result() == 0;
    });
  };
  ASSERT_TRUE(PumpUntil(has_orphan));
  // A whole large download gives the orphan time to show itself: it is slowed, so if it still ran,
  // its part file would be there.
  Start(kLarge, "later");
  ASSERT_TRUE(PumpUntil([] { return platform::PathExists(Place("later")); }));
  EXPECT_FALSE(platform::PathExists(Place("orphan_orvapart"))) << "nobody waits for it";
}

TEST_F(Downloads, OfTwoServersAreNotMixedUp) {
  servers.SetFaults(R"([{"do": "slow", "path": "arena", "speed": 4000000}])");
  std::vector<std::unique_ptr<Program>> games;
  for (int i = 0; i < 2; ++i) {
    OrvaBaseString switches;
    ASSERT_EQ(OrvaUtils::Instance().GetLaunchAppParameters(2, &switches), kSuccess);
    games.push_back(std::make_unique<Program>(
        platform::Quoted(ORVA_SANDBOX "/dedicated_server.py") + " " + std::string(switches)));
    // Waits for the server's own first download before going on, which keeps the count of
    // responses below predictable.
    ASSERT_TRUE(PumpUntil([&] { return games[i]->Heard(R"("uuid": "map-1")"); }));
  }
  for (int i = 0; i < 2; ++i) {
    const std::string name = fmt::format("arena-{}", i);
    // Both servers use the uuid "same", and just the URL and the path differ. Answers that were
    // handed out by uuid alone would reach the wrong server.
    games[i]->Say(fmt::format(
        R"({{"cmd": "ORVA_GT_DOWNLOAD_START_REQUEST", "download_start_request": {{"game_id": {},)"
        R"( "uuid": "same", "remote_url": "{}", "local_path": "{}"}}}})",
        kGame, Url(kLarge, name), Place(name)));
  }
  // Both are there in the game's next frame, as a rule.
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  // Four responses: one "map-1" and one "same" for each of the two servers.
  ASSERT_TRUE(PumpUntil([&] { return answers_->starts.size() == 4; }));
  for (const auto& game : games) {
    EXPECT_TRUE(PumpUntil([&] { return game->Heard(R"("uuid": "same", "result": 0)"); }));
  }
  const auto first = std::ranges::find_if(answers_->starts, [](const auto& start) {
    return start.remote_url() == Url(kLarge, "arena-0");
  });
  // The second server tries to cancel the task of the first. It gets an answer, but the loop below
  // expects arena-0 to finish with result 0 all the same.
  games[1]->Say(fmt::format(
      R"({{"cmd": "ORVA_GT_DOWNLOAD_CANCEL_REQUEST", "download_cancel_request": {{"game_id": {},)"
      R"( "uuid": "end", "task_id": {}}}}})",
      kGame, first->task_id()));
  EXPECT_TRUE(PumpUntil([&] { return games[1]->Heard(R"("uuid": "end")"); }));
  for (int i = 0; i < 2; ++i) {
    const std::string end =
        fmt::format(R"("result": 0, "remote_url": "{}")", Url(kLarge, fmt::format("arena-{}", i)));
    EXPECT_TRUE(PumpUntil([&] { return games[i]->Heard(end); })) << i;
  }
}

/// The last test: the platform dies and comes back.
TEST_F(Downloads, OfAServerFindTheirWayBackAndEndWithThePlatform) {
  OrvaBaseString switches;
  ASSERT_EQ(OrvaUtils::Instance().GetLaunchAppParameters(2, &switches), kSuccess);
  Program server(platform::Quoted(ORVA_SANDBOX "/dedicated_server.py") + " " +
                 std::string(switches));
  const auto request = [&](uint32_t size, const std::string& name) {
    server.Say(fmt::format(
        R"({{"cmd": "ORVA_GT_DOWNLOAD_START_REQUEST", "download_start_request": {{"game_id": {},)"
        R"( "uuid": "{}", "remote_url": "{}", "local_path": "{}"}}}})",
        kGame, name, Url(size, name), Place(name)));
  };
  const auto hears = [&](const std::string& text) {
    return PumpUntil([&] { return server.Heard(text); });
  };
  // A download is heard of twice: first the response with its uuid, then the result with its URL.
  request(kSmall, "map");
  EXPECT_TRUE(hears(R"("uuid": "map", "result": 0)"));
  EXPECT_TRUE(hears(fmt::format(R"("result": 0, "remote_url": "{}")", Url(kSmall, "map"))));
  EXPECT_TRUE(IsWhole(kSmall, "map"));

  servers.SetFaults(R"([{"do": "slow", "path": "slow", "speed": 100000}])");
  request(kLarge, "slow-map");
  ASSERT_TRUE(hears(R"("uuid": "slow-map", "result": 0)"));
  // An older file lies at the target, to show that a broken download leaves it alone.
  ASSERT_TRUE(platform::ReplaceFile(Place("slow-file"), "old"));
  Start(kLarge, "slow-file");
  ASSERT_TRUE(WaitForProgress());
  // Any line but "forget" makes RunPlatform kill itself.
  platform_->Say("die");
  EXPECT_TRUE(PumpUntil([&] { return answers_->platform_is_gone; }));
  // The server must learn of the failure although the platform can no longer report it. The unary
  // plus turns kFailure into a plain number that fmt can print.
  EXPECT_TRUE(hears(
      fmt::format(R"("result": {}, "remote_url": "{}")", +kFailure, Url(kLarge, "slow-map"))));
  EXPECT_EQ(Common::ReadFileToString(Place("slow-file")), "old") << "what was whole stays whole";
  // With no platform running, a new request is refused in the response itself instead of being
  // left open.
  request(kSmall, "late");
  EXPECT_TRUE(hears(fmt::format(R"("uuid": "late", "result": {})", +kFailure)));

  // Takes back the slowing rule, so that the repeated slow-file can finish in time.
  servers.SetFaults("[]");
  StartPlatform();
  ASSERT_TRUE(WaitForPlatform());
  answers_->results.clear();  // those of the server
  Start(kLarge, "slow-file");
  ASSERT_TRUE(WaitForResults(1));
  EXPECT_TRUE(IsWhole(kLarge, "slow-file"));
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  pelmo::program = argv[0];
  // InitGoogleTest has removed its own flags by now, so the count is reliable: the platform has
  // three arguments, the game two.
  if (argc == 4) {  // --platform SCOPE GAME_PROCESS
    // Has to come before RunPlatform starts the library, so that parent and child use the same
    // scope.
    setenv("ORVA_SCOPE", argv[2], 1);
    return pelmo::RunPlatform(static_cast<uint32_t>(std::atoi(argv[3])));
  }
  pelmo::servers = pelmo::SandboxSite(argv[1]);
  pelmo::folder = argv[2];
  // The address and the folder are set before this, as the tests and the fixture's helpers read
  // them from the globals.
  if (!pelmo::StartLibrary(pelmo::kGame)) return 1;
  const int result = RUN_ALL_TESTS();
  OrvaFinalize();
  return result;
}
