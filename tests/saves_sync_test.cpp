// Players' saves between machines, as the platform's own program carries them. A machine is a
// folder and a client; its platform program, and each game, is a process that loads the library.
//
//   saves_sync_test LIBRARY WEB FOLDER
//   saves_sync_test LIBRARY --game ACTION...    a game: "NAME=TEXT" saves, "NAME" loads and
//                                              prints, "only here: NAME" keeps from the cloud;
//                                              "replay NAME=TEXT" writes a stream file, "replays"
//                                              prints the number of stream files
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "http/http_client.h"
#include "orva/load.h"
#include "orva/platform_side.h"
#include "orva/remote_storage.h"
#include "orva/storage.h"
#include "platform/process_testing.h"
#include "platform/shell_testing.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

namespace fs = std::filesystem;
using ::testing::AllOf;
using ::testing::ContainsRegex;

constexpr OrvaGameID kGame = 2000123;
constexpr uint64_t kAccounts = 200000;  // an account's number is so much above its player's

OrvaID ada_id, ben_id;  // others in each test: none finds saves of the one before

// The tests run with all three set. A game is started with the library's path alone, so `web` and
// `root` are empty there and Ask() is of no use to it.
std::string self, library, web;
fs::path root;

// The condition is tested before the clock, so one that already holds succeeds without firing
// events. Otherwise events are fired about every millisecond, and `done` sees what their handlers
// have changed. False means that the time is over.
bool PumpUntil(const OrvaLibrary& orva, const std::function<bool()>& done, int seconds = 60) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
  while (!done()) {
    if (std::chrono::steady_clock::now() > end) return false;
    orva.FireEvents();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

bool Start(const OrvaLibrary& orva, OrvaGameID game) {
  OrvaArray<OrvaBaseString> arguments;
  arguments.PushBack("--orva_dev_mode");
  return orva && orva.Initialize(game, arguments);
}

// A file that can't be opened reads as an empty text, so a comparison with the expected text fails
// instead of the program.
std::string ReadFile(const fs::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// The folder has to exist, as the stream doesn't create it. The temporary stream is closed at the
// end of the statement, so the next line already finds the whole text on the disk.
void WriteFile(const fs::path& path, const std::string& text) {
  std::ofstream(path, std::ios::binary) << text;
}

// ---- a game ------------------------------------------------------------------------------------

std::string Load(IOrvaStorageHelper& saves, const std::string& name) {
  IOrvaFile* const file = saves.OpenFile(name, nullptr);
  if (file == nullptr) return "missing";
  std::string text(file->GetSize(), '\0');
  text.resize(file->Read(text.data(), static_cast<uint32_t>(text.size()), nullptr));
  file->Release();
  return text;
}

// True only if the file was created and written: Write() replaces the result that CreateFile() has
// left.
bool Save(IOrvaStorageHelper& saves, const std::string& name, const std::string& text) {
  OrvaResult result = kFailure;
  IOrvaFile* const file = saves.CreateFile(name, &result);
  if (file == nullptr) return false;
  file->Write(text.data(), static_cast<uint32_t>(text.size()), &result);
  file->Release();
  return result == kSuccess;
}

constexpr std::string_view kOnlyHere = "only here: ";

/// Waits for the event that answers a request about stream files.
class StreamAnswer final : public IOrvaEvent {
 public:
  // Registers at once, so an object has to be made before its request is sent; otherwise the
  // answer could be missed. `has_come_` is never reset, so each request needs an object of its
  // own.
  StreamAnswer(const OrvaLibrary& orva, uint32_t event) : orva_(orva), event_(event) {
    orva_.RegisterEvent(event_, this);
  }
  // These objects live on the stack, and later events must not reach one that is gone.
  ~StreamAnswer() { orva_.UnregisterEvent(event_, this); }

  // False both when no answer comes in time and when the answer is a failure.
  bool Await() {
    return PumpUntil(orva_, [this] { return has_come_; }) && result_ == kSuccess;
  }
  uint32_t count() const { return count_; }

 private:
  void OnOrvaEvent(uint32_t event_id, EventBase* event) override {
    has_come_ = true;
    result_ = event->result;
    // Only the event of a list has a number of files, so the cast must not be made for the event
    // of a written file.
    if (event_id == kAsyncListFileResult) {
      count_ = static_cast<AsyncListFileResult*>(event)->all_file_num;
    }
  }

  const OrvaLibrary& orva_;
  const uint32_t event_;
  bool has_come_ = false;
  OrvaResult result_ = kFailure;
  uint32_t count_ = 0;
};

bool SaveReplay(const OrvaLibrary& orva, const std::string& name, const std::string& text) {
  auto& saves = *orva.Component<StorageHvbHelper>();
  IOrvaStreamFile* const file =
      saves.OpenStreamFile(name, {.use_temp_object = 1, .open_mode = 1}, nullptr);
  if (file == nullptr) return false;
  StreamAnswer answer(orva, kAsyncWriteStreamFileResult);
  file->AsyncWrite(text.data(), static_cast<uint32_t>(text.size()), "");
  // The file is closed only after the write has been answered with success, and the replay counts
  // as saved only if closing succeeds too. Release() follows in either case.
  const bool is_saved = answer.Await() && file->Close() == kSuccess;
  file->Release();
  return is_saved;
}

int RunGame(const std::vector<std::string>& actions) {
  const OrvaLibrary orva(library.c_str());
  OrvaID player = 0;
  // The library is started without a player. It learns of one when Platform::Play adds this
  // process with AddGame, so the actions wait for that, a minute at most.
  if (!Start(orva, kGame) || !PumpUntil(orva, [&] {
        return orva.PlatformFactory()->LoginHelper()->GetLoggedUserID(&player) == kSuccess;
      })) {
    return 1;
  }
  auto& saves = *orva.Component<StorageHvbHelper>();
  for (const std::string& action : actions) {
    const size_t equals = action.find('=');
    // abort() skips both the flush and Finalize() below and ends the process by a signal, from
    // which Platform::Play tells a crash.
    if (action == "crash") std::abort();
    if (action == "replays") {
      StreamAnswer answer(orva, kAsyncListFileResult);
      saves.AsyncListStreamFiles("*", {}, "");
      const bool ok = answer.Await();
      std::printf("%s %u\n", ok ? "replays" : "failed", answer.count());
      continue;
    }
    // The actions with a keyword are tried before the plain ones, since this one has a "=" too and
    // would otherwise be saved as an ordinary file. In "replay 1=of a match" the "=" is at 8, so
    // the name is the 1 letter from 7 and the text begins at 9.
    if (action.starts_with("replay ")) {
      if (!SaveReplay(orva, action.substr(7, equals - 7), action.substr(equals + 1))) {
        std::printf("%s is refused\n", action.c_str());
      }
      continue;
    }
    if (action.starts_with(kOnlyHere)) {
      saves.SetSyncFileOption(action.substr(kOnlyHere.size()), {.no_upload = true});
      continue;
    }
    if (equals == action.npos) {
      std::printf("%s\n", Load(saves, action).c_str());
    } else if (!Save(saves, action.substr(0, equals), action.substr(equals + 1))) {
      std::printf("%s is refused\n", action.c_str());
    }
  }
  // The output is a pipe and therefore buffered. Flushed here, it reaches the platform's program
  // whatever happens while the library is finalized.
  std::fflush(stdout);
  orva.Finalize();
  return 0;
}

// ---- the platform's program --------------------------------------------------------------------

std::string Ask(const std::string& path, const std::string& order = {}) {
  // An empty order makes this a GET, which reads something from the sandbox. Any other is sent as
  // the body of a POST, as the faults are.
  HttpClientResponse response;
  OrvaHttpClient::Instance().PerformHttpRequest(
      {.type = order.empty() ? HttpClientRequest::kGet : HttpClientRequest::kPost,
       .url = web + path,
       .body = order},
      &response);
  return response.body;
}

OrvaTicketInfo TicketOf(uint64_t account) {
  const std::string record = Ask("/sandbox/ticket?account=" + std::to_string(account));
  OrvaTicketInfo ticket;
  // The record has fixed places: the session key begins at byte 12, the length of the ticket is
  // byte 29 and the ticket itself begins at byte 31. Another size would mean another layout.
  EXPECT_EQ(record.size(), 331u);
  ticket.user_id = account;
  record.copy(reinterpret_cast<char*>(ticket.session_key.data()), ticket.session_key.size(), 12);
  ticket.ticket_length = static_cast<uint8_t>(record[29]);
  record.copy(ticket.ticket.data(), ticket.ticket_length, 31);
  return ticket;
}

class Platform final : public IOrvaEvent {
 public:
  /// With `own_folder` the game keeps its saves there itself.
  Platform(fs::path machine, std::string own_folder)
      : orva_(library.c_str()), machine_(std::move(machine)), own_folder_(std::move(own_folder)) {
    // The platform's program starts the library with 0 instead of the number of a game. The events
    // are registered before SignIn(), so that none of the answers to later requests is missed.
    EXPECT_TRUE(Start(orva_, 0));
    saves_ = orva_.Component<StorageHvbHelper>()->CreateRemoteStorage();
    EXPECT_EQ(side().Begin(), kSuccess);
    for (uint32_t event : {kStorageBeginSyncResult, kStorageDownloadResult, kStorageUploadResult,
                           kStorageListRecentVersionResult, kStorageSyncSpecifiedVersionResult}) {
      orva_.RegisterEvent(event, this);
    }
    SignIn(ada_id);
  }
  ~Platform() {
    // The storage comes from the library and has to be given back before that is finalized.
    saves_->Release();
    orva_.Finalize();
  }

  OrvaPlatformSide& side() const { return *orva_.Component<OrvaPlatformSide>(); }
  IOrvaStorage& saves() const { return *saves_; }

  void SignIn(OrvaID player) {
    // Begin() takes the player from this field, so it is set first. The storage object stays the
    // same and is only initialised again, with the folder of the new player.
    player_ = player;
    EXPECT_EQ(side().SetTicket(TicketOf(player + kAccounts)), kSuccess);
    Begin();
  }

  /// As a launcher does before each session. `end` is added to the path of the saves.
  void Begin(const std::string& end = "") { Begin(saves_, player_, end); }

  // Each of these four starts a request and then waits for its code. They rely on an empty queue:
  // a code that nobody has fetched would be taken for the answer to the next request.
  uint32_t BeforeGame() { return saves_->BeginSynchronize(true, false), Next(); }
  uint32_t AfterGame() { return saves_->BeginSynchronize(false, false), Next(); }
  uint32_t Upload() { return saves_->SynSvrFromClient(), Next(); }
  uint32_t Download() { return saves_->SynClientFromSvr(), Next(); }

  /// As `BeforeGame`, for a player who isn't signed in any more.
  uint32_t AskForSavesOf(OrvaID player) {
    // A second storage object is used, so that the one of the signed-in player keeps its settings.
    // It is released only after its answer has come.
    IOrvaStorage* const saves = orva_.Component<StorageHvbHelper>()->CreateRemoteStorage();
    Begin(saves, player);
    saves->BeginSynchronize(true, false);
    const uint32_t code = Next();
    saves->Release();
    return code;
  }

  /// Brings what is new, before a game.
  void Refresh() {
    const uint32_t status = BeforeGame();
    // Either there is nothing to do, or a download has to succeed. Any other status is compared
    // with 0 itself and so fails the test.
    EXPECT_EQ(status == kSDKErrorSyncNeedDownload ? Download() : status, 0u);
  }

  // The member hides the function of the same name, so the call needs the namespace.
  bool PumpUntil(const std::function<bool()>& done) const { return pelmo::PumpUntil(orva_, done); }

  /// The code of the next event.
  uint32_t Next() {
    // Codes are queued in the order of their events, so one that came while a game was running is
    // still there afterwards. UINT32_MAX stands for an answer that never came.
    if (!PumpUntil([this] { return !codes_.empty(); })) return UINT32_MAX;
    const uint32_t code = codes_.front();
    codes_.pop_front();
    return code;
  }

  /// From the start of a game to its end: what it printed. `before_link` is called while the game
  /// waits for the platform.
  std::string Play(
      std::vector<std::string> actions, const std::function<void()>& before_link = [] {}) {
    // The game is this same program, started as in the second form of the usage above. The
    // pointers for execv() lead into these strings, so `actions` must not change after they are
    // collected.
    actions.insert(actions.begin(), {self, library, "--game"});
    std::vector<char*> arguments;
    for (std::string& action : actions) arguments.push_back(action.data());
    arguments.push_back(nullptr);
    int ends[2];
    if (pipe(ends) != 0) std::abort();
    const pid_t game = fork();
    if (game == 0) {
      // Between fork() and execv() the child makes only plain system calls, as the library's
      // threads and locks are not in a usable state there. _exit() leaves the buffers and exit
      // handlers it has copied from its parent alone.
      dup2(ends[1], STDOUT_FILENO);
      execv(self.c_str(), arguments.data());
      _exit(127);
    }
    // With this copy open, the pipe would never report its end, and the end of the output is how
    // the loop below knows that the game is over.
    close(ends[1]);
    before_link();
    const auto process = static_cast<uint32_t>(game);
    // First comes a greeting without the player. Once a message can be sent to the game, it has
    // been linked, and the second greeting adds what was left out.
    if (learns_player_late) {
      EXPECT_EQ(side().AddGame(kGame, process, Greeting(false)), kSuccess);
      EXPECT_TRUE(PumpUntil([this] { return IsGameGreeted(); }));
    }
    EXPECT_EQ(side().AddGame(kGame, process, Greeting()), kSuccess);
    std::string said;
    // The poll doesn't wait, so events go on being fired while the game runs and the platform can
    // serve it. A closed pipe is reported as readable too; read() then gives 0, or a negative
    // number on an error, and both end the loop without adding text.
    EXPECT_TRUE(PumpUntil([&] {
      pollfd output{.fd = ends[0], .events = POLLIN, .revents = 0};
      if (poll(&output, 1, 0) == 0) return false;
      char part[4096];
      const ssize_t size = read(ends[0], part, sizeof part);
      said.append(part, static_cast<size_t>(std::max<ssize_t>(size, 0)));
      return size <= 0;
    }));
    close(ends[0]);
    int status = 0;
    waitpid(game, &status, 0);
    // Only an end by a signal is reported as a crash. A game that returns an error code has still
    // ended by itself.
    side().RemoveGame(kGame, process, !WIFEXITED(status));
    return said;
  }

  /// Another process of the game, which ends after it.
  void PlayBesideLauncher(std::vector<std::string> actions) {
    // The launcher is added before the game and removed after it, without the mark of a crash. So
    // the last process of the game to go is one that has ended well.
    OpenLauncher();
    Play(std::move(actions));
    CloseLauncher();
  }
  void OpenLauncher() { EXPECT_EQ(side().AddGame(kGame, launcher_, Greeting()), kSuccess); }
  void CloseLauncher() { side().RemoveGame(kGame, launcher_); }

  fs::path SavesOf(OrvaID player) const {
    // For player 700001 this is "700001/2000123/cloud_storage" below the folder of the machine.
    return machine_ / std::to_string(player) / std::to_string(kGame) / "cloud_storage";
  }

  std::vector<SpaceWorkVersionInfo> versions;  // after `AsyncListRecentStorages`
  bool learns_player_late = false;             // games are told the account alone at first

 private:
  void Begin(IOrvaStorage* saves, OrvaID player, const std::string& end = "") const {
    RemoteStorageGameInfo info;
    info.game_id = kGame;
    info.user_id = player;
    info.file_path = SavesOf(player).string() + end;
    info.total_quota = 100 << 20;
    // The game's own folder is used only if the machine has one; the path above is given in both
    // cases.
    info.fixed_file_path = own_folder_;
    info.use_fixed_path = !own_folder_.empty();
    EXPECT_TRUE(saves->Initial(info));
  }

  bool IsGameGreeted() const {
    ::orva::orva_game_protocol::OrvaGameMessage message;
    // The message has nothing but its command. Only the result counts: sending succeeds once the
    // game is linked, so Play() calls this until it does.
    message.set_cmd(::orva::orva_game_protocol::ORVA_TG_PUSH_MSG);
    return side().SendToGame(kGame, message.SerializeAsString()) == kSuccess;
  }

  std::string Greeting(bool knows_player = true) const {
    ::orva::orva_game_protocol::OrvaGameInitializeInfo info;
    info.set_orva_ip("127.0.0.1");
    info.set_orva_port(static_cast<uint32_t>(std::stoul(web.substr(web.rfind(':') + 1))));
    EXPECT_TRUE(info.mutable_game_authority_info()->ParseFromString(
        Ask("/sandbox/ticket?player=" + std::to_string(player_) + "&game=" + std::to_string(kGame) +
            "&for=platform")));
    info.set_game_id(kGame);
    // The account is sent in any case. Without the player, the game gets 0 here and has to wait
    // for the next greeting.
    info.set_orva_id(knows_player ? player_ : 0);
    info.set_hvb_id(player_ + kAccounts);
    info.set_quota(100 << 10);
    info.set_user_data_path(SavesOf(player_).parent_path());
    return info.SerializeAsString();
  }

  void OnOrvaEvent(uint32_t event_id, EventBase* event) override {
    // The three synchronisations carry a code of their own and return with it. The other two
    // events leave the switch and queue their general result instead, so one queue serves all
    // requests. The versions are copied, as the test reads them after this call.
    switch (event_id) {
      case kStorageBeginSyncResult:
        return codes_.push_back(static_cast<StorageBeginSyncResult*>(event)->code);
      case kStorageDownloadResult:
        return codes_.push_back(static_cast<StorageDownloadResult*>(event)->code);
      case kStorageUploadResult:
        return codes_.push_back(static_cast<StorageUploadResult*>(event)->code);
      case kStorageListRecentVersionResult: {
        const auto& list = static_cast<StorageListRecentVersionResult*>(event)->versions;
        versions.assign(list.begin(), list.end());
      }
    }
    codes_.push_back(static_cast<uint32_t>(event->result));
  }

  const OrvaLibrary orva_;
  const fs::path machine_;
  const std::string own_folder_;
  const uint32_t launcher_ = static_cast<uint32_t>(getpid());  // any process
  OrvaID player_ = 0;
  IOrvaStorage* saves_ = nullptr;
  std::deque<uint32_t> codes_;
};

// ---- machines ----------------------------------------------------------------------------------

class Machine {
 public:
  /// `folder` is below the test's own.
  explicit Machine(const fs::path& folder)
      : scope_(getenv("ORVA_SCOPE") + ("-" + folder.filename().string())), folder_(root / folder) {
    // The client runs until its input ends, and that is the pipe held in `client_`. With "e" the
    // pipe is closed in programs started later, so no game can keep the client alive. Through
    // `exec` the client takes the place of the shell.
    const std::string client = "ORVA_SCOPE=" + scope_ + " exec /usr/bin/python3 " +
                               platform::Quoted(ORVA_SANDBOX "/client.py") +
                               " --until-input-ends --no-game-pipe > /dev/null";
    client_ = popen(client.c_str(), "we");
  }
  // Closes the client's input, which ends it, and waits until it is gone.
  ~Machine() { pclose(client_); }
  Machine(const Machine&) = delete;
  Machine& operator=(const Machine&) = delete;

  using Work = std::function<void(Platform&)>;

  /// One life of the platform's program here.
  void Run(const Work& work) const { EXPECT_EQ(Begin(work)->Wait(), 0) << "on " << folder_; }

  /// The same, beside others.
  std::unique_ptr<platform::ChildProcess> Begin(const Work& work) const {
    return std::make_unique<platform::ChildProcess>([&](const auto&) {
      // The scope is set in the new process alone, before the library is loaded there, so the
      // machines don't get in each other's way and the test's own environment stays as it was.
      setenv("ORVA_SCOPE", scope_.c_str(), 1);
      try {
        Platform platform(folder_, own_folder);
        work(platform);
      } catch (const std::exception& error) {
        ADD_FAILURE() << error.what();
      }
      std::fflush(stdout);
      // The test can't see expectations that fail in another process, so the exit code carries
      // them over: Run() and the callers of Begin() expect 0.
      return testing::Test::HasFailure() ? 1 : 0;
    });
  }

  const fs::path& folder() const { return folder_; }

  // Read when a process begins, so a test sets it before its first Run(). Empty means that the
  // library keeps the saves.
  std::string own_folder;

 private:
  const std::string scope_;
  const fs::path folder_;
  FILE* client_;
};

/// One process waits for another one.
class Turn {
 public:
  // The pipe has to be made before the processes that share it. Games don't inherit it, because it
  // is closed when they are executed.
  Turn() { EXPECT_EQ(pipe2(ends_, O_CLOEXEC), 0); }
  ~Turn() {
    for (const int end : ends_) close(end);
  }
  // Writes the zero byte that ends the empty string. It stays in the pipe, so a turn may be given
  // before the other process asks for it.
  void Give() const { EXPECT_EQ(write(ends_[1], "", 1), 1); }
  void Take() const {
    char byte;
    EXPECT_EQ(read(ends_[0], &byte, 1), 1);
  }

 private:
  int ends_[2];
};

class Saves : public testing::Test {
 protected:
  Saves() {
    // It goes on counting through all tests of the run: the first gets 700001 and 700002, the
    // second 700003 and 700004.
    static OrvaID last = 700000;
    ada_id = ++last;
    ben_id = ++last;
  }

  /// Whether the first download on this machine has begun to move its files to their places.
  static bool HasBegunReplacing(const fs::path& machine) {
    // Errors end the search instead of throwing, because the download changes the folders
    // meanwhile. The answer is then false, and the caller asks again.
    std::error_code error;  // files come and go
    for (fs::recursive_directory_iterator file(machine, error), end; file != end && !error;
         file.increment(error)) {
      const std::string name = file->path().filename();
      // A prefix, so that the file also counts while it has something added to its name.
      if (name.starts_with("description.json") && file->path().parent_path().filename() == "formal")
        return true;
    }
    return false;
  }

  // Declared before the machines, whose folders are made from it. With the name of the test in
  // them, no test finds the files of another.
  const fs::path folder_ = testing::UnitTest::GetInstance()->current_test_info()->name();
  Machine home_{folder_ / "home"}, away_{folder_ / "away"};
};

TEST_F(Saves, FollowTheirPlayer) {
  home_.Run([](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), 0u);
    EXPECT_EQ(ada.Play({"slot1=level 1", "slot1"}), "level 1\n");
    EXPECT_EQ(ada.AfterGame(), kSDKErrorSyncNeedUpload);
    EXPECT_EQ(ada.Upload(), 0u);
    EXPECT_EQ(ada.AfterGame(), 0u);
  });
  home_.Run([](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), 0u);
    EXPECT_EQ(ada.Play({"slot1", "slot1=level 2"}), "level 1\n") << "after a restart";
    EXPECT_EQ(ada.AfterGame(), kSDKErrorSyncNeedUpload);
    EXPECT_EQ(ada.Upload(), 0u);
  });
  away_.Run([](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncNeedDownload);
    EXPECT_EQ(ada.Download(), 0u);
    EXPECT_EQ(ada.Play({"slot1", "folder/slot2=level 9"}), "level 2\n");
    EXPECT_EQ(ada.AfterGame(), kSDKErrorSyncNeedUpload);
    EXPECT_EQ(ada.Upload(), 0u);
  });
  home_.Run([](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncNeedDownload);
    EXPECT_EQ(ada.Download(), 0u);
    EXPECT_EQ(ada.Play({"slot1", "folder/slot2"}), "level 2\nlevel 9\n");
    EXPECT_EQ(ada.AfterGame(), 0u);
  });

  // of a check, an upload and a download
  EXPECT_THAT(Ask("/sandbox/reports"),
              AllOf(ContainsRegex(R"(7354, 0, 6, 1062012, [0-9]+, 0, 1, 0, 0\])"),
                    ContainsRegex(R"(7354, 0, 9, 0, [0-9]+\])"),
                    ContainsRegex(R"(7354, 0, 10, 0, [0-9]+, 0\])")));
}

