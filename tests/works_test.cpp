// A game whose player makes works, shares them, and fetches them again.
//
//   works_test LIBRARY FOLDER_OF_THE_PLATFORM WEB GAME
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <string>
#include <thread>

#include "http/http_client.h"
#include "orva/load.h"
#include "orva/space_work.h"

namespace pelmo {
namespace {

namespace fs = std::filesystem;

// Plays a game in one process with one instance of the library, while the sandbox misbehaves on
// demand. The fixture starts the library once for the suite, and a new fixture object per test
// listens to the events, counts them and keeps the latest list and sync result. A test starts an
// operation, pumps the library until the event has come, and then looks at the work, the files on
// disk, the client's log or the sandbox's pages. Works, faults and the review setting outlast a
// test, so order matters: the listing of screenshots expects a single work, and the last test
// finalizes the library.
OrvaGameID game;
std::string library_path, platform_folder, web;

std::string ReadFile(const fs::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

/// How the platform's servers misbehave from now on; see sandbox/service/control.py.
void SetFaults(const std::string& faults) {
  HttpClientResponse response;
  OrvaHttpClient::Instance().PerformHttpRequest(
      {.type = HttpClientRequest::kPost, .url = web + "/sandbox/faults", .body = faults},
      &response);
  // Ends only this function when it fails; the calling test goes on with the failure recorded.
  ASSERT_TRUE(response.IsSuccess());
}

/// Whether a page of the sandbox answers; see sandbox/service/control.py.
bool Ask(const std::string& page) {
  // Failure is an ordinary answer here and is not asserted, so tests can poll a page or expect a
  // refusal.
  HttpClientResponse response;
  OrvaHttpClient::Instance().PerformHttpRequest(
      {.type = HttpClientRequest::kGet, .url = web + "/sandbox/" + page}, &response);
  return response.IsSuccess();
}

struct WorkRelease {
  // Works are given back through `Release` and not deleted, so `Work` needs this deleter.
  void operator()(IOrvaSpaceWork* work) const { work->Release(); }
};
using Work = std::unique_ptr<IOrvaSpaceWork, WorkRelease>;

class WorksTest : public testing::Test, public IOrvaEvent {
 protected:
  /// One game for all tests: a process starts the library once.
  static void SetUpTestSuite() {
    orva_ = new OrvaLibrary(library_path.c_str());
    ASSERT_TRUE(*orva_) << dlerror();
    OrvaArray<OrvaBaseString> arguments;
    arguments.PushBack("--orva_dev_mode");  // until the program is signed
    ASSERT_TRUE(orva_->Initialize(game, arguments));
    OrvaLoggedUserInfo player;
    // The player may not be known right after `Initialize`. `who_` is filled only once this has
    // succeeded, and the tests pass it to the service.
    ASSERT_TRUE(PumpUntil([&] {
      return orva_->PlatformFactory()->LoginHelper()->GetLoggedUserInfo(&player) == kSuccess;
    }));
    who_.orva_id = player.orva_id;
    who_.game_id = game;
  }
  static void TearDownTestSuite() { orva_->Finalize(); }

  // gtest makes a new object for each test, so the counters start at 0 and the listener is a
  // different one each time.
  WorksTest() {
    for (std::uint32_t event : kEvents) {
      orva_->RegisterEvent(event, this);
    }
  }
  // The library must not keep a pointer to a listener that is about to be gone.
  ~WorksTest() override {
    for (std::uint32_t event : kEvents) {
      orva_->UnregisterEvent(event, this);
    }
  }

  static constexpr std::uint32_t kEvents[] = {kAsyncQuerySpaceWorksResult,
                                              kAsyncUpdateMetadataResult, kSyncSpaceWorkResult};

  // Tests `done` before the first `FireEvents`, so a condition that already holds returns true
  // without delivering an event. False means that 60 seconds went by.
  static bool PumpUntil(const std::function<bool()>& done) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (!done()) {
      if (std::chrono::steady_clock::now() > end) return false;
      orva_->FireEvents();
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return true;
  }

  // The event number tells which type `base` really has, so each cast must match its number. The
  // results are copied to outlast the call; a metadata update is only counted.
  void OnOrvaEvent(std::uint32_t event, EventBase* base) override {
    if (event == kSyncSpaceWorkResult) {
      sync_ = static_cast<SyncSpaceWorkResult&>(*base);
    } else if (event == kAsyncQuerySpaceWorksResult) {
      list_ = static_cast<AsyncQuerySpaceWorksResult&>(*base);
    }
    ++events_;
  }
  bool HasEvent() const { return events_ > seen_; }
  // Waits for one event more than were awaited so far. `seen_` grows even when time runs out, so a
  // late event counts for the wait that missed it and not for the next one.
  bool AwaitEvent() {
    const bool came = PumpUntil([this] { return HasEvent(); });
    ++seen_;
    return came;
  }

  static UserSpaceBaseHelper& Service() { return *orva_->Component<UserSpaceBaseHelper>(); }

  /// What a synchronisation brings.
  OrvaResult Sync(IOrvaSpaceWork& work) {
    // The length is given because the text has a zero byte after `any`: 3 + 1 + 5 = 9. Without it
    // the view would end after 3 bytes and the test would not show that later ones survive.
    constexpr std::string_view kUserData("any\0bytes", 9);
    const OrvaResult started = work.StartSync(kUserData);
    // A refusal on the spot brings no event to wait for. Callers get either kind of failure in the
    // same way.
    if (started != kSuccess) return started;
    EXPECT_TRUE(AwaitEvent());
    EXPECT_EQ(sync_.user_data, kUserData);
    // `AwaitEvent` takes whichever event is next, so number and user data make sure that it
    // belongs to this work.
    EXPECT_EQ(sync_.space_work_id, work.GetSpaceWorkID());
    return sync_.result;
  }

  /// The same, of one that is cancelled when its first bytes have gone over.
  OrvaResult Cancel(IOrvaSpaceWork& work, EnumOrvaSpaceWorkSyncState direction) {
    // The caller sets a fault that slows the transfer first, or it could be over before it is
    // cancelled.
    EXPECT_EQ(work.StartSync("sync"), kSuccess);
    OrvaSpaceWorkSyncProgress progress;
    EXPECT_TRUE(PumpUntil([&] {
      work.GetSyncProgress(&progress);
      // `HasEvent` ends the wait when the sync finishes or fails before a byte is counted; the
      // checks below then report it.
      return progress.finished_bytes > 0 || HasEvent();
    }));
    EXPECT_EQ(progress.state, direction);
    EXPECT_LT(progress.progress, 1);
    EXPECT_EQ(work.CancelSync(), kSuccess);
    EXPECT_TRUE(AwaitEvent());
    // `CancelSync` only says that the request was taken. How the sync ended comes with its event.
    return sync_.result;
  }

  /// A new one, with what is to be uploaded.
  static Work Make(EnumOrvaSpaceWorkType type, const std::string& name,
                   const std::string& content) {
    // The name serves as folder name too, so tests use different names to keep their contents
    // apart.
    const fs::path folder = platform_folder + "/" + name;
    fs::create_directories(folder);
    std::ofstream(folder / "file", std::ios::binary) << content;
    Work work(Service().CreateSpaceWork(who_, type));
    work->SetName(name);
    SetContent(*work, "1.0", folder);
    return work;
  }
  static void SetContent(IOrvaSpaceWork& work, const char* version, const fs::path& folder) {
    work.SetVersion(version);
    work.SetContentFromFolder(folder.string());
  }

  /// The player's works of a type, which are known from then on.
  OrvaArray<OrvaSpaceWorkDescriptor> List(EnumOrvaSpaceWorkType type) {
    OrvaSpaceWorkFilter filter;
    filter.creator_ids.PushBack(who_.orva_id);
    filter.types.PushBack(type);
    OrvaQueryWorkFileOptions options;
    options.with_url = true;
    EXPECT_EQ(Service().AsyncQuerySpaceWorks(who_, filter, 0, 10, kOrvaSpaceWorkOrderByCreateTime,
                                             options, "mine"),
              kSuccess);
    EXPECT_TRUE(AwaitEvent());
    EXPECT_EQ(list_.result, kSuccess);
    EXPECT_EQ(list_.user_data, "mine");
    return list_.descriptors;
  }

  static bool ClientHears(const std::string& text) {
    // Reads the whole log again on each try, so a text that was written before the call is found
    // as well.
    return PumpUntil(
        [&] { return ReadFile(platform_folder + "/client.log").find(text) != std::string::npos; });
  }

  static inline OrvaLibrary* orva_ = nullptr;
  static inline UserSpaceRequiredDatas who_;
  int events_ = 0, seen_ = 0;
  AsyncQuerySpaceWorksResult list_;
  SyncSpaceWorkResult sync_;
};

TEST_F(WorksTest, AreUploadedListedAndFetched) {
  const Work made = Make(kOrvaSpaceWorkTypeScreenShot, "At the lake", "water");
  const std::string picture = platform_folder + "/preview.png";
  std::ofstream(picture) << "a small lake";
  made->SetPreviewImage(picture);
  made->SetDescription("In the morning");
  made->SetMetadata("colour", "blue");
  ASSERT_EQ(Sync(*made), kSuccess);

  const auto works = List(kOrvaSpaceWorkTypeScreenShot);
  // Holds because no earlier test makes a work of this type; the large and short uploads below use
  // another one.
  ASSERT_EQ(works.count(), 1u);
  EXPECT_EQ(works[0].id, made->GetSpaceWorkID());
  EXPECT_EQ(works[0].name, "At the lake");
  const std::string number = std::to_string(works[0].id);
  EXPECT_EQ(works[0].url, "https://works.test/2000123/" + number);

  // Opened by its number and left unchanged, so this sync downloads what the first one uploaded.
  const Work fetched(Service().OpenSpaceWork(who_, works[0].id));
  ASSERT_EQ(Sync(*fetched), kSuccess);
  EXPECT_EQ(fetched->GetSpaceWorkState(), kOrvaSpaceWorkStateInstalled);
  OrvaBaseString folder;
  fetched->GetWorkLocalFolder(&folder);
  // The client has said where the player's things are.
  EXPECT_EQ(folder,
            platform_folder + "/user/700001/2000123/user_space/" + number + "/formal/content/");
  // The folder ends with a slash, as the path expected above shows, so the name is simply
  // appended.
  EXPECT_EQ(ReadFile(folder.text() + std::string("file")), "water");
  OrvaBaseString text;
  fetched->GetPreviewImage(&text);
  EXPECT_EQ(ReadFile(text.text()), "a small lake");

  UpdateMetadataOptions options;
  // Asks for the key and value pairs as well, which are read back below as `colour`.
  options.with_metadatas = true;
  fetched->SetUpdateMetadataOptions(options);
  ASSERT_EQ(fetched->AsyncUpdateMetadata(""), kSuccess);
  ASSERT_TRUE(AwaitEvent());
  fetched->GetDescription(&text);
  EXPECT_EQ(text, "In the morning");
  fetched->GetMetadata("colour", &text);
  EXPECT_EQ(text, "blue");
}

TEST_F(WorksTest, HaveNothingLeftOfWhatWasRemoved) {
  const Work work = Make(kOrvaSpaceWorkTypeRefundScreenShot, "bare", "ground");
  const std::string picture = platform_folder + "/removed.png";
  std::ofstream(picture) << "a tree";
  OrvaArray<OrvaBaseString> tags, pictures;
  tags.PushBack("green");
  pictures.PushBack(picture);
  OrvaArray<OrvaSpaceWorkID> works;
  works.PushBack(4001);
  // Takes the arrays by reference, so the second call, after they were emptied, sends empty lists.
  const auto set = [&] {
    work->SetTags(tags);
    work->SetAdditionalPreviews(pictures);
    work->SetAssociatedSpaceWorks(works);
  };
  const auto count = [&] {
    OrvaArray<OrvaBaseString> texts;
    work->GetTags(&texts);
    // Adds to the tags in the same array: the 3 expected below is one tag, one picture and one
    // associated work.
    work->GetAdditionalPreviewUrls(&texts);
    OrvaArray<OrvaSpaceWorkID> others;
    work->GetAssociatedSpaceWorks(&others);
    return texts.count() + others.count();
  };
  OrvaBaseString url;
  // The later call wins: a picture set after the removal has to arrive.
  work->RemovePreviewImage();
  work->SetPreviewImage(picture);  // the player has thought again
  set();
  ASSERT_EQ(Sync(*work), kSuccess);
  EXPECT_EQ(count(), 3u);
  EXPECT_EQ(work->GetPreviewUrl(&url, 50), kSuccess);

  tags = pictures = {};
  works = {};
  work->RemovePreviewImage();
  set();
  ASSERT_EQ(Sync(*work), kSuccess);
  EXPECT_EQ(count(), 0u);
  EXPECT_EQ(work->GetPreviewUrl(&url, 50), kFailure);
  ASSERT_EQ(work->AsyncUpdateMetadata(""), kSuccess);
  ASSERT_TRUE(AwaitEvent());
  // Counted once more after asking the platform, so the zeros are not just what the work itself
  // remembered.
  EXPECT_EQ(count(), 0u);
}

TEST_F(WorksTest, CanBeCancelledInBothDirectionsAndBegunAgain) {
  const std::string content(3 << 20, 'x');
  const Work work = Make(kOrvaSpaceWorkTypeRefundScreenShot, "large", content);
  std::ofstream(platform_folder + "/large/file.part") << "as browsers leave them";
  SetFaults(R"([{"do": "delay", "seconds": 30, "op": "upload_slice_data", "after": 1}])");
  EXPECT_EQ(Cancel(*work, kOrvaSpaceWorkSyncStateUploading), kErrorUserSpaceUserCancelSync);
  SetFaults("[]");
  // Neither version nor content is set again: the cancelled work must still know what it was to
  // upload. Being uploaded, it downloads in the next sync.
  ASSERT_EQ(Sync(*work), kSuccess);

  SetFaults(R"([{"do": "slow", "speed": 100000, "path": "/content_"}])");
  EXPECT_EQ(Cancel(*work, kOrvaSpaceWorkSyncStateDownloading), kErrorUserSpaceUserCancelSync);
  EXPECT_EQ(work->GetSpaceWorkState(), kOrvaSpaceWorkStateNotInstalled);
  // The question mark ends the name, so the rule meets `file` but not `file.part`.
  SetFaults(R"([{"do": "slow", "speed": 10000000, "path": "/file?"}])");  // the other one is faster
  ASSERT_EQ(work->StartSync("cancelled"), kSuccess);
  // Asked again until the cancelling is accepted. `PumpUntil` returns at that moment without
  // firing events, so the next `StartSync` comes before the end of the first sync has been
  // delivered.
  ASSERT_TRUE(PumpUntil([&] { return work->CancelSync() == kSuccess; }));
  ASSERT_EQ(work->StartSync("begins when the other one has ended"), kSuccess);
  // One sync is ending and one is waiting behind it; there is no room for a third.
  EXPECT_EQ(work->StartSync("refused"), kErrorUserSpaceSpaceWorkAlreadySyncing);
  EXPECT_TRUE(AwaitEvent());
  EXPECT_EQ(sync_.result, kErrorUserSpaceUserCancelSync);
  EXPECT_TRUE(AwaitEvent());
  // The events come in the order of the starts, first the cancelled sync and then the one that
  // waited.
  EXPECT_EQ(sync_.result, kSuccess);
  SetFaults("[]");
  OrvaBaseString folder;
  work->GetWorkLocalFolder(&folder);
  // `EXPECT_EQ` would print 3 MiB twice if they differed.
  EXPECT_TRUE(ReadFile(folder.text() + std::string("file")) == content);
}

TEST_F(WorksTest, AreUploadedBesideOneThatTakesLong) {
  const Work large = Make(kOrvaSpaceWorkTypeRefundScreenShot, "endless", std::string(3 << 20, 'x'));
  SetFaults(R"([{"do": "delay", "seconds": 30, "op": "upload_slice_data"}])");
  ASSERT_EQ(large->StartSync("endless"), kSuccess);
  for (const char* name : {"first", "second", "third"}) {
    // The temporary work lives until the end of the statement, so it is released only after its
    // sync. Were the endless one to end meanwhile, its user data would not match in `Sync`.
    EXPECT_EQ(Sync(*Make(kOrvaSpaceWorkTypeRefundScreenShot, name, "short")), kSuccess);
  }
  large->CancelSync();
  // The cancelled sync still sends an event, which is taken here while `large` exists.
  EXPECT_TRUE(AwaitEvent());
  SetFaults("[]");
}

TEST_F(WorksTest, OfTypeGameInternalStayPublic) {
  constexpr auto kOnlyPublic = static_cast<OrvaResult>(1022042);
  const Work made = Make(kOrvaSpaceWorkTypeGameInternal, "map", "hills");
  // Nothing has set the share level yet, and that is already refused. After the change to public
  // the same work goes through.
  EXPECT_EQ(Sync(*made), kOnlyPublic);
  made->SetVersion("1.0");
  made->SetShareLevel(kOrvaSpaceWorkShareLevelPublic);
  ASSERT_EQ(Sync(*made), kSuccess);
  // Opened anew to show that a work already uploaded cannot be made private later either.
  const Work opened(Service().OpenSpaceWork(who_, made->GetSpaceWorkID()));
  opened->SetShareLevel(kOrvaSpaceWorkShareLevelPrivate);
  EXPECT_EQ(Sync(*opened), kOnlyPublic);
}

TEST_F(WorksTest, OfTypeModAreLeftToTheClient) {
  const Work mod = Make(kOrvaSpaceWorkTypeMod, "mod", "rules");
  mod->SetShareLevel(kOrvaSpaceWorkShareLevelPublic);
  // Holds the first sync for a moment, so that the second `StartSync` surely finds it running.
  SetFaults(R"([{"do": "delay", "seconds": 1, "path": "CreateSpaceWork"}])");
  ASSERT_EQ(mod->StartSync("sync"), kSuccess);
  EXPECT_EQ(mod->StartSync("again"), kErrorUserSpaceSpaceWorkAlreadySyncing);
  ASSERT_TRUE(AwaitEvent());
  ASSERT_EQ(sync_.result, kSuccess);
  SetFaults("[]");
  const std::string id = std::to_string(mod->GetSpaceWorkID());
  const std::string of_game = R"("game_id": )" + std::to_string(game) + ", ";
  EXPECT_TRUE(ClientHears(R"("show_userspace_tips": {)" + of_game + R"("sw_id": )" + id));
  ASSERT_TRUE(Ask("review?last=0"));
  // Another player's subscription is accepted only some time after the review has ended, so it is
  // tried again and again.
  EXPECT_TRUE(PumpUntil([&] { return Ask("subscribe?player=700004&number=" + id); }))
      << "the client has not confirmed that the mod is public";

  ASSERT_EQ(List(kOrvaSpaceWorkTypeMod).count(), 1u);
  EXPECT_EQ(mod->StartSync(""), kSuccess);
  EXPECT_TRUE(ClientHears(R"("user_space_message": {"cmd": 4, )" + of_game +
                          R"("orva_id": 700001, "download_item": {"sw_ids": [)" + id + "]"));
  OrvaSpaceWorkSyncProgress progress;
  EXPECT_EQ(mod->GetSyncProgress(&progress), kSuccess);
  // The client does the download, so the library shows no sync of its own and no event is awaited;
  // the state is polled instead.
  EXPECT_EQ(progress.state, kOrvaSpaceWorkSyncStateIdle);
  EXPECT_TRUE(PumpUntil([&] { return mod->GetSpaceWorkState() == kOrvaSpaceWorkStateInstalled; }));
  OrvaBaseString folder;
  mod->GetWorkLocalFolder(&folder);
  EXPECT_EQ(ReadFile(folder.text() + std::string("file")), "rules");
}

TEST_F(WorksTest, UnderReviewAreShownToNobodyButTheirCreator) {
  ASSERT_TRUE(Ask("review?last=3600"));
  const Work work = Make(kOrvaSpaceWorkTypeScreenShot, "shared", "view");
  work->SetShareLevel(kOrvaSpaceWorkShareLevelPublic);
  ASSERT_EQ(Sync(*work), kSuccess);
  const std::string number = std::to_string(game), id = std::to_string(work->GetSpaceWorkID());
  const fs::path reviews = fs::path(platform_folder) / "user/700001" / number / "app_settings" /
                           number / "700001/spacework_incheck_query_list";
  // The work has to be noted in the player's settings before its metadata is fetched, since the
  // check below is about a work under review.
  ASSERT_TRUE(PumpUntil([&] { return ReadFile(reviews).find(id) != std::string::npos; }));
  ASSERT_EQ(work->AsyncUpdateMetadata(""), kSuccess);
  ASSERT_TRUE(AwaitEvent());
  // The creator is shown the level that was chosen, although another player cannot see the work
  // yet.
  EXPECT_EQ(work->GetShareLevel(), kOrvaSpaceWorkShareLevelPublic);

  const std::string for_another_player = "work?player=700002&number=" + id;
  EXPECT_FALSE(Ask(for_another_player));
  ASSERT_TRUE(Ask("review?last=0"));
  EXPECT_TRUE(Ask(for_another_player));
}

/// The last one: nothing begins behind it.
TEST_F(WorksTest, EndWithTheLibrary) {
  const Work work = Make(kOrvaSpaceWorkTypeScreenShot, "late", std::string(3 << 20, 'y'));
  SetFaults(R"([{"do": "delay", "seconds": 60, "op": "upload_slice_data"}])");
  ASSERT_EQ(work->StartSync(""), kSuccess);
  OrvaSpaceWorkSyncProgress progress;
  ASSERT_TRUE(PumpUntil([&] {
    work->GetSyncProgress(&progress);
    // Once the total is known the sync is really under way, so `Finalize` has something to break
    // off.
    return progress.total_bytes > 0;
  }));
  const auto before = std::chrono::steady_clock::now();
  orva_->Finalize();
  // The limit lies far below the delay of 60 seconds: ending must not wait for the transfer.
  EXPECT_LT(std::chrono::steady_clock::now() - before, std::chrono::seconds(20));
  EXPECT_EQ(work->StartSync(""), kFailure);
  // The sync that was broken off must not report to the listener any more.
  EXPECT_EQ(events_, 0);
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  // Counted after gtest has taken its own flags out, so exactly the four arguments named at the
  // top remain.
  if (argc != 5) return 2;
  pelmo::library_path = argv[1];
  pelmo::platform_folder = argv[2];
  pelmo::web = argv[3];
  pelmo::game = std::strtoull(argv[4], nullptr, 10);
  return RUN_ALL_TESTS();
}
