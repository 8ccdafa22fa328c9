// A small game: its player signs in, the platform tells it a few things, and it says what happens.
//
//   game LIBRARY PICTURE_ADDRESS MUSIC_ADDRESS HANGING_ADDRESS
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <string>
#include <thread>

#include "orva/dlc.h"
#include "orva/download.h"
#include "orva/load.h"
#include "orva/payment.h"
#include "orva/platform.h"
#include "orva/space_work.h"
#include "orva/utils.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr pelmo::OrvaGameID kGameId = 2000123;

// Set before `main` runs, so the times that `Say` prints count from the start of the process.
const Clock::time_point start = Clock::now();

template <typename... Args>
void Say(const char* format, Args... args) {
  double seconds = std::chrono::duration<double>(Clock::now() - start).count();
  std::printf("%7.3f s  ", seconds);
  std::printf(format, args...);
  std::printf("\n");
  // Output to a pipe is buffered in blocks. The flush shows each line when it happens and keeps it
  // if the game dies later.
  std::fflush(stdout);
}

/// The game's main loop.
bool PumpUntil(const pelmo::OrvaLibrary& orva, const std::function<bool()>& done) {
  // One minute covers the whole wait, including the time a player takes to sign in.
  auto end = Clock::now() + std::chrono::minutes(1);
  // `done` is asked before the clock, so an answer that arrives in the very last round still
  // counts, even if the minute is over by then.
  while (!done()) {
    if (Clock::now() > end) return false;
    orva.FireEvents();
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return true;
}

/// What a question to the platform brings.
template <class Event>
class Answer final : public pelmo::IOrvaEvent {
 public:
  // Registers the plain address of this object under the id that `Event` itself names. An `Answer`
  // must therefore stay where it is, and must not outlive `orva`, which the destructor uses to
  // unregister it.
  explicit Answer(const pelmo::OrvaLibrary& orva) : orva_(orva) {
    orva_.RegisterEvent(event_.GetEventId(), this);
  }
  ~Answer() { orva_.UnregisterEvent(event_.GetEventId(), this); }

  void OnOrvaEvent(std::uint32_t, pelmo::EventBase* event) override {
    // The cast holds because this object is registered for the id of `Event` alone. The event is
    // copied, since `To` hands it out after this call has returned.
    event_ = *static_cast<Event*>(event);
    has_come_ = true;
  }

  /// `asked` is what the question returned. Null when it failed.
  const Event* To(
      pelmo::OrvaResult asked, const std::function<void()>& each_frame = [] {}) {
    // Forgets an earlier answer, so that a second question through the same object waits for its
    // own.
    has_come_ = false;
    const auto frame = [&] {
      // Runs before the flag is looked at, so it is called once more after the event has come.
      each_frame();
      return has_come_;
    };
    // A refused question pumps no frames at all. A refusal, a timeout and an event that reports a
    // failure all end as null. Otherwise the pointer leads into this object: it is good while the
    // `Answer` lives, and the next event overwrites what it shows.
    const bool succeeded =
        asked == pelmo::kSuccess && PumpUntil(orva_, frame) && event_.result == pelmo::kSuccess;
    return succeeded ? &event_ : nullptr;
  }

 private:
  const pelmo::OrvaLibrary& orva_;
  Event event_;
  bool has_come_ = false;
};

/// Uploads or fetches a work, and says how far it is.
bool Sync(const pelmo::OrvaLibrary& orva, pelmo::IOrvaSpaceWork& work, const char* what) {
  int told = 0;
  const auto say_progress = [&] {
    pelmo::OrvaSpaceWorkSyncProgress now;
    work.GetSyncProgress(&now);
    // Progress is a fraction of 1, and the cast rounds down: 0.249 gives 24.
    const int percent = static_cast<int>(now.progress * 100);
    // Speaks only after another 25 points. With 10, 30, 52, 60 and 80 it says 30 and 60: after 30
    // it waits for 55, and after 60 for 85.
    if (now.state == pelmo::kOrvaSpaceWorkSyncStateIdle || percent < told + 25) return;
    told = percent;
    Say("%s, %d %%", what, percent);
  };
  // Must exist before `StartSync` is called in the next statement, so that the end of the transfer
  // finds a listener.
  Answer<pelmo::SyncSpaceWorkResult> end(orva);
  return end.To(work.StartSync(""), say_progress) != nullptr;
}

/// The player shares a picture. Then it is fetched, as it would be on another machine.
bool SharePicture(const pelmo::OrvaLibrary& orva, pelmo::OrvaID player) {
  auto* works = orva.Component<pelmo::UserSpaceBaseHelper>();
  pelmo::UserSpaceRequiredDatas who;
  who.orva_id = player;
  who.game_id = kGameId;

  // The process id keeps the folders of two games that run at the same time apart.
  const auto folder =
      std::filesystem::temp_directory_path() / ("orva-example-" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  // The header promises 2000 x 1500 pixels of three bytes, which makes the 9,000,000 bytes that
  // follow. The temporary stream closes at the end of the statement, so the file is complete
  // before the work takes the folder.
  std::ofstream(folder / "lake.ppm") << "P6 2000 1500 255\n" << std::string(9'000'000, 'l');
  pelmo::IOrvaSpaceWork* work = works->CreateSpaceWork(who, pelmo::kOrvaSpaceWorkTypeScreenShot);
  work->SetName("At the lake");
  work->SetVersion("1.0");
  work->SetContentFromFolder(folder.c_str());
  // The result is kept rather than returned at once, so that the work is released and the folder
  // removed after a failure too. The folder has to stay until `Sync` returns, because the upload
  // may read from it.
  const bool is_shared = Sync(orva, *work, "Uploading a picture");
  work->Release();
  std::filesystem::remove_all(folder);
  if (!is_shared) return false;

  pelmo::OrvaSpaceWorkFilter filter;
  filter.creator_ids.PushBack(player);
  Answer<pelmo::AsyncQuerySpaceWorksResult> list(orva);
  const auto* own = list.To(works->AsyncQuerySpaceWorks(
      who, filter, 0, 10, pelmo::kOrvaSpaceWorkOrderByLastUpdateTime, {}, ""));
  // A query can succeed and still find nothing, and the first descriptor is used below. `own`
  // points into `list`, which must live until the work is opened.
  if (own == nullptr || own->descriptors.empty()) return false;
  Say("Your works begin with \"%s\"", own->descriptors[0].name.text());

  work = works->OpenSpaceWork(who, own->descriptors[0].id);
  const bool is_here = Sync(orva, *work, "Fetching it");
  pelmo::OrvaBaseString place;
  // Asked before `Release`, after which `work` must not be used. The text in `place` is our own
  // and stays.
  work->GetWorkLocalFolder(&place);
  work->Release();
  if (is_here) Say("It lies in %s", place.text());
  return is_here;
}

/// What comes of an order.
class Order final : public pelmo::IOrvaCallResult {
 public:
  void OnOrvaCallResult(std::uint32_t, void* response, std::uint32_t) override {
    // The cast relies on `Place` adding this object for `kOrvaPayProductResponse` only. The
    // response is copied because `Place` reads it later.
    response_ = *static_cast<pelmo::OrvaPayProductResponse*>(response);
    has_come_ = true;
  }

  /// How to pay for the goods. Empty when they cannot be had.
  std::string Place(const pelmo::OrvaLibrary& orva, std::uint32_t goods, std::int32_t count) {
    pelmo::OrvaPayProductRequest request;
    request.game_id = kGameId;
    request.goods_id = goods;
    request.goods_num = count;
    // The tag ties the answer to this request. It is known only once the request is sent, so the
    // listener is added second, but still before `PumpUntil` fires events.
    std::uint32_t tag = orva.Component<pelmo::OrvaPayment>()->SendPayGoodsRequest(request);
    auto* answers = orva.Component<pelmo::CallbackMgr>();
    answers->AddCallResult(pelmo::kOrvaPayProductResponse, this, tag);
    // An order without an answer within the minute looks the same to the caller as one that was
    // refused.
    bool succeeded = PumpUntil(orva, [this] { return has_come_; }) && response_.result == 0;
    return succeeded ? response_.url_params.text() : "";
  }

 private:
  pelmo::OrvaPayProductResponse response_;
  bool has_come_ = false;
};

/// Where the first map that the platform sells is now. Empty when it cannot be had.
std::string InstallMap(const pelmo::OrvaLibrary& orva, pelmo::OrvaDlcInfo* map) {
  auto* content = orva.Component<pelmo::OrvaDlcHelper>();
  pelmo::OrvaDlcInitInfo init;
  init.game_id = kGameId;
  content->Initialize(&init);
  // Both listeners are in place before the first question, and each waits for its own kind of
  // event.
  Answer<pelmo::CheckAllDlcsStateReadyResult> list(orva);
  Answer<pelmo::DlcInstallFinished> installation(orva);
  pelmo::OrvaBaseString folder;
  // Each step needs the one before it: the list must be ready before entry 0 can be read, its
  // `dlc_id` is needed to install it, and only an installed map has a folder. The first failure
  // skips the rest, though `map` may already be filled by then.
  bool installed = list.To(content->AsyncCheckAllDlcsStateReady("")) &&
                   content->GetDlcInfo(0, map) &&
                   installation.To(content->AsyncInstallDlc(map->dlc_id, "") ? pelmo::kSuccess
                                                                             : pelmo::kFailure) &&
                   content->IsDlcInstalled(map->dlc_id, &folder);
  return installed ? folder.text() : "";
}

// One transfer and its listener. `OnDownloadResult` doesn't look at which task it is told about,
// so a second download at the same time could end this one.
class Download final : public pelmo::IDownload_mgr_event {
 public:
  /// How many bytes came; 0 when it failed.
  static std::uint64_t Fetch(const pelmo::OrvaLibrary& orva, const char* address,
                             const std::string& file) {
    auto download = std::make_shared<Download>();
    auto* downloads = orva.Component<pelmo::Download_mgr>();
    downloads->RegisterEventHandler(download);
    // Without a task no event is to be expected, so the wait is skipped and the answer is 0.
    bool begun =
        downloads->download(address, file.c_str(), kGameId, 0, 0) != pelmo::kNoDownloadTask;
    return begun && PumpUntil(orva, [&] { return download->has_ended_; }) ? download->bytes_ : 0;
  }

 private:
  void OnDownloadResult(std::uint32_t, pelmo::OrvaGameID, const pelmo::OrvaBaseString&,
                        const pelmo::OrvaBaseString&, std::uint32_t result, bool, std::uint64_t,
                        std::uint64_t total_bytes) override {
    // Stays 0 after a failure, so a failed transfer and an empty file look alike to the caller.
    if (result == 0) bytes_ = total_bytes;
    // Set after a failure too; otherwise `Fetch` would wait out the whole minute.
    has_ended_ = true;
  }

  std::uint64_t bytes_ = 0;
  bool has_ended_ = false;
};

int Fail(const char* what) {
  std::fprintf(stderr, "The game ends early: %s\n", what);
  return 1;
}

}  // namespace

int main(int argc, char** argv) {
  // Four arguments and the program's own name make five.
  if (argc != 5) {
    return Fail("usage: game LIBRARY PICTURE_ADDRESS MUSIC_ADDRESS HANGING_ADDRESS");
  }
  const char* picture_address = argv[2];
  const char* music_address = argv[3];
  const char* hanging_address = argv[4];

  // Declared before the `Answer` objects, so it is destroyed after them: their destructors still
  // call it.
  pelmo::OrvaLibrary orva(argv[1]);
  if (!orva) return Fail(dlerror());
  pelmo::OrvaBaseString version;
  orva.GetSdkVersion(&version, nullptr);
  Say("Loaded the library, version %s", version.text());

  pelmo::OrvaArray<pelmo::OrvaBaseString> arguments;
  arguments.PushBack("--orva_dev_mode");
  if (!orva.Initialize(kGameId, arguments)) return Fail("the library does not start");
  Say("Started as game %llu", static_cast<unsigned long long>(kGameId));

  pelmo::IOrvaLoginHelper* login = orva.PlatformFactory()->LoginHelper();
  Say("Asking the player to sign in, in a window");
  Answer<pelmo::OrvaLoginResult> sign_in(orva);
  if (!sign_in.To(login->AsyncPelmoLogin(0, ""))) return Fail("nobody signs in");
  pelmo::OrvaLoggedUserInfo player;
  if (login->GetLoggedUserInfo(&player) != pelmo::kSuccess) return Fail("the player has no name");
  Say("Hello, %s!", player.nickname.text());

  pelmo::IOrvaGameHelper* games = orva.PlatformFactory()->GameHelper();
  Answer<pelmo::OrvaQueryPlayerGameListResult> list(orva);
  const auto* owned = list.To(games->AsyncQueryPlayerGameList(""));
  if (!owned) return Fail("no list of games came");
  pelmo::OrvaArray<pelmo::OrvaGameID> ids;
  // The second question takes only ids, so they are copied out of the first answer.
  for (const pelmo::OrvaGameOwnership& game : owned->game_list) ids.PushBack(game.game_id);
  Answer<pelmo::OrvaQueryGameInfoResult> infos(orva);
  const auto* described = infos.To(games->AsyncQueryGameInfo(ids, ""));
  if (!described) return Fail("no names of games came");
  for (const pelmo::OrvaGameInfo& game : described->game_infos) {
    Say("You also have \"%s\"", game.game_name.text());
  }

  if (!SharePicture(orva, player.orva_id)) return Fail("the picture is not shared");

  pelmo::IOrvaPlatformUtils* platform = orva.PlatformFactory()->PlatformUtils();
  Answer<pelmo::OrvaPlatformGetAuthenticatedURLResult> address(orva);
  const auto* shop = address.To(platform->AsyncGetAuthenticatedURL(0, ""));
  if (!shop) return Fail("the shop has no address");
  Say("The shop opens for you at %s", shop->authenticated_url.text());
  // The temporary `Order` lives until the end of this statement, long enough for `Place` to wait,
  // and the text it returns is a copy.
  std::string payment = Order().Place(orva, 1002, 2);
  if (payment.empty()) return Fail("nobody sells lanterns");
  Say("Ordered two lanterns, to be paid with %s", payment.c_str());

  pelmo::OrvaDlcInfo map;
  std::string map_folder = InstallMap(orva, &map);
  if (map_folder.empty()) return Fail("no map can be installed");
  Say("Installed the map \"%s\"", map.name.text());
  // The file goes into the folder of the map, so the map has to be installed first.
  std::uint64_t bytes = Download::Fetch(orva, music_address, map_folder + "/music");
  if (bytes == 0) return Fail("no music came");
  Say("Downloaded its music, %llu bytes", static_cast<unsigned long long>(bytes));

  Answer<pelmo::OrvaPlatformDirtyWordsFilterSetupResult> words(orva);
  // The filter needs its words, so this must succeed before `DirtyWordsFilter` is asked.
  if (!words.To(platform->AsyncSetupDirtyWordsFilter(""))) return Fail("no words came");
  pelmo::OrvaDirtyWordsCheckResult line;
  if (platform->DirtyWordsFilter("What the H E C K is this?", true, &line) != pelmo::kSuccess) {
    return Fail("the chat is not filtered");
  }
  Say("In the chat: %s", line.replace_string.text());

  pelmo::IOrvaUtils* utils = orva.Component<pelmo::OrvaUtils>();
  Answer<pelmo::OrvaGetImageDataResult> image(orva);
  const auto* picture = image.To(utils->AsyncGetImageData(picture_address, 64, 48, ""));
  if (!picture) return Fail("no picture came");
  Say("The title screen in small: %u x %u pixels, %u bytes", picture->width, picture->height,
      picture->pixels.count());

  Say("Asking for a picture that never comes, and stopping meanwhile");
  // Nobody waits for this answer: the request is left open on purpose, so that `Finalize` has to
  // end with a transfer under way.
  utils->AsyncGetImageData(hanging_address, 0, 0, "");
  orva.FireEvents();
  // Gives the request time to get going before the library is stopped.
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  auto before = Clock::now();
  orva.Finalize();
  double seconds = std::chrono::duration<double>(Clock::now() - before).count();
  Say("Stopped within %.3f seconds", seconds);
  // Only the time within `Finalize` counts. Three seconds or more make the exit code 1, so a
  // script can notice a slow stop.
  return seconds < 3 ? 0 : Fail("the library took too long to stop");
}
