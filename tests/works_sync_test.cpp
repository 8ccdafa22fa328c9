// Players' works between machines. Each machine is a process of its own, with a folder of its own.
//
//   works_sync_test LIBRARY WEB FOLDER
//   works_sync_test LIBRARY --put DATA WORK VERSION CONTENT    what such a process does: it prints
//   works_sync_test LIBRARY --get DATA WORK                    the work's number and the result
//   works_sync_test LIBRARY --look DATA WORK                   only asks for the work's folder
//   works_sync_test LIBRARY --insist DATA WORK VERSION CONTENT WEB
//                                                              --put, cut off again and again
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <mutex>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "http/http_client.h"
#include "orva/load.h"
#include "orva/space_work.h"

namespace pelmo {
namespace {

namespace fs = std::filesystem;

// Plays both sides of the tests in one program. As the watcher it writes folders of files, starts
// copies of itself through `RunMachine`, and compares what one machine uploaded with what another
// installed. Given a role such as --put it is a `Machine`, which signs in, works on a single work
// through the library and, unless it only looks, reports in one line that the watcher parses into
// an `Outcome`. The two sides share that pipe, the folders on disk and the platform at `web`,
// whose request log and faults let the tests see and disturb a transfer.
constexpr OrvaGameID kGame = 2000123;

/// Of the sandbox; see sandbox/service/control.py.
std::string Ask(const std::string& path, const std::string& body = "");

// ---- a machine
// -----------------------------------------------------------------------------------

class Machine final : public IOrvaEvent {
 public:
  Machine(const char* library, const char* data) : orva_(library) { who_.userdata_path = data; }

  /// Signed in, and the player's works are listed.
  bool Start() {
    OrvaArray<OrvaBaseString> arguments;
    arguments.PushBack("--orva_dev_mode");
    // `||` stops at the first true part, so `Initialize` is not called on a library that did not
    // load.
    if (!orva_ || !orva_.Initialize(kGame, arguments)) return false;
    for (std::uint32_t event :
         {kAsyncQuerySpaceWorksResult, kAsyncUpdateMetadataResult, kSyncSpaceWorkResult}) {
      orva_.RegisterEvent(event, this);
    }
    OrvaLoggedUserInfo player;
    PumpUntil([&] {
      return orva_.PlatformFactory()->LoginHelper()->GetLoggedUserInfo(&player) == kSuccess;
    });
    who_.orva_id = player.orva_id;
    who_.game_id = kGame;
    // An id of 0 counts as not signed in. `main` then ends with 3 and prints no line, which the
    // watcher sees as result -2.
    return player.orva_id != 0;
  }

  int Put(OrvaSpaceWorkID id, const char* version, const char* content) {
    return Sync(Change(id, version, content));
  }

  /// The game sets everything once, and calls `StartSync` until it succeeds.
  int Insist(OrvaSpaceWorkID id, const char* version, const char* content) {
    // Set up once, outside the loop: the retries get no name, version or content again and must
    // manage with what the work already holds.
    IOrvaSpaceWork* work = Change(id, version, content);
    for (const char* cut : {R"([{"do": "refuse", "path": "QueryBucketList"}])",
                            R"([{"do": "refuse", "path": "/objects/", "after": 2}])",
                            R"([{"do": "refuse", "op": "upload_slice_data", "after": 2}])",
                            R"([{"do": "refuse", "path": "EditSpaceWork"}])",
                            R"([{"do": "lose", "path": "EditSpaceWork"}])"}) {
      Ask("/sandbox/faults", cut);
      Run(work);
      // A success in spite of the fault would prove nothing about cut uploads, so the process
      // stops with 4, before a line is printed.
      if (result_ == 0) return 4;
    }
    Ask("/sandbox/faults", "[]");
    return Sync(work);
  }

  // Opened without changes, so the sync brings files down instead of sending them up.
  int Get(OrvaSpaceWorkID id) {
    IOrvaSpaceWork* work = orva_.Component<UserSpaceBaseHelper>()->OpenSpaceWork(who_, id);
    Refresh(work);
    return Sync(work);
  }

  // Runs no sync and prints nothing. After a killed download the test expects this question alone
  // to finish the installation.
  int Look(OrvaSpaceWorkID id) {
    IOrvaSpaceWork* work = orva_.Component<UserSpaceBaseHelper>()->OpenSpaceWork(who_, id);
    OrvaBaseString folder;
    work->GetWorkLocalFolder(&folder);
    work->Release();
    orva_.Finalize();
    return 0;
  }