TEST_F(Saves, AreUploadedAfterEachSessionOfALauncher) {
  home_.Run([](Platform& platform) {
    // The second text of each pair is what the game finds before it saves. Ada finds her save
    // again after Ben's session, and Ben, in his first one, must not find hers.
    const std::pair<OrvaID, std::string> sessions[] = {
        {ada_id, "missing\n"}, {ada_id, "level 1\n"}, {ben_id, "missing\n"}, {ada_id, "level 1\n"}};
    for (const auto& [player, known] : sessions) {
      platform.SignIn(player);
      EXPECT_EQ(platform.BeforeGame(), 0u);
      EXPECT_EQ(platform.Play({"slot1", "slot1=level 1"}), known);
      // The storage is initialised anew between the game and the check, and once more before the
      // upload. What the session has changed must not be forgotten by that.
      platform.Begin();
      EXPECT_EQ(platform.AfterGame(), kSDKErrorSyncNeedUpload);
      platform.Begin("/");  // the same folder
      EXPECT_EQ(platform.Upload(), 0u);
    }
  });
}

TEST_F(Saves, AreFoundByGamesThatLearnTheirPlayerLate) {
  home_.Run([](Platform& platform) {
    platform.learns_player_late = true;
    for (const bool is_first : {true, false}) {
      for (const OrvaID player : {ada_id, ben_id}) {
        // Each player saves the own number, so a save that lands with the wrong player shows in
        // the next round.
        const std::string own = std::to_string(player);
        platform.SignIn(player);
        EXPECT_EQ(platform.BeforeGame(), 0u);
        EXPECT_EQ(platform.Play({"slot1", "slot1=" + own, "replay 1=of a match"}),
                  is_first ? "missing\n" : own + "\n");
        EXPECT_EQ(platform.AfterGame(), kSDKErrorSyncNeedUpload);
        EXPECT_EQ(platform.Upload(), 0u);
      }
    }
  });
}

