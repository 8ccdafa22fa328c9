// What the library costs a game: to start it, a frame without news, an idle minute, and to stop it.
// Each figure stands beside its limit, and one that is far beyond makes the program fail.
//
//   cost_bench                 with a local platform, a screen and an input method of its own
//   cost_bench LIBRARY WEB     the same, where there are such already
//
// A process can start the library only once. So this process never loads it, and forks a new one
// for each game.
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "../tests/game_window.h"
#include "orva/browser.h"
#include "orva/dlc.h"
#include "orva/download.h"
#include "orva/load.h"
#include "orva/payment.h"
#include "orva/space_work.h"
#include "orva/storage.h"
#include "orva/text_input.h"
#include "orva/utils.h"

namespace pelmo {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// Plays each game session in a forked child and gets its figures back through a pipe. Play does
// the fork, and MeasureStart, MeasureIdleGame and MeasureStop hand it lambdas that build a Game,
// use the library and return numbers. The parent alone prints, and Print keeps the worst verdict
// for the exit code of Run. Inside a child the game thread drives everything: Until fires frames
// until a condition or an event counter changes. Without two arguments main replaces itself with
// the sandbox script and passes its own name on as the command to run.
constexpr OrvaGameID kGame = 2000123;

// Set once in main before the first fork, so each child has its own copy. InFolder derives the
// place of all test files from the path of the library.
std::string library, web;

// Wall time, so sleeping and waiting for other processes count here, unlike in WorkedMilliseconds.
double MillisecondsOf(const std::function<void()>& work) {
  const auto start = Clock::now();
  work();
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

// In a child this ends only the child, with status 1, which makes the check after waitpid in Play
// fail, so the parent ends too. _exit runs no destructors or exit handlers, so a library in the
// middle of its work can't hold up the failure.
void Check(bool holds, const char* what) {
  if (holds) return;
  std::fprintf(stderr, "cost_bench: %s\n", what);
  _exit(1);
}

// ---- A game ------------------------------------------------------------------------------------

class Game final : public IOrvaEvent, public IOrvaCallResult {
 public:
  Game() : orva_(library.c_str()) {
    Check(static_cast<bool>(orva_), "the library cannot be loaded");
    OrvaArray<OrvaBaseString> arguments;
    arguments.PushBack("--orva_dev_mode");
    Check(orva_.Initialize(kGame, arguments), "the library does not start");
  }

  template <class T>
  T& Component() const {
    return *orva_.Component<T>();
  }
  IOrvaPlatformFactory& Factory() const { return *orva_.PlatformFactory(); }
  void Frame() const { orva_.FireEvents(); }
  void Stop() const { orva_.Finalize(); }

  /// Plays frames until the condition is true.
  void Until(const std::function<bool()>& done, const char* what) const {
    // The condition is tested before the deadline, so one that already holds costs no frame.
    // Otherwise a frame is fired about every 5 ms, and after 60 s the program fails with the given
    // text.
    const auto end = Clock::now() + std::chrono::seconds(60);
    for (; !done(); std::this_thread::sleep_for(milliseconds(5))) {
      Check(Clock::now() < end, what);
      Frame();
    }
  }
  void PlayFor(std::chrono::seconds time) const {
    // With at least 16 ms of sleep in each round, 10 s hold at most 625 frames.
    for (const auto end = Clock::now() + time; Clock::now() < end;) {
      Frame();
      std::this_thread::sleep_for(milliseconds(16));
    }
  }

  /// Waits until the platform's client has named the player.
  void SignIn() {
    OrvaLoggedUserInfo player;
    Until([&] { return Factory().LoginHelper()->GetLoggedUserInfo(&player) == kSuccess; },
          "nobody signs in");
    // MakeWork passes these data on through who(), so SignIn has to come before any work is made.
    who_.orva_id = player.orva_id;
    who_.game_id = kGame;
  }
  const UserSpaceRequiredDatas& who() const { return who_; }

  /// Begins an operation and waits for the event that answers it.
  void Await(uint32_t event_id, const std::function<bool()>& begin, const char* what) {
    // The listener is registered before the operation begins, so that an early answer isn't
    // missed.
    orva_.RegisterEvent(event_id, this);
    // Counting from here makes old events of the same kind harmless: if two came before, only the
    // third ends the wait. An operation that refuses to begin fails at once instead of after 60 s.
    const int before = events_[event_id];
    Check(begin(), what);
    Until([&] { return events_[event_id] > before; }, what);
    orva_.UnregisterEvent(event_id, this);
  }
  void AwaitResult(uint32_t event_id, uint32_t tag, const char* what) {
    // The caller has already sent the request, since its tag is an argument. No frame is fired
    // between that and AddCallResult.
    const int before = events_[event_id];
    Component<CallbackMgr>().AddCallResult(event_id, this, tag);
    Until([&] { return events_[event_id] > before; }, what);
  }

 private:
  // Both kinds of answers share one counter for each event id. What an answer says isn't looked
  // at, so Await and AwaitResult prove that it came, not that it was a good one.
  void OnOrvaEvent(uint32_t event_id, EventBase*) override { ++events_[event_id]; }
  void OnOrvaCallResult(uint32_t event_id, void*, uint32_t) override { ++events_[event_id]; }

  const OrvaLibrary orva_;
  UserSpaceRequiredDatas who_;
  std::map<uint32_t, int> events_;
};

// For the library /tmp/a/lib.so, "music" becomes /tmp/a/music.
std::string InFolder(const std::string& name) {
  return std::filesystem::path(library).parent_path() / name;
}

/// Makes a work whose content is one file of that size. Its upload isn't started yet.
IOrvaSpaceWork* MakeWork(Game& game, const std::string& name, size_t size) {
  const std::string folder = InFolder(name);
  std::filesystem::create_directories(folder);
  // The temporary stream is closed at the end of this statement, so the file is complete before
  // the work is told of its folder.
  std::ofstream(folder + "/file") << std::string(size, 'w');
  IOrvaSpaceWork* work = game.Component<UserSpaceBaseHelper>().CreateSpaceWork(
      game.who(), kOrvaSpaceWorkTypeScreenShot);
  work->SetName(name);
  work->SetVersion("1.0");
  work->SetContentFromFolder(folder);
  return work;
}

bool Save(Game& game, const std::string& name, const std::string& content) {
  OrvaResult result;
  IOrvaFile* file = game.Component<StorageHvbHelper>().CreateFile(name, &result);
  if (file == nullptr) return false;
  // This overwrites the result of CreateFile, so the write alone decides what Save answers. The
  // file is released either way.
  file->Write(content.data(), static_cast<uint32_t>(content.size()), &result);
  file->Release();
  return result == kSuccess;
}

void OpenPage(Game& game) {
  BrowserRenderOptions options;
  options.content_window_width = 640;
  options.content_window_height = 480;
  OrvaResult result;
  game.Await(
      kBrowserNeedsPaintRequest,
      [&] {
        return game.Component<OrvaBrowserHelper>().CreateCustomerDrawBrowser(
                   web + "/web/shop.html", "shop", &options, &result) != nullptr;
      },
      "no page is drawn");
}

void UseTheStore(Game& game) {
  OrvaPayProductRequest request;
  request.game_id = kGame;
  request.goods_id = 1002;
  request.goods_num = 2;
  game.AwaitResult(kOrvaPayProductResponse,
                   game.Component<OrvaPayment>().SendPayGoodsRequest(request), "no price comes");
  auto& content = game.Component<OrvaDlcHelper>();
  OrvaDlcInitInfo init;
  init.game_id = kGame;
  // Initialize comes before the other calls for content, and the list is awaited before the
  // installation begins.
  content.Initialize(&init);
  game.Await(
      kCheckAllDlcsStateReadyResult,
      [&] {
        content.AsyncCheckAllDlcsStateReady("");
        // Only the event counts here, as the call itself tells nothing that is used.
        return true;
      },
      "no list of content comes");
  game.Await(
      kDlcInstallFinished, [&] { return content.AsyncInstallDlc(1001, ""); },
      "no content is installed");
}

void UseTransfers(Game& game) {
  const std::string file = InFolder("music");
  game.Component<Download_mgr>().download((web + "/files/5000000/music").c_str(), file.c_str(),
                                          kGame, 0, 0);
  game.Until(
      [&] {
        // Until the download has made the file, file_size sets the error code instead of throwing,
        // and answers the largest number, which isn't 5,000,000.
        std::error_code none;
        return std::filesystem::file_size(file, none) == 5'000'000;
      },
      "no download ends");
  IOrvaSpaceWork* work = MakeWork(game, "picture", 1'000'000);
  game.Await(
      kSyncSpaceWorkResult, [&] { return work->StartSync("") == kSuccess; }, "no work is shared");
  work->Release();
  Check(Save(game, "slot", "save"), "nothing is saved");
}

void UsePlatform(Game& game) {
  game.Await(
      kOrvaQueryPlayerGameListResult,
      [&] { return game.Factory().GameHelper()->AsyncQueryPlayerGameList("") == kSuccess; },
      "no games come");
  game.Await(
      kOrvaPlatformDirtyWordsFilterSetupResult,
      [&] { return game.Factory().PlatformUtils()->AsyncSetupDirtyWordsFilter("") == kSuccess; },
      "no words come");
  game.Await(
      kOrvaGetImageDataResult,
      [&] {
        return game.Component<OrvaUtils>().AsyncGetImageData(web + "/pictures/title.png", 0, 0,
                                                             "") == kSuccess;
      },
      "no picture comes");
}

GameWindow& OwnWindow() {
  // Made at the first call and never destroyed. MeasureIdleGame calls this before it reads its own
  // memory, so that the window isn't charged to the library.
  static GameWindow& window = *new GameWindow;
  return window;
}

/// Uses everything that needs a screen.
void ShowThings(Game& game) {
  game.Until(
      [] {
        // The window learns of the keyboard only when its events are handled, so each round of the
        // wait pumps them.
        OwnWindow().Pump();
        return OwnWindow().has_keyboard();
      },
      "the game has no keyboard");
  game.Component<OrvaIMEHelper>().EnableMultiLanguagesInput(true, {});
  game.Until([&] { return game.Component<OrvaInputLanguage>().GetInputLanguageCount() > 0; },
             "there is no input method");
  OpenPage(game);
}

void UseEverything(Game& game) {
  game.SignIn();
  UsePlatform(game);
  UseTheStore(game);
  UseTransfers(game);
  if (std::getenv("DISPLAY") != nullptr) ShowThings(game);
  game.PlayFor(std::chrono::seconds(12));  // the download library goes after ten
}

// ---- Figures -----------------------------------------------------------------------------------

/// Runs `game` in a process of its own, and answers the numbers that it returns.
std::vector<double> Play(const std::function<std::vector<double>()>& game) {
  int ends[2];
  Check(pipe(ends) == 0, "there are no pipes");
  // Text still in the buffer would be copied into the child and could be printed twice.
  std::fflush(stdout);
  const pid_t process = fork();
  if (process == 0) {
    const std::vector<double> figures = game();
    const size_t size = figures.size() * sizeof(double);
    // The child must never return into the parent's code. A short write gives status 1. An empty
    // vector writes 0 bytes, which counts as success, and CheckSaves relies on that.
    _exit(write(ends[1], figures.data(), size) == static_cast<ssize_t>(size) ? 0 : 1);
  }
  // While the parent held this end open, the loop below would never see the end of the pipe.
  close(ends[1]);
  std::vector<double> figures;
  for (double figure; read(ends[0], &figure, sizeof figure) == sizeof figure;) {
    figures.push_back(figure);
  }
  close(ends[0]);
  int status = 0;
  waitpid(process, &status, 0);
  // A child killed by a signal has a status other than 0 as well, so a crash while the library
  // stops is also caught.
  Check(status == 0, "a game has failed");
  return figures;
}

double NumberAfter(const std::string& file, const std::string& name) {
  std::ifstream status(file);
  for (std::string line; std::getline(status, line);) {
    // For "VmRSS:   51200 kB" the rest of the line is parsed up to the unit and gives 51200. The
    // name has to begin the line, which keeps "nonvoluntary_ctxt_switches:" from matching
    // "voluntary_ctxt_switches:".
    if (line.starts_with(name)) return std::stod(line.substr(name.size()));
  }
  // Also the answer for a file that can't be opened, such as the status of a thread that ended
  // after it was listed.
  return 0;
}

/// The memory of this process in MB, with pages that it shares with others.
double Memory() { return NumberAfter("/proc/self/status", "VmRSS:") / 1000; }

/// How often each other thread of this process has waited so far.
std::map<std::string, double> Waits() {
  std::map<std::string, double> waits;
  for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
    const std::string thread = task.path().filename();
    // The main thread has the number of the process. It sleeps after each frame in PlayFor, and
    // those waits aren't the library's.
    if (thread == std::to_string(getpid())) continue;
    waits[thread] = NumberAfter(task.path() / "status", "voluntary_ctxt_switches:");
  }
  return waits;
}

double WakeUps(const Game& game, std::chrono::seconds time) {
  const std::map<std::string, double> before = Waits();
  game.PlayFor(time);
  double wake_ups = 0;
  for (const auto& [thread, count] : Waits()) {
    // A thread that is new counts from 0, and one that has ended drops out. With 5 waits of thread
    // 11 before, and 8 of it and 2 of a new thread 12 after, the sum is 3 + 2 = 5.
    wake_ups += count - (before.contains(thread) ? before.at(thread) : 0);
  }
  return wake_ups;
}

double NanosecondsOfAFrame(const Game& game) {
  constexpr int kFrames = 1000;
  double best = 1e9;
  for (int run = 0; run < 200; ++run) {
    // A thousand frames between two readings of the clock make its own cost negligible. A best run
    // of 0.5 ms means 500 ns for a frame.
    best = std::min(best, MillisecondsOf([&] {
                      for (int i = 0; i < kFrames; ++i) game.Frame();
                    }));
  }
  return best * 1e6 / kFrames;
}

// Once set it stays set, and Run turns it into the exit code.
bool is_far_beyond = false;

/// `far` is a value that can't be explained by a busy machine any more.
void Print(const char* name, double value, const char* unit, double limit, double far) {
  // With a limit of 30 and a far value of 1000, 12 gets no remark, 45 is beyond, and 1000 is far
  // beyond. Only the last makes the program fail.
  const char* verdict = value < limit ? "" : value < far ? "  beyond" : "  FAR BEYOND";
  std::printf("%-44s%13.1f %-3s%13.0f %-3s%s\n", name, value, unit, limit, unit, verdict);
  std::fflush(stdout);
  is_far_beyond |= value >= far;
}

/// The processor time of the calling thread, which other processes hardly influence.
double WorkedMilliseconds() {
  timespec now{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return static_cast<double>(now.tv_sec) * 1e3 + static_cast<double>(now.tv_nsec) / 1e6;
}

void MeasureStart() {
  double time = 1e9, work = 1e9;
  for (int run = 0; run < 20; ++run) {
    const std::vector<double> figures = Play([] {
      const double before = WorkedMilliseconds();
      // The game is neither stopped nor deleted, as the child ends right after it.
      const double all = MillisecondsOf([] { new Game; });
      return std::vector{all, WorkedMilliseconds() - before};
    });
    // The two minimums are independent and may come from different runs.
    time = std::min(time, figures[0]);
    work = std::min(work, figures[1]);
  }
  Print("loading and starting", time, "ms", 30, 1000);
  Print("the game's thread works meanwhile", work, "ms", 30, 90);
}

void MeasureIdleGame() {
  const std::vector<double> figures = Play([] {
    if (std::getenv("DISPLAY") != nullptr) OwnWindow();
    // Read after the window exists and before the library is loaded, so the difference below is
    // what the library adds in use.
    const double own_memory = Memory();
    Game& game = *new Game;
    UseEverything(game);
    const double memory = Memory() - own_memory;
    // The wake-ups are counted before the frames are timed, as 200,000 frames in a row are no idle
    // game.
    const double wake_ups = WakeUps(game, std::chrono::seconds(10));
    const double frame = NanosecondsOfAFrame(game);
    game.Stop();
    return std::vector{frame, wake_ups, memory};
  });
  Print("a frame in which nothing happens", figures[0], "ns", 1000, 3000);
  // One wake-up is already beyond, since a value has to be below its limit.
  Print("wake-ups of its threads in 10 s", figures[1], "", 1, 20);
  Print("memory that it adds to the idle game", figures[2], "MB", 25, 40);
}

// ---- Stopping ----------------------------------------------------------------------------------

void Download(Game& game, const std::string& path, int count) {
  for (int i = 0; i < count; ++i) {
    const std::string file = InFolder("file" + std::to_string(i));
    // The last two arguments go through ten different pairs, from 0 and 0 to 4 and 1, and start
    // again at i = 10.
    game.Component<Download_mgr>().download((web + path).c_str(), file.c_str(), kGame,
                                            static_cast<uint32_t>(i % 5), i % 2);
  }
}

void AskForPictures(Game& game, const std::string& path, int count) {
  for (int i = 0; i < count; ++i) {
    game.Component<OrvaUtils>().AsyncGetImageData(web + path, 0, 0, "");
  }
}

void DownloadMuch(Game& game) { Download(game, "/files/100000000/large", 200); }

void WaitForServers(Game& game) {
  Download(game, "/hang", 50);
  AskForPictures(game, "/hang", 50);
}

void UploadMuch(Game& game) {
  for (int i = 0; i < 10; ++i) {
    // 300 MB in all. Nobody waits for the uploads, so they are under way when the game stops.
    MakeWork(game, "work" + std::to_string(i), 30'000'000)->StartSync("");
  }
}

/// The platform's client, which belongs to the same sandbox as this program.
pid_t FindClient() {
  for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
    // Entries of /proc that aren't processes have no such file. Their command stays empty and
    // matches nothing, so stoi below sees only process numbers.
    std::ifstream file(entry.path() / "cmdline");
    const std::string command((std::istreambuf_iterator<char>(file)), {});
    // The second condition picks the client whose command line names the folder beside this
    // library, in case another sandbox is running.
    if (command.find("sandbox/client.py") != std::string::npos &&
        command.find(InFolder("user")) != std::string::npos) {
      return std::stoi(entry.path().filename());
    }
  }
  Check(false, "there is no client");
  return 0;
}

void FillThePipe(Game& game) {
  // A halted client reads nothing, while 10 MB of text are sent its way below. It stays halted
  // when the game has ended, until TimeToStop wakes it.
  kill(FindClient(), SIGSTOP);
  OrvaTextInputWindowOption option;
  option.content = std::string(10'000, 't');
  for (int i = 0; i < 1000; ++i) game.Component<OrvaIMEHelper>().ShowTextInputWindow(option);
}

// SaveMuch and CheckSaves have to agree on this number, on the names and on the size of 10,000,000
// bytes.
constexpr int kSaves = 10;
std::string NameOfSave(int number) { return "large" + std::to_string(number); }

void SaveMuch(Game& game) {
  const std::string content(10'000'000, 's');
  for (int i = 0; i < kSaves; ++i) {
    IOrvaFile* file = game.Component<StorageHvbHelper>().CreateFile(NameOfSave(i), nullptr);
    const OrvaResult result =
        file->AsyncWrite(content.data(), static_cast<uint32_t>(content.size()), "");
    // This tells only that the write was accepted. CheckSaves looks later at what has become of
    // it.
    Check(result == kSuccess, "nothing is saved");
  }
}

void OpenPages(Game& game) {
  // Without a screen this does nothing, and the row then shows a plain stop.
  for (int i = 0; i < 3 && std::getenv("DISPLAY") != nullptr; ++i) OpenPage(game);
}

void HaveNoTimeForEvents(Game& game) {
  AskForPictures(game, "/pictures/title.png", 1000);
  // No frame is fired during the sleep, so the answers pile up.
  std::this_thread::sleep_for(std::chrono::seconds(2));
}

void DoItAll(Game& game) {
  // The pages come first because OpenPage fires frames while it waits, which would hand out the
  // events that are meant to pile up. Nothing after FillThePipe waits for an answer.
  OpenPages(game);
  DownloadMuch(game);
  WaitForServers(game);
  UploadMuch(game);
  HaveNoTimeForEvents(game);
  FillThePipe(game);
  SaveMuch(game);
}

// 50 frames give a load at least half a second to get going. With 0 the game stops at once, so
// that saves are still being written and events still wait.
constexpr struct {
  const char* name;
  void (*begin)(Game&);
  int frames;  // until it stops
} kLoads[] = {{"stopping with nothing to do", [](Game&) {}, 50},
              {"while it downloads 200 files", DownloadMuch, 50},
              {"while servers hang", WaitForServers, 50},
              {"while it uploads 10 works", UploadMuch, 50},
              {"while the client reads nothing", FillThePipe, 50},
              {"while it writes saves", SaveMuch, 0},
              {"while pages are open", OpenPages, 0},
              {"while 1000 events wait", HaveNoTimeForEvents, 0},
              {"while all of this happens", DoItAll, 0}};

double TimeToStop(void (*begin)(Game&), int frames) {
  const double time = Play([=] {
    Game& game = *new Game;
    game.SignIn();
    begin(game);
    for (int i = 0; i < frames; ++i) {
      game.Frame();
      std::this_thread::sleep_for(milliseconds(10));
    }
    // Only Stop is timed, not the load or the frames before it.
    return std::vector{MillisecondsOf([&] { game.Stop(); })};
  })[0];
  // Done after each load, as a client that isn't halted takes no notice of it. It has to be the
  // parent's task, since the game's process is gone.
  kill(FindClient(), SIGCONT);
  return time;
}

/// Checks the saves whose writes had succeeded before the game stopped.
void CheckSaves() {
  // A new process knows nothing of the old one's memory, so it finds only what was really stored.
  // The size is compared, not the content.
  Play([] {
    Game& game = *new Game;
    game.SignIn();
    for (int i = 0; i < kSaves; ++i) {
      IOrvaFile* file = game.Component<StorageHvbHelper>().OpenFile(NameOfSave(i), nullptr);
      Check(file != nullptr && file->GetSize() == 10'000'000, "a save is lost");
    }
    game.Stop();
    return std::vector<double>();
  });
}

void MeasureStop() {
  for (const auto& load : kLoads) {
    Print(load.name, TimeToStop(load.begin, load.frames), "ms", 1000, 5000);
    // DoItAll writes the same saves, but only the load that does nothing else is checked.
    if (load.begin == SaveMuch) CheckSaves();
  }
}

int Run() {
  // 17 is the width of a number, a space and a unit in Print: 13 + 1 + 3.
  std::printf("\n%-44s%17s%17s\n", "", "library", "limit");
  MeasureStart();
  MeasureIdleGame();
  MeasureStop();
  return is_far_beyond ? 1 : 0;
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  if (argc == 3) {
    pelmo::library = argv[1];
    pelmo::web = argv[2];
    return pelmo::Run();
  }
  // execl returns only if it fails, so the lines after it are the error path. The two words in
  // braces stand where the library and the web address belong.
  execl(ORVA_TREE "/sandbox/with_input_method.sh", "with_input_method.sh", "/usr/bin/python3",
        ORVA_TREE "/sandbox/local_platform.py", "--library", ORVA_LIBRARY, "--", argv[0],
        "{library}", "{web}", nullptr);
  std::perror("cost_bench");
  return 1;
}