 private:
  // Number 0 makes a new work, whose number the watcher learns from the line that `Sync` prints;
  // another number opens that work. `Sync` releases what is returned here.
  IOrvaSpaceWork* Change(OrvaSpaceWorkID id, const char* version, const char* content) {
    auto& service = *orva_.Component<UserSpaceBaseHelper>();
    IOrvaSpaceWork* work = id == 0 ? service.CreateSpaceWork(who_, kOrvaSpaceWorkTypeScreenShot)
                                   : service.OpenSpaceWork(who_, id);
    if (id != 0) Refresh(work);
    work->SetName("At the lake");
    work->SetVersion(version);
    work->SetContentFromFolder(content);
    return work;
  }

  // Gives up silently after 60 seconds, so callers must look at the state afterwards. `done` is
  // tested before `FireEvents`: a condition that already holds delivers nothing more.
  void PumpUntil(const std::function<bool()>& done) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (!done() && std::chrono::steady_clock::now() < end) {
      orva_.FireEvents();
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
  }

  void OnOrvaEvent(std::uint32_t event, EventBase* base) override {
    result_ = static_cast<int>(base->result);
    last_event_ = event;
  }

  void Refresh(IOrvaSpaceWork* work) {
    work->AsyncUpdateMetadata("");
    PumpUntil([this] { return last_event_ == kAsyncUpdateMetadataResult; });
  }

  /// Answers the highest progress that it has shown.
  float Run(IOrvaSpaceWork* work) {
    // Cleared before `StartSync`, because in `Insist` the event of the previous attempt would
    // otherwise end the wait at once.
    last_event_ = 0;
    result_ = static_cast<int>(work->StartSync("sync"));
    float highest = 0;
    if (result_ == 0) {
      PumpUntil([&] {
        OrvaSpaceWorkSyncProgress progress;
        work->GetSyncProgress(&progress);
        // Once the event is there, the progress need not be that of the transfer any more, so it
        // is left out.
        if (last_event_ == 0) highest = std::max(highest, progress.progress);
        return last_event_ == kSyncSpaceWorkResult;
      });
    }
    // The sync was started but no event came in time. Without the -1, the 0 from `StartSync` would
    // pass for success.
    if (last_event_ != kSyncSpaceWorkResult && result_ == 0) result_ = -1;
    return highest;
  }

  int Sync(IOrvaSpaceWork* work) {
    const float highest = Run(work);
    std::printf("%llu %d %.2f %d\n", static_cast<unsigned long long>(work->GetSpaceWorkID()),
                result_, highest, static_cast<int>(work->GetSpaceWorkState()));
    // Stdout is a pipe here and fully buffered; the flush hands the line over before `Finalize`
    // instead of at exit.
    std::fflush(stdout);
    work->Release();
    orva_.Finalize();
    return result_ == 0 ? 0 : 1;
  }