TEST_F(Saves, AreFoundWhenPlayersChangeWhileAGameRuns) {
  home_.Run([](Platform& platform) {
    EXPECT_EQ(platform.BeforeGame(), 0u);
    platform.Play({"slot1=Ada's"});
    EXPECT_EQ(platform.Upload(), 0u);
    // The launcher is added for Ada and stays through both changes of player, so the game never
    // counts as ended in between.
    platform.OpenLauncher();

    platform.SignIn(ben_id);
    EXPECT_EQ(platform.AskForSavesOf(ada_id), kSDKErrorSyncError);
    // Nobody has asked for Ben's saves yet, and a process of the game added for Ada is still
    // there. This game must not make a folder for him from what was hers.
    platform.Play({"slot1"});
    EXPECT_FALSE(fs::exists(platform.SavesOf(ben_id) / "user_space")) << "this would be Ada's work";
    EXPECT_EQ(platform.BeforeGame(), 0u);
    platform.Play({"slot1=Ben's", "replay 1=of a match"});
    EXPECT_EQ(platform.AfterGame(), kSDKErrorSyncNeedUpload);
    EXPECT_EQ(platform.Upload(), 0u);
    EXPECT_EQ(platform.AskForSavesOf(ada_id), kSDKErrorSyncError);
    EXPECT_EQ(platform.Play({"slot1"}), "Ben's\n");

    platform.SignIn(ada_id);
    EXPECT_EQ(platform.BeforeGame(), 0u);
    EXPECT_EQ(platform.Play({"slot1"}), "Ada's\n");
    platform.CloseLauncher();
    EXPECT_EQ(platform.AfterGame(), 0u);
  });
  away_.Run([](Platform& platform) {
    platform.SignIn(ben_id);
    EXPECT_EQ(platform.BeforeGame(), kSDKErrorSyncNeedDownload);
    EXPECT_EQ(platform.AskForSavesOf(ada_id), kSDKErrorSyncError);
    EXPECT_EQ(platform.Play({"replays"}), "replays 1\n") << "though his saves aren't here";
  });
}

