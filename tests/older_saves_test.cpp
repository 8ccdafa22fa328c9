// The saves of the one game that keeps them with the storage service, on two machines. On each of
// them the platform's own program carries them, and a game reads and writes them: every program is
// a process. sandbox/local_platform.py runs this one:
//
//   older_saves_test ADDRESS_OF_THE_WEB_SERVER
//
// It starts itself again as the others.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <optional>
#include <sstream>

#include "account_ticket.h"
#include "link/link_testing.h"
#include "orva/platform.h"
#include "orva/remote_storage.h"
#include "orva/storage.h"
#include "platform_program.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

constexpr OrvaGameID kGame = 2000001;

std::string program;
SandboxSite servers;
/// The player, another one in each test, who begins with an empty cloud.
uint64_t player = 700001;
uint64_t Account() { return player + 200'000; }

// The flush of std::endl matters: Machine::Ask waits at the other end of a pipe for the newline,
// and an answer left in a buffer would never reach it.
void Say(const std::string& line) { std::cout << line << std::endl; }

OrvaResult Save(const std::string& name, const std::string& text) {
  OrvaResult result = kFailure;
  IOrvaFile* const file = StorageHvbHelper::Instance().CreateFile(name, &result);
  if (file == nullptr) return result;
  file->Write(text.data(), static_cast<uint32_t>(text.size()), &result);
  file->Release();
  return result;
}

// A missing file gives "none", so a test can tell it from an empty one. The text is first made as
// long as GetSize() says and then cut to what Read() has delivered.
std::string Load(const std::string& name) {
  IOrvaFile* const file = StorageHvbHelper::Instance().OpenFile(name, nullptr);
  if (file == nullptr) return "none";
  std::string text(file->GetSize(), '\0');
  text.resize(file->Read(text.data(), static_cast<uint32_t>(text.size()), nullptr));
  file->Release();
  return text;
}

/// The game. It waits for its player, and then obeys "save NAME TEXT" and "load NAME".
int RunGame() {
  if (!StartLibrary(kGame)) return 1;
  // This number has to be the first line of output: Machine::Play waits for it and passes it on to
  // the platform's program with "begin".
  Say(std::to_string(platform::CurrentProcessId()));
  return RunUntilInputEnds([](const std::string& line) {
    OrvaArray<OrvaBaseString> names;
    // The list itself isn't used. While it can't be had, the order is refused, stays at the front
    // of the queue in RunUntilInputEnds and is tried again in the next frame.
    if (!StorageHvbHelper::Instance().ListFiles(&names)) return false;
    std::istringstream order(line);
    std::string verb, name, text;
    // The name ends at the first space and the text is the rest of the line: "save slots/1.sav
    // level 1" gives "slots/1.sav" and "level 1". After "load NAME" nothing is left, and the text
    // stays empty.
    std::getline(order >> verb >> name >> std::ws, text);
    Say(verb == "save" ? std::to_string(Save(name, text)) : Load(name));
    return true;
  });
}

/// Prints the result of each synchronisation.
struct Codes final : IOrvaEvent {
  Codes() {
    for (uint32_t id : {kStorageBeginSyncResult, kStorageDownloadResult, kStorageUploadResult}) {
      OrvaRegisterEvent(id, this);
    }
  }
  // The id decides the cast, as each result is a type of its own. The last branch takes every
  // remaining id for an upload, so an id added to the constructor needs a branch here.
  void OnOrvaEvent(uint32_t id, EventBase* event) override {
    Say(std::to_string(
        id == kStorageBeginSyncResult  ? static_cast<StorageBeginSyncResult*>(event)->code
        : id == kStorageDownloadResult ? static_cast<StorageDownloadResult*>(event)->code
                                       : static_cast<StorageUploadResult*>(event)->code));
  }
};

/// The platform's program. Its orders are "check", "upload", "download", "begin PROCESS" and "end
/// PROCESS" for a game, and "die".
int RunPlatform(const std::string& folder) {
  OrvaPlatformSide& side = OrvaPlatformSide::Instance();
  if (!StartLibrary(0) || side.Begin() != kSuccess) return 1;
  if (side.SetTicket(AccountTicket(servers, Account())) != kSuccess) return 1;
  IOrvaStorage* const saves = StorageHvbHelper::Instance().CreateRemoteStorage();
  RemoteStorageGameInfo info;
  info.game_id = kGame;
  info.user_id = player;
  info.file_path = folder + "/cloud_storage";
  info.total_quota = 10'000'000;
  // RunUntilInputEnds fires the events that reach this object, so it has to live until that
  // returns.
  Codes codes;
  if (!saves->Initial(info)) return 1;

  ::orva::orva_game_protocol::OrvaGameInitializeInfo greeting;
  greeting.set_orva_ip("127.0.0.1");
  greeting.set_orva_port(0);
  greeting.set_game_id(kGame);
  greeting.set_orva_id(player);
  greeting.set_hvb_id(Account());
  greeting.set_user_data_path(folder);
  return RunUntilInputEnds([&](const std::string& line) {
    // "begin 4711" gives 4711. In an order without a space, find() returns npos, npos + 1 wraps to
    // 0 and the whole line is parsed, which gives 0; those orders don't use the number.
    const auto process = static_cast<uint32_t>(std::atoi(line.substr(line.find(' ') + 1).c_str()));
    if (line == "check") {
      // This order and the next two only start their work. Their line of answer comes later, from
      // Codes, while "begin" and "end" print theirs at once.
      saves->BeginSynchronize();
    } else if (line == "upload") {
      saves->SynSvrFromClient();
    } else if (line == "download") {
      saves->SynClientFromSvr();
    } else if (line.starts_with("begin")) {
      Say(std::to_string(side.AddGame(kGame, process, greeting.SerializeAsString())));
    } else if (line.starts_with("end")) {
      side.RemoveGame(kGame, process);
      Say("0");
    } else {
      // SIGKILL can't be handled, so no destructor runs and the files stay as they are at this
      // moment. Every order not known above ends here too.
      raise(SIGKILL);
    }
    return true;
  });
}

/// A machine: a folder with a client and a platform's program of its own.
class Machine {
 public:
  explicit Machine(const std::string& name)
      : scope_(fmt::format("{}-{}", getenv("ORVA_SCOPE"), name)),
        folder_(testing::TempDir() + scope_),
        client_("ORVA_SCOPE=" + scope_ + " " + platform::Quoted(ORVA_SANDBOX "/client.py") +
                    " --until-input-ends --no-game-pipe",
                "env") {
    StartPlatform();
  }
  ~Machine() {
    // The game goes first, because EndGame needs the platform's program to answer "end". The
    // folder is removed after both.
    EndGame();
    platform_.reset();
    std::filesystem::remove_all(folder_);
  }

  void StartPlatform() { platform_.emplace("platform " + Arguments(), program); }
  void KillPlatform() {
    platform_->Say("die");
    platform_.reset();
  }
  std::string Ask(const std::string& order) { return Ask(&*platform_, order); }
  // For an order whose answer won't be awaited, as when the program is killed in the middle of it.
  void Tell(const std::string& order) { platform_->Say(order); }

  std::string Play(const std::string& order) {
    // Only the first order starts a game. It then runs on through later orders, until EndGame.
    if (!game_) {
      game_.emplace("game " + Arguments(), program);
      EXPECT_TRUE(PumpUntil([this] { return game_->Heard("\n"); }));
      process_ = game_->Output();
      process_.pop_back();
      EXPECT_EQ(Ask("begin " + process_), "0");
    }
    return Ask(&*game_, order);
  }
  void EndGame() {
    if (!game_) return;
    game_.reset();
    Ask("end " + process_);
  }

 private:
  // With the role in front, these are the five arguments that main() expects, in its order.
  std::string Arguments() const {
    return fmt::format("{} {} {} {}", scope_, servers.Url(""), player, platform::Quoted(folder_));
  }

  /// Each order has an answer of one line.
  static std::string Ask(Program* asked, const std::string& order) {
    // The output only grows, so the answer is what follows its present length. A long one comes in
    // pieces, and only the newline shows that it is complete.
    const size_t heard = asked->Output().size();
    asked->Say(order);
    std::string answer;
    EXPECT_TRUE(PumpUntil([&] {
      answer = asked->Output().substr(heard);
      return answer.ends_with('\n');
    })) << order.substr(0, 100);
    if (!answer.empty()) answer.pop_back();
    return answer;
  }

  // The order of the members matters: folder_ and client_ are made from scope_, and the client
  // starts before the constructor's body starts the platform's program. Destroyed in reverse, it
  // also outlives that program.
  const std::string scope_, folder_;
  Program client_;
  std::optional<Program> platform_, game_;
  std::string process_;
};

const std::string kNothing = "0", kNeedsDownload = std::to_string(kSDKErrorSyncNeedDownload),
                  kNeedsUpload = std::to_string(kSDKErrorSyncNeedUpload),
                  kNotDownloaded = std::to_string(kSDKErrorDownloadFailed),
                  kNotUploaded = std::to_string(kSDKErrorUploadFailed);

class OlderSaves : public testing::Test {
 protected:
  ~OlderSaves() override {
    // The faults are the server's and would go on into the next test. The machines are destroyed
    // only after this body, but they start no process then, so none of theirs gets the new player.
    servers.SetFaults("[]");
    ++player;
  }
  Machine home_{"home"}, away_{"away"};
};

TEST_F(OlderSaves, FollowThePlayerToAnotherMachine) {
  EXPECT_EQ(home_.Ask("check"), kNothing);
  EXPECT_EQ(home_.Play("save slots/1.sav level 1"), "0");
  EXPECT_EQ(home_.Play("save large.sav " + std::string(1'100'000, 'x')), "0");
  home_.EndGame();
  EXPECT_EQ(home_.Ask("check"), kNeedsUpload);

  servers.SetFaults(R"([{"do": "answer", "path": "CreateFile", "answer": {"retcode": -1}}])");
  EXPECT_EQ(home_.Ask("upload"), kNotUploaded);
  servers.SetFaults("[]");
  // The failed upload must leave nothing that another machine would take for a new version.
  EXPECT_EQ(away_.Ask("check"), kNothing);
  EXPECT_EQ(home_.Ask("upload"), "0");
  EXPECT_EQ(home_.Ask("check"), kNothing);

  EXPECT_EQ(away_.Ask("check"), kNeedsDownload);
  EXPECT_EQ(away_.Ask("download"), "0");
  EXPECT_EQ(away_.Play("load slots/1.sav"), "level 1");
  EXPECT_EQ(away_.Play("load large.sav"), std::string(1'100'000, 'x'));
  EXPECT_EQ(away_.Play("save slots/1.sav level 2"), "0");
  EXPECT_EQ(away_.Ask("download"), kNotDownloaded) << "the game has its saves open";
  away_.EndGame();
  EXPECT_EQ(away_.Ask("check"), kNeedsUpload);
  EXPECT_EQ(away_.Ask("upload"), "0");

  EXPECT_EQ(home_.Ask("check"), kNeedsDownload);
  EXPECT_EQ(home_.Ask("download"), "0");
  EXPECT_EQ(home_.Play("load slots/1.sav"), "level 2");
}

/// How many calls the storage service has got.
size_t CountCalls(const std::string& method) {
  // The list also has the requests of earlier steps, so callers compare with a count they took
  // before.
  const Json::Value requests = servers.AskJson("/sandbox/requests");
  return static_cast<size_t>(std::ranges::count_if(requests, [&](const Json::Value& request) {
    return request["path"].asString().ends_with("StorageServer." + method);
  }));
}

TEST_F(OlderSaves, GoOnAfterTheirCarrierWasKilled) {
  std::string large;
  // Running numbers instead of one repeated letter make the blocks differ from each other.
  for (int i = 0; large.size() < 3'000'000; ++i) large += std::to_string(i);
  // The text is just over 3,000,000 bytes long: 5 full blocks of 512,000 and a rest, so 6.
  const size_t blocks = large.size() / 512'000 + 1;
  const auto kill_after_two = [](Machine* machine, const std::string& order,
                                 const std::string& method) {
    // Two calls pass and the third is held for 20 seconds. Once the server has counted three, the
    // transfer is surely unfinished, and the program is killed in the middle of it. The doubled
    // braces are those of fmt.
    servers.SetFaults(fmt::format(
        R"([{{"do": "delay", "seconds": 20, "path": "{}", "after": 2, "times": 1}}])", method));
    const size_t before = CountCalls(method);
    machine->Tell(order);
    EXPECT_TRUE(PumpUntil([&] { return CountCalls(method) == before + 3; }));
    machine->KillPlatform();
    machine->StartPlatform();
    servers.SetFaults("[]");
  };
  EXPECT_EQ(home_.Play("save large.sav " + large), "0");
  home_.EndGame();
  kill_after_two(&home_, "upload", "UploadFile");
  EXPECT_EQ(home_.Ask("check"), kNeedsUpload);
  const size_t before = CountCalls("UploadFile");
  EXPECT_EQ(home_.Ask("upload"), "0");
  // From the beginning it would take 7 calls, 6 blocks and the description. At most 6 are allowed,
  // so at least one block from before the kill has to be used again.
  EXPECT_LE(CountCalls("UploadFile"), before + blocks)
      << "with the description, so some of them were there";

  kill_after_two(&away_, "download", "DownLoadFile");
  // Parts of a download that was cut off must not appear to the game as a save.
  EXPECT_EQ(away_.Play("load large.sav"), "none");
  away_.EndGame();
  EXPECT_EQ(away_.Ask("check"), kNeedsDownload);
  EXPECT_EQ(away_.Ask("download"), "0");
  EXPECT_EQ(away_.Play("load large.sav"), large);
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  pelmo::program = argv[0];
  // InitGoogleTest has taken out its own flags, so five arguments mean a process that Machine has
  // started, and one means the test itself.
  if (argc == 6) {  // ROLE SCOPE WEB PLAYER FOLDER
    setenv("ORVA_SCOPE", argv[2], 1);
    pelmo::servers = pelmo::SandboxSite(argv[3]);
    pelmo::player = std::strtoull(argv[4], nullptr, 10);
    return argv[1] == std::string("game") ? pelmo::RunGame() : pelmo::RunPlatform(argv[5]);
  }
  pelmo::servers = pelmo::SandboxSite(argv[1]);
  return RUN_ALL_TESTS();
}