  const OrvaLibrary orva_;
  UserSpaceRequiredDatas who_;
  std::uint32_t last_event_ = 0;
  int result_ = 0;
};

// ---- who watches them
// ----------------------------------------------------------------------------

std::string self, library, web;
fs::path root;

using Files = std::map<std::string, std::string>;

// Maps paths relative to `folder` to the files' bytes, so that `==` finds missing, extra and
// changed files alike. Directories without files leave no trace, and a missing folder gives an
// empty map.
Files ReadFolder(const fs::path& folder) {
  Files files;
  if (!fs::exists(folder)) return files;
  for (const auto& entry : fs::recursive_directory_iterator(folder)) {
    if (!entry.is_regular_file()) continue;
    std::ifstream file(entry.path(), std::ios::binary);
    files[fs::relative(entry.path(), folder)] = {std::istreambuf_iterator<char>(file), {}};
  }
  return files;
}

// The old folder goes first, or files of an earlier version would be uploaded with the new one. A
// stream creates no directories, so names such as `folder/other` need theirs made beforehand.
void WriteFolder(const fs::path& folder, const Files& files) {
  fs::remove_all(folder);
  for (const auto& [name, text] : files) {
    fs::create_directories((folder / name).parent_path());
    std::ofstream(folder / name, std::ios::binary) << text;
  }
}

struct Outcome {
  unsigned long long work = 0;
  // Stays when no line was printed, and differs from the -1 that `Machine::Run` gives when time
  // runs out.
  int result = -2;
  float progress = 0;
  int state = 0;
};

using Microseconds = std::chrono::microseconds;

/// How long the last one took that was not killed, by what it did.
std::map<std::string, Microseconds> lengths;
std::mutex lengths_lock;  // machines may run side by side

/// It is killed when `moment` returns, and has no outcome then.
Outcome RunMachine(std::vector<std::string> arguments, const std::function<void()>& moment = {}) {
  const std::string role = arguments[0];
  const auto start = std::chrono::steady_clock::now();
  int out[2];
  if (pipe(out) != 0) return {};
  // `self` becomes argv[0], so library, role and data folder land at 1, 2 and 3, where `main`
  // expects them.
  arguments.insert(arguments.begin(), {self, library});
  // The copied process must allocate nothing: another thread may hold the heap's lock for ever.
  std::vector<char*> list;
  // The pointers lead into the strings' own storage: `arguments` must not change from here until
  // `execv`.
  for (std::string& argument : arguments) list.push_back(argument.data());
  list.push_back(nullptr);
  const pid_t child = fork();
  if (child == 0) {
    dup2(out[1], STDOUT_FILENO);
    execv(self.c_str(), list.data());
    // Reached only if `execv` fails. `_exit` skips the exit handlers and the stdio buffers copied
    // from the parent.
    _exit(127);
  }
  // The parent has to give up its writing end, or `read` would not return when a machine ends
  // without printing.
  close(out[1]);
  if (moment) {
    moment();
    kill(child, SIGKILL);
  }
  std::string text(200, '\0');
  // One `read` waits until the machine prints or ends. A failure's -1 is raised to 0, since as a
  // size it would be enormous.
  text.resize(static_cast<size_t>(std::max<ssize_t>(read(out[0], text.data(), text.size()), 0)));
  close(out[0]);
  // Waits for the process itself and not just its line, as the next machine may use the same data
  // folder.
  waitpid(child, nullptr, 0);
  if (!moment) {
    std::lock_guard lock(lengths_lock);
    lengths[role] = duration_cast<Microseconds>(std::chrono::steady_clock::now() - start);
  }
  Outcome outcome;
  std::sscanf(text.c_str(), "%llu %d %f %d", &outcome.work, &outcome.result, &outcome.progress,
              &outcome.state);
  return outcome;
}

std::string Ask(const std::string& path, const std::string& body) {
  HttpClientResponse response;
  const auto type = body.empty() ? HttpClientRequest::kGet : HttpClientRequest::kPost;
  // The body decides the method, which is why faults are lifted with `[]`: an empty string would
  // turn the request into a GET.
  OrvaHttpClient::Instance().PerformHttpRequest({.type = type, .url = web + path, .body = body},
                                                &response);
  EXPECT_TRUE(response.IsSuccess()) << path;
  return response.body;
}

/// What the platform was asked since the last call, without what is asked for a game's own sake.
std::vector<std::string> TakeRequests() {
  // The page gives the whole log, so this remembers how many entries earlier calls have dealt
  // with, across tests too.
  static size_t seen = 0;
  const std::string requests = Ask("/sandbox/requests");
  std::vector<std::string> all;
  for (size_t at = 0; (at = requests.find("\"path\": \"", at)) != std::string::npos;) {
    at += 9;
    std::string path = requests.substr(at, requests.find('"', at) - at);
    all.push_back(path.substr(0, path.find('?')));
  }
  std::vector<std::string> fresh;
  for (size_t i = seen; i < all.size(); ++i) {
    for (const char* mark : {"UserSpaceServer.", "/objects/"}) {
      const size_t at = all[i].find(mark);
      // `/x/UserSpaceServer.EditSpaceWork` becomes `EditSpaceWork`, and `/y/objects/7/town`
      // becomes `7/town`. A path with neither mark is dropped but still counts in `seen`.
      if (at != std::string::npos) fresh.push_back(all[i].substr(at + std::strlen(mark)));
    }
  }
  seen = all.size();
  return fresh;
}

std::string Number(unsigned long long number) { return std::to_string(number); }

class Works : public testing::Test {
 protected:
  // `ada` uploads and, in `Get`, `ben` downloads. Their data folders outlive the processes, so a
  // later run finds what an earlier one left.
  Outcome Put(unsigned long long work, const std::string& version, const Files& files) {
    WriteFolder(root / "content", files);
    return RunMachine({"--put", root / "ada", Number(work), version, root / "content"});
  }
  Outcome Get(unsigned long long work, const std::function<void()>& moment = {}) {
    return RunMachine({"--get", root / "ben", Number(work)}, moment);
  }
  fs::path Formal(unsigned long long work) const {
    return root / "ben/user_space" / Number(work) / "formal";
  }
  Files Installed(unsigned long long work) const { return ReadFolder(Formal(work) / "content"); }
};

TEST_F(Works, ComeWholeToAnotherMachine) {
  Files files = {{"small.txt", "small"},
                 {"a folder/with blanks & more#1?.txt", "50% of it"},
                 {"empty", ""},
                 {"large", std::string(3 << 20, 'x')}};
  files["large"] += "end";
  // The answer is thrown away: the call only moves the mark, so that the next one lists this
  // upload alone.
  TakeRequests();
  const Outcome put = Put(0, "1.0", files);
  ASSERT_EQ(put.result, 0);
  ASSERT_NE(put.work, 0u);
  std::vector<std::string> asked = TakeRequests();
  // Index of the first request containing `part`, or `asked.size()` if there is none. `asked` is
  // taken by reference, so later lists can be searched too.
  const auto place = [&](const std::string& part) {
    return std::ranges::find_if(
               asked, [&](const auto& path) { return path.find(part) != std::string::npos; }) -
           asked.begin();
  };
  EXPECT_LT(place("CreateSpaceWork"), place("BatchGetTicket"));
  EXPECT_LT(place("small.txt"), place("description_1.json"));
  EXPECT_LT(place("description_1.json"), place("EditSpaceWork"));
  // The empty file is not uploaded as an object, yet it must be among the installed files below.
  EXPECT_EQ(place("empty"), static_cast<long>(asked.size()));

  const Outcome get = Get(put.work);
  EXPECT_EQ(get.result, 0);
  EXPECT_EQ(get.state, kOrvaSpaceWorkStateInstalled);
  EXPECT_EQ(Installed(put.work), files);

  TakeRequests();
  EXPECT_EQ(Get(put.work).result, 0);
  asked = TakeRequests();
  EXPECT_EQ(place("Ticket"), static_cast<long>(asked.size())) << "all was there";

  // Of four files one goes, one changes and two stay, so the next download should ask for a single
  // content object.
  files.erase("small.txt");
  files["large"] = "no longer";
  ASSERT_EQ(Put(put.work, "1.1", files).result, 0);
  TakeRequests();
  EXPECT_EQ(Get(put.work).result, 0);
  EXPECT_EQ(Installed(put.work), files);
  asked = TakeRequests();
  EXPECT_EQ(std::ranges::count_if(
                asked, [](const auto& path) { return path.find("content_") != std::string::npos; }),
            1);
  EXPECT_EQ(Put(put.work, "1.1", files).result, kErrorUserSpaceVersionOccupied);
}

TEST_F(Works, ArriveThoughTheirUploadIsCutOff) {
  Files files = {
      {"small", "small"}, {"folder/other", "other"}, {"large", std::string(5 << 20, 'x')}};
  unsigned long long work = 0;
  for (const char* version : {"1.0", "1.1"}) {
    // `small` becomes `small1.0` and then `small1.01.1`, while `folder/other` is the same in both
    // versions.
    files["small"] += version;
    files["large"] += version;
    WriteFolder(root / "content", files);
    const Outcome put =
        RunMachine({"--insist", root / "ada", Number(work), version, root / "content", web});
    ASSERT_EQ(put.result, 0) << version;
    work = put.work;
    EXPECT_EQ(Get(work).result, 0);
    // `EXPECT_EQ` would print both maps, each with more than 5 MiB, if they differed.
    EXPECT_TRUE(Installed(work) == files) << version;
  }
}

TEST_F(Works, AreThoseOfOneMachineWhenTwoUploadAtOnce) {
  const Files ours = {{"a", "our a"}, {"town", "our town"}},
              theirs = {{"a", "their a"}, {"town", "their town"}};
  const unsigned long long work = Put(0, "1", ours).work;
  // A folder of its own, because `Put` rewrites `content` while the other machine is still
  // uploading.
  WriteFolder(root / "theirs", theirs);
  TakeRequests();
  Ask("/sandbox/faults",
      R"([{"do": "delay", "seconds": 5, "path": "/town", "op": "upload", "times": 1}])");
  Outcome slow;
  std::thread other([&] {
    slow = RunMachine({"--put", root / "eve", Number(work), "2 of theirs", root / "theirs"});
  });
  const auto has_begun = [] {
    return std::ranges::any_of(TakeRequests(),
                               [](const auto& path) { return path.ends_with("/town"); });
  };
  // At most 3000 pauses of 10 ms, about 30 seconds besides the requests. The fast machine must not
  // start before the slow one is in the middle of its upload.
  for (int i = 0; i < 3000 && !has_begun(); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  const Outcome fast = Put(work, "2 of ours", ours);
  other.join();
  EXPECT_EQ(fast.result, 0);
  // The version names differ, so it is not the name that clashes: the slow upload loses because
  // the other one was finished first.
  EXPECT_EQ(slow.result, kErrorUserSpaceVersionOccupied);
  EXPECT_EQ(Get(work).result, 0);
  EXPECT_EQ(Installed(work), ours);
}

/// Whoever is killed, and when: what is installed is a version that was uploaded as a whole.
/// ORVA_ROUNDS says how often.
TEST_F(Works, StayWholeWhenMachinesAreKilled) {
  std::mt19937 random(std::random_device{}());
  const auto wait_up_to = [&](Microseconds longest) {
    // Sleeps for 0 to 999 thousandths of `longest`: a draw of 250 out of 2 seconds gives half a
    // second.
    std::this_thread::sleep_for(longest * (random() % 1000) / 1000);
  };
  const auto version = [](int number) {
    Files files;
    // Twelve files of about 20,000 to 240,000 bytes, filled with a letter that goes with the
    // number, so that a mixture of two neighbouring versions equals neither.
    for (int i = 0; i < 12; ++i) {
      files["folder" + Number(i % 3) + "/file" + Number(i)] =
          std::string(20'000 * (i + 1), static_cast<char>('a' + number)) + Number(number * i);
    }
    files["only in " + Number(number)] = "this version";
    // An even number makes `a file` a file and an odd one a directory, so every round has to
    // replace one with the other.
    files[number % 2 == 0 ? "a file" : "a file/that became a folder"] = Number(number);
    return files;
  };
  const Outcome first = Put(0, "0", version(0));
  ASSERT_EQ(first.result, 0);
  // The two undisturbed runs also fill `lengths`, from which the waits below take their range.
  ASSERT_EQ(Get(first.work).result, 0);
  const char* wish = getenv("ORVA_ROUNDS");
  const int rounds = wish != nullptr ? std::atoi(wish) : 8;
  const fs::path half_installed = Formal(first.work) / "description.json_orvanew";
  const auto while_it_replaces = [&] {
    const auto end = std::chrono::steady_clock::now() + 2 * lengths["--get"];
    // Polls without a pause, since the file may be there only briefly. The time limit ends the
    // wait if it does not appear.
    while (!fs::exists(half_installed) && std::chrono::steady_clock::now() < end) {
    }
    wait_up_to(std::chrono::milliseconds(1));
  };
  int halves = 0;
  for (int round = 1; round <= rounds; ++round) {
    WriteFolder(root / "content", version(round));
    const std::vector<std::string> put = {"--put", root / "ada", Number(first.work), Number(round),
                                          root / "content"};
    RunMachine(put, [&] { wait_up_to(lengths["--put"]); });
    const Outcome again = RunMachine(put);  // it may have been done already
    // The killed upload may have reached its end, and then the version is taken. Either result
    // means that it is on the platform now.
    ASSERT_TRUE(again.result == 0 || again.result == kErrorUserSpaceVersionOccupied)
        << again.result;

    // Even rounds kill at a random time of the download, odd ones aim at the replacing of files: 4
    // of each in 8 rounds.
    if (round % 2 == 0) {
      Get(first.work, [&] { wait_up_to(lengths["--get"]); });
    } else {
      Get(first.work, while_it_replaces);
    }
    if (fs::exists(half_installed)) {
      ++halves;
      const std::vector<std::string> look = {"--look", root / "ben", Number(first.work)};
      RunMachine(look);
      EXPECT_FALSE(fs::exists(half_installed)) << "whoever asks for the folder does the rest";
    }
    // Read before the next `Get`, which would complete the folder and hide a mixture.
    const Files now = Installed(first.work);
    EXPECT_TRUE(now == version(round - 1) || now == version(round)) << "round " << round;
    ASSERT_EQ(Get(first.work).result, 0) << "round " << round;
    ASSERT_EQ(Installed(first.work), version(round));
  }
  std::printf("%d of %d were killed while they replaced files\n", halves, rounds);
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  using namespace pelmo;
  // Takes gtest's own flags out of `argv` first, so that the positions used below hold.
  testing::InitGoogleTest(&argc, argv);
  if (argc < 4) return 2;
  const std::string role = argv[2];
  if (role == "--put" || role == "--get" || role == "--look" || role == "--insist") {
    Machine machine(argv[1], argv[3]);
    if (!machine.Start()) return 3;
    const OrvaSpaceWorkID work = std::strtoull(argv[4], nullptr, 10);
    if (role == "--look") return machine.Look(work);
    if (role == "--insist") {
      web = argv[7];
      return machine.Insist(work, argv[5], argv[6]);
    }
    return role == "--put" ? machine.Put(work, argv[5], argv[6]) : machine.Get(work);
  }
  self = fs::read_symlink("/proc/self/exe");
  library = argv[1];
  web = argv[2];
  root = fs::path(argv[3]) / "machines";
  return RUN_ALL_TESTS();
}