TEST_F(Saves, AskTheirPlayerWhenBothSidesHaveChanged) {
  const auto play = [](const std::string& action) {
    // Captured by value, since the returned work runs after this call has ended and its parameter
    // is gone.
    return [=](Platform& ada) {
      ada.Refresh();
      EXPECT_EQ(ada.Play({action}), "");
      EXPECT_EQ(ada.AfterGame(), kSDKErrorSyncNeedUpload);
      EXPECT_EQ(ada.Upload(), 0u);
    };
  };
  home_.Run(play("slot1=old"));
  for (const bool keeps_own : {true, false}) {
    // He leaves the game open at home, plays twice elsewhere, and comes back.
    const Turn away, home;
    const auto at_home = home_.Begin([&](Platform& ada) {
      ada.Refresh();
      EXPECT_EQ(ada.Play({"slot1=home"}), "");
      away.Give();
      home.Take();
      // The check after a game reports only that something has changed here, though the cloud has
      // moved on by two versions. The conflict shows in the upload, which is refused, and in the
      // check before a game.
      EXPECT_EQ(ada.AfterGame(), kSDKErrorSyncNeedUpload);
      EXPECT_EQ(ada.Upload(), kSDKErrorUploadFailed) << "nobody has seen what it would replace";
      EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncConflict);
      EXPECT_EQ(keeps_own ? ada.Upload() : ada.Download(), 0u);
      EXPECT_EQ(ada.Play({"slot1"}), keeps_own ? "home\n" : "away again\n");
      EXPECT_EQ(ada.AfterGame(), 0u);
    });
    // The session at home has to be over before the other machine plays, or its uploads would not
    // fall between that session and its check.
    away.Take();
    away_.Run(play("slot1=away"));
    away_.Run(play("slot1=away again"));
    // This has to come before the wait below: the process at home would never end without its
    // turn.
    home.Give();
    EXPECT_EQ(at_home->Wait(), 0);
  }
}

TEST_F(Saves, GoBackToAnOlderVersion) {
  home_.Run([](Platform& ada) {
    ada.BeforeGame();
    for (const char* level : {"slot1=level 1", "slot1=level 2"}) {
      // Saved anew in each round and then marked again, because saving a file shares it once more,
      // as the next test shows.
      ada.Play({level, "settings=of this machine", "only here: settings"});
      EXPECT_EQ(ada.Upload(), 0u);
    }
    ASSERT_TRUE(ada.saves().AsyncListRecentStorages());
    ASSERT_EQ(ada.Next(), 0u);
    ASSERT_EQ(ada.versions.size(), 2u);
    // The first version in the list is the older one, so the game must find "level 1" again. The
    // settings aren't part of any version and have to survive the change.
    ASSERT_TRUE(ada.saves().AsyncRevertStorageToVersion(ada.versions[0]));
    EXPECT_EQ(ada.Next(), 0u);
    EXPECT_EQ(ada.Play({"slot1", "settings"}), "level 1\nof this machine\n");
  });
  home_.Run([](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncConflict) << "it must not be undone unasked";
    EXPECT_EQ(ada.Upload(), 0u);
  });
  away_.Run([](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncNeedDownload);
    EXPECT_EQ(ada.Download(), 0u);
    EXPECT_EQ(ada.Play({"slot1", "settings"}), "level 1\nmissing\n");
  });
}

TEST_F(Saves, KeptOnOneMachineStayThereUntilTheyAreSharedAgain) {
  const auto play = [](const std::vector<std::string>& actions, const std::string& said = "") {
    return [=](Platform& ada) {
      ada.Refresh();
      EXPECT_EQ(ada.Play(actions), said);
      EXPECT_EQ(ada.Upload(), 0u);
    };
  };
  home_.Run(play({"slot1=level 1", "settings=for all"}));
  home_.Run([](Platform& ada) {
    ada.Refresh();
    ada.Play({"settings=of home", "only here: settings"});
    // The only change is in a file that stays on this machine, so there is nothing to upload.
    EXPECT_EQ(ada.AfterGame(), 0u);
  });
  away_.Run(play({"settings", "slot1=level 2", "settings=of away"}, "for all\n"));
  // The cloud now has the settings "of away". They must not replace those that were kept at home,
  // though slot1 arrives in the same download.
  home_.Run(play({"slot1", "settings", "slot1=level 3"}, "level 2\nof home\n"));
  away_.Run(play({"slot1", "settings"}, "level 3\nof away\n"));
  // Saving without the mark shares the file again, and this time it does replace the one of the
  // other machine.
  home_.Run(play({"settings=for all again"}));
  away_.Run(play({"settings"}, "for all again\n"));
}

TEST_F(Saves, OfAnotherPlayerInTheGamesOwnFolderAreKept) {
  const fs::path own = home_.folder() / "game/saves";
  home_.own_folder = own;
  home_.Run([&](Platform& platform) {
    EXPECT_EQ(platform.BeforeGame(), 0u);
    WriteFile(own / "slot1", "Ada's");
    EXPECT_EQ(platform.AfterGame(), kSDKErrorSyncNeedUpload);
    EXPECT_EQ(platform.Upload(), 0u);
    fs::create_directory(home_.folder() / "disk");
    fs::create_directory_symlink(home_.folder() / "disk", own / "linked");
    // Written after the upload, so this machine has the only copy. It also lies behind a link, so
    // whoever clears the folder for Ben has to put it away first.
    WriteFile(own / "linked/slot2", "Ada's too");  // she does not wait for the upload

    platform.SignIn(ben_id);
    EXPECT_EQ(platform.BeforeGame(), kSDKErrorNotSamePlayer);
    // The download of an empty cloud clears the folder, instead of leaving Ada's files to be
    // uploaded as Ben's.
    EXPECT_EQ(platform.Download(), 0u);
    EXPECT_TRUE(fs::is_empty(own)) << "he has none yet";
    WriteFile(own / "slot1", "Ben's");
    EXPECT_EQ(platform.AfterGame(), kSDKErrorSyncNeedUpload);
    EXPECT_EQ(platform.Upload(), 0u);

    platform.SignIn(ada_id);
    // Her files are back in their places when this returns, and slot2 is still waiting to be
    // uploaded.
    EXPECT_EQ(platform.BeforeGame(), kSDKErrorSyncNeedUpload);
    EXPECT_EQ(ReadFile(own / "slot1"), "Ada's");
    EXPECT_EQ(ReadFile(own / "linked/slot2"), "Ada's too");
  });
}

TEST_F(Saves, BehindLinksInTheGamesOwnFolderStayThere) {
  const fs::path own = home_.folder() / "game/saves", disk = home_.folder() / "disk";
  const fs::path elsewhere = away_.folder() / "game/saves";
  home_.own_folder = own;
  away_.own_folder = elsewhere;
  for (const fs::path& folder : {own, disk / "slots", elsewhere}) fs::create_directories(folder);
  WriteFile(disk / "slots/1", "level 1");
  WriteFile(disk / "profile", "Ada");
  fs::create_directory_symlink(disk / "slots", own / "slots");
  fs::create_symlink(disk / "profile", own / "profile");
  // This link and the next one lead back into folders above them or to themselves. Whoever follows
  // links without remembering where he has been would never come to an end.
  fs::create_directory_symlink("..", own / "slots/up");
  fs::create_directory_symlink(".", own / "same");

  home_.Run([&](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncNeedUpload);
    EXPECT_EQ(ada.Upload(), 0u);
  });
  away_.Run([&](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncNeedDownload);
    EXPECT_EQ(ada.Download(), 0u);
    EXPECT_EQ(ReadFile(elsewhere / "slots/1"), "level 1");
    EXPECT_EQ(ReadFile(elsewhere / "profile"), "Ada");
    WriteFile(elsewhere / "slots/1", "level 2");
    WriteFile(elsewhere / "slots/2", "level 1");
    WriteFile(elsewhere / "profile", "Ada L.");
    EXPECT_EQ(ada.AfterGame(), kSDKErrorSyncNeedUpload);
    EXPECT_EQ(ada.Upload(), 0u);
  });
  // Now the links lead nowhere. If their files counted as deleted, an upload would remove them
  // from the cloud, so both directions have to refuse.
  fs::rename(disk, home_.folder() / "unplugged");
  home_.Run([&](Platform& ada) {
    EXPECT_NE(ada.BeforeGame(), 0u);
    EXPECT_EQ(ada.Upload(), kSDKErrorUploadFailed);
    EXPECT_EQ(ada.Download(), kSDKErrorDownloadFailed);
  });
  fs::rename(home_.folder() / "unplugged", disk);
  home_.Run([&](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncNeedDownload);
    EXPECT_EQ(ada.Download(), 0u);
    EXPECT_EQ(ReadFile(disk / "slots/1"), "level 2");
    EXPECT_EQ(ReadFile(disk / "slots/2"), "level 1");
    EXPECT_EQ(ReadFile(disk / "profile"), "Ada L.");
    EXPECT_EQ(ada.BeforeGame(), 0u);

    ASSERT_TRUE(ada.saves().AsyncListRecentStorages());
    EXPECT_EQ(ada.Next(), 0u);
    ASSERT_FALSE(ada.versions.empty());
    ASSERT_TRUE(ada.saves().AsyncRevertStorageToVersion(ada.versions[0]));
    EXPECT_EQ(ada.Next(), 0u);
    // The version of the first upload had no second slot, so that file has to go. The contents
    // change behind the links, and the links themselves stay.
    EXPECT_EQ(ReadFile(disk / "slots/1"), "level 1");
    EXPECT_FALSE(fs::exists(disk / "slots/2"));
    EXPECT_TRUE(fs::is_symlink(own / "slots") && fs::is_symlink(own / "profile"));
  });
}

TEST_F(Saves, OnADiskThatIsNotPluggedInAreUploadedLater) {
  const std::vector<std::string> all = {"slot1", "linked/slot2", "slot3"};
  const fs::path disk = home_.folder() / "disk", unplugged = home_.folder() / "unplugged";
  home_.Run([&](Platform& ada) {
    // Without a connection nothing reaches the cloud, so all three saves are still waiting when
    // two of them are moved away below.
    ada.side().SetOnline(false);
    EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncError);
    EXPECT_EQ(ada.Play({"slot1=level 1", "linked/slot2=level 2", "slot3=level 3"}), "");
  });
  fs::create_directory(unplugged);
  for (const char* name : {"linked", "slot3"}) {
    const fs::path place = home_.folder() / std::to_string(ada_id) / std::to_string(kGame) /
                           "cloud_storage/files" / name;
    // The saves are moved to a folder of another name, so the links put in their places lead to a
    // disk that doesn't exist yet. Renaming that folder later plugs it in.
    fs::rename(place, unplugged / name);
    fs::create_symlink(disk / name, place);
  }
  home_.Run([](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncNeedUpload);
    // What can be read is uploaded, and the check after it is content without the two that can't
    // be reached.
    EXPECT_EQ(ada.Upload(), 0u);
    EXPECT_EQ(ada.AfterGame(), 0u);
  });
  away_.Run([](Platform& ada) {
    ada.Refresh();
    EXPECT_EQ(ada.Play({"slot1", "slot1=away"}), "level 1\n");
    EXPECT_EQ(ada.Upload(), 0u);
  });
  home_.Run([&](Platform& ada) {
    ada.Refresh();
    fs::rename(unplugged, disk);
    // The download before this must have left the links alone. Now that they lead somewhere, their
    // saves count as new.
    EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncNeedUpload);
    EXPECT_EQ(ada.Play(all), "away\nlevel 2\nlevel 3\n");
    EXPECT_EQ(ada.Upload(), 0u);
  });
  away_.Run([&](Platform& ada) {
    ada.Refresh();
    EXPECT_EQ(ada.Play(all), "away\nlevel 2\nlevel 3\n");
  });
}

TEST_F(Saves, OfACrashedGameWaitForTheirPlayer) {
  home_.Run([](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), 0u);
    // The text stands for a save that was cut short by the crash.
    ada.Play({"slot1=lev", "crash"});
    EXPECT_EQ(ada.AfterGame(), kSDKErrorGameCrash);
    EXPECT_EQ(ada.Upload(), 0u) << "he wants to keep them";
    EXPECT_EQ(ada.AfterGame(), 0u);
    ada.Play({"crash"});
    EXPECT_EQ(ada.AfterGame(), 0u) << "it has saved nothing";
    ada.Play({"slot1=level 2"});
    EXPECT_EQ(ada.AfterGame(), kSDKErrorSyncNeedUpload) << "this time it has ended well";
    // The launcher goes last and ends well, which must not wipe out the crash of the game beside
    // it.
    ada.PlayBesideLauncher({"slot1=level 3", "crash"});
    EXPECT_EQ(ada.AfterGame(), kSDKErrorGameCrash) << "only the game's launcher has ended well";
  });
}

TEST_F(Saves, AreNotLookedForWhereNoneWereMade) {
  for (int times = 1; times <= 2; ++times) {
    home_.Run([=](Platform& ada) {
      EXPECT_EQ(ada.BeforeGame(), 0u);
      ada.Play({});
      EXPECT_EQ(ada.AfterGame(), 0u) << "game " << times;
    });
  }
}

TEST_F(Saves, AreThereWithoutTheCloudAndStayWithTheirPlayer) {
  home_.Run([](Platform& platform) {
    platform.side().SetOnline(false);
    EXPECT_EQ(platform.BeforeGame(), kSDKErrorSyncError);
    platform.Play({"slot1=level 1"});
    platform.side().SetOnline(true);
    EXPECT_EQ(platform.AfterGame(), kSDKErrorSyncNeedUpload);
    EXPECT_EQ(platform.Upload(), 0u);

    platform.SignIn(ben_id);
    EXPECT_EQ(platform.BeforeGame(), 0u);
    EXPECT_EQ(platform.Play({"slot1", "slot1=Ben's"}), "missing\n");
  });
  home_.Run([](Platform& ada) {
    // No BeforeGame() here: the saves have to be found from the sign-in alone, and hers, though
    // Ben was the last to play on this machine.
    EXPECT_EQ(ada.Play({"slot1"}), "level 1\n") << "also when nobody asks the cloud";
    ada.side().SetOnline(false);
    EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncError);
    EXPECT_EQ(ada.Play({"slot1", "slot1=level 2"}), "level 1\n");
    EXPECT_EQ(ada.AfterGame(), kSDKErrorSyncError);
    ada.side().SetOnline(true);
    EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncNeedUpload);
    EXPECT_EQ(ada.Upload(), 0u);
  });
}

TEST_F(Saves, OfAGameThatDoesNotWaitForATransferStay) {
  home_.Run([](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), 0u);
    ada.Play({"saves/slot1=level 1"});  // a folder that the game spells in two ways
    // Each round holds up one request of the upload for a second, at a different step, and the
    // game saves a new file meanwhile. The transfer may or may not succeed, so its code is fetched
    // and dropped, but the new file must still count as waiting.
    for (const char* step : {"EditSpaceWork", "content_"}) {
      Ask("/sandbox/faults",
          R"([{"do": "delay", "seconds": 1, "times": 1, "path": ")" + std::string(step) + R"("}])");
      ada.saves().SynSvrFromClient();
      ada.Play({"Saves/" + std::string(step) + "=meanwhile"});
      ada.Next();
      EXPECT_EQ(ada.AfterGame(), kSDKErrorSyncNeedUpload) << "it came too late for " << step;
    }
    EXPECT_EQ(ada.Upload(), 0u);
  });
  away_.Run([](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncNeedDownload);
    Ask("/sandbox/faults", R"([{"do": "delay", "seconds": 2, "path": "slot"}])");
    // The download is held up for two seconds, and the game saves in the meantime. It has to give
    // way, and the next check finds changes on both sides.
    ada.saves().SynClientFromSvr();
    EXPECT_EQ(ada.Play({"saves/slot1=away", "saves/slot1"}), "away\n");
    EXPECT_EQ(ada.Next(), kSDKErrorDownloadFailed) << "it would replace saves under the game";
    Ask("/sandbox/faults", "[]");
    EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncConflict);
    EXPECT_EQ(ada.Download(), 0u);
    EXPECT_EQ(ada.Play({"saves/slot1", "Saves/EditSpaceWork"}), "level 1\nmeanwhile\n");
  });
}

TEST_F(Saves, StayWhenTheirGameStartsWhileOthersAreReplaced) {
  constexpr int kSaves = 60;
  std::vector<std::string> actions;
  for (int slot = 0; slot < kSaves; ++slot) actions.push_back(std::to_string(slot) + "=home");
  home_.Run([&](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), 0u);
    EXPECT_EQ(ada.Play(actions), "");
    EXPECT_EQ(ada.Upload(), 0u);
  });
  away_.Run([&](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncNeedDownload);
    const std::string last = std::to_string(kSaves - 1);
    // Runs while the game has been started but not yet added. The download has then already begun
    // to move files, so it can't simply be given up, and the game has to wait for it.
    const auto begin_replacing = [&] {
      ada.saves().SynClientFromSvr();
      EXPECT_TRUE(ada.PumpUntil([this] { return HasBegunReplacing(away_.folder()); }));
    };
    // The last slot is the one most likely to be still missing. "home" shows that the game was let
    // in after all were replaced, and the second load that its own save isn't overwritten.
    EXPECT_EQ(ada.Play({last, last + "=away", last}, begin_replacing), "home\naway\n");
    // The answer to the download, which came while Play() was firing events and has waited in the
    // queue.
    EXPECT_EQ(ada.Next(), 0u);
    EXPECT_EQ(ada.Play({last}), "away\n");
    EXPECT_EQ(ada.AfterGame(), kSDKErrorSyncNeedUpload);
  });
}

TEST_F(Saves, TravelUnderLongNames) {
  std::string longest;  // that a file or a folder can have
  while (longest.size() < 255) longest += "存";
  // The character takes 3 bytes in UTF-8, so 85 of them make the 255 bytes that a name can have.
  // Two folders and a file of that length come to 767 bytes with the slashes.
  const std::string name = longest + '/' + longest + '/' + longest;
  home_.Run([&](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), 0u);
    EXPECT_EQ(ada.Play({name + "=level 1"}), "");
    EXPECT_EQ(ada.Upload(), 0u);
  });
  away_.Run([&](Platform& ada) {
    ada.Refresh();
    EXPECT_EQ(ada.Play({name}), "level 1\n");
  });
}

TEST_F(Saves, TakeReplaysAlongThatTheirGameClosedLast) {
  const std::vector<std::string> matches = {"replay 1=of a match", "replay 2=of a match",
                                            "replay 3=of a match"};
  // Every request about stream files takes a little longer, so the game reaches its end while its
  // last ones are still under way.
  Ask("/sandbox/faults", R"([{"do": "delay", "seconds": 0.03, "path": "/StreamFile/"}])");
  home_.Run([&](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), 0u);
    EXPECT_EQ(ada.Play(matches), "");
    EXPECT_EQ(ada.AfterGame(), 0u) << "all have their names";
  });
  away_.Run([](Platform& ada) {
    ada.Refresh();
    EXPECT_EQ(ada.Play({"replays"}), "replays 3\n");
  });
  home_.Run([](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), 0u);
    // The crash follows at once, so the game has no chance to finish its work on the replay in an
    // orderly way.
    EXPECT_EQ(ada.Play({"replay last=of a match", "crash"}), "");
    EXPECT_EQ(ada.AfterGame(), kSDKErrorGameCrash);
    EXPECT_EQ(ada.Upload(), 0u);
    EXPECT_EQ(ada.AfterGame(), 0u);
  });
  away_.Run([](Platform& ada) {
    EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncNeedDownload);
    EXPECT_EQ(ada.Download(), 0u);
    EXPECT_EQ(ada.Play({"replays"}), "replays 4\n");
    EXPECT_EQ(ada.Play({"slot1=away"}), "");
    EXPECT_EQ(ada.AfterGame(), kSDKErrorSyncNeedUpload);
    EXPECT_EQ(ada.Upload(), 0u);
  });
  home_.Run([](Platform& ada) {
    // A replay that this machine has already uploaded must not count as a change of its own, or
    // this would be a conflict.
    EXPECT_EQ(ada.BeforeGame(), kSDKErrorSyncNeedDownload) << "nothing has changed here";
    EXPECT_EQ(ada.Download(), 0u);
    EXPECT_EQ(ada.Play({"replays"}), "replays 4\n");
    EXPECT_EQ(ada.AfterGame(), 0u);
  });
  // The faults stay in the sandbox until they are replaced, and the fixture doesn't take them
  // back.
  Ask("/sandbox/faults", "[]");
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  using namespace pelmo;
  testing::InitGoogleTest(&argc, argv);
  if (argc < 4) return 2;
  // The full path of this program, so execv() finds it whatever argv[0] looks like.
  self = fs::read_symlink("/proc/self/exe");
  library = argv[1];
  // Has to be looked at before the address of the web server, which is in the same place in the
  // other form of the call.
  if (argv[2] == std::string("--game")) return RunGame({argv + 3, argv + argc});
  web = argv[2];
  root = fs::path(argv[3]) / "machines";
  return RUN_ALL_TESTS();
}
