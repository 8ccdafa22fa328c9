/*
 * Runs whole syncs of works against a sandbox host, breaks some of them off with injected faults,
 * and checks what the next sync uploads, keeps or refuses. A test opens works for one player, with
 * a user data folder per machine name, makes edits and starts a sync; the fixture pumps tasks and
 * events until the result comes in as an event. Afterwards the test reads the record from the
 * servers, or fetches the files into the folder of another machine. Faults, SDK type and the event
 * listener are state of the process, so the fixture puts them back at its end.
 */
#include <gmock/gmock.h>

#include <deque>
#include <filesystem>

#include "base/common.h"
#include "core/common_info.h"
#include "core/orva_settings.h"
#include "core/sdk_global.h"
#include "orva/callback_mgr.h"
#include "platform/process_testing.h"
#include "tasks/task_testing.h"
#include "work_records/work_records.h"
#include "work_records/works_testing.h"
#include "works/space_work.h"
#include "works/user_space.h"

namespace pelmo {
namespace {

using ::testing::ElementsAre;

class RepeatedUpload : public testing::Test, public IOrvaEvent {
 protected:
  using Work = std::unique_ptr<IOrvaSpaceWork, void (*)(IOrvaSpaceWork*)>;

  RepeatedUpload() {
    AdaCalls();
    OrvaSDKGlobal::Instance().SetOrvaSDKType(kPlatformSide);  // downloads in this process
    CallbackMgr::Instance().AddCallback(kSyncSpaceWorkResult, this);
    Write("level/a", "the lake");
    Write("level/b", "the hill");
    Write("good.png", "a picture");
    // Holds the same bytes as good.png, so only the name can make the difference when one is
    // refused and the other accepted.
    Write("bad.webp", "a picture");
  }
  ~RepeatedUpload() override {
    SandboxHost::Instance().SetFaults("[]");
    OrvaSDKGlobal::Instance().SetOrvaSDKType(kGameSide);
    CallbackMgr::Instance().RemoveCallback(kSyncSpaceWorkResult, this);
  }
  // Sync takes results from the front of the queue, so a result that a test leaves there would be
  // taken for that of its next sync.
  void OnOrvaEvent(uint32_t, EventBase* event) override { results_.push_back(event->result); }

  // A failed assertion ends only this function, not the test that called it.
  void Write(const std::string& name, const std::string& text) const {
    ASSERT_TRUE(Common::CreateParentFolder(folder_ / name));
    ASSERT_TRUE(platform::ReplaceFile(folder_ / name, text));
  }

  // Work 0 creates a new work, and another ID opens that one. The machine is just a folder for
  // user data: player and game stay the same, so two names stand for one player at two computers.
  // The pointer releases the work instead of deleting it.
  Work Open(const std::string& machine, OrvaSpaceWorkID work) const {
    auto& service = UserSpaceBaseHelperImpl::Instance();
    const UserSpaceRequiredDatas ada{
        .orva_id = kAda, .game_id = kExample, .userdata_path = folder_ / machine};
    return {work != 0 ? service.OpenSpaceWork(ada, work, kOrvaSpaceWorkTypeScreenShot)
                      : service.CreateSpaceWork(ada, kOrvaSpaceWorkTypeScreenShot),
            [](IOrvaSpaceWork* opened) { opened->Release(); }};
  }
  OrvaResult Sync(IOrvaSpaceWork& work) {
    const OrvaResult started = work.StartSync("");
    // A sync that doesn't start gives its result here, and there is no wait for an event.
    if (started != kSuccess) return started;
    // The condition does the work itself: each check runs tasks and looks for events, until
    // OnOrvaEvent has stored a result.
    EXPECT_TRUE(PumpUntil([this] {
      PumpTasks();
      CallbackMgr::Instance().PeekEvents();
      return !results_.empty();
    }));
    const OrvaResult result = results_.front();
    results_.pop_front();
    return result;
  }
  // Takes one fault as a JSON object; the brackets that make it a list are added here. The faults
  // end with this sync, so that the next one in the test runs undisturbed.
  OrvaResult SyncWith(const std::string& fault, IOrvaSpaceWork& work) {
    SandboxHost::Instance().SetFaults('[' + fault + ']');
    const OrvaResult result = Sync(work);
    SandboxHost::Instance().SetFaults("[]");
    return result;
  }

  static OrvaArray<OrvaBaseString> List(const char* text) {
    OrvaArray<OrvaBaseString> list;
    list.PushBack(text);
    return list;
  }
  // One text serves as name, version, tag and metadata value, so a test can compare all of them in
  // the record with a single string. The content is always the folder "level", so a test changes
  // the content by writing there first.
  void SetAll(IOrvaSpaceWork& work, const char* version, EnumOrvaSpaceWorkShareLevel level) const {
    work.SetName(version);
    work.SetVersion(version);
    work.SetShareLevel(level);
    work.SetTags(List(version));
    work.SetMetadata("colour", version);
    work.SetPreviewImage(folder_ / "good.png");
    work.SetContentFromFolder(folder_ / "level");
  }
  /// Uploads and fetches the work, changes a file in its own folder, and sets that folder as the
  /// content of a public version. Returns the file.
  std::string EditInItsOwnFolder(IOrvaSpaceWork& work) {
    SetAll(work, "1.0", kOrvaSpaceWorkShareLevelPrivate);
    EXPECT_EQ(Sync(work), kSuccess);
    // Nothing has been set since the upload, so this sync downloads the work into its own folder.
    EXPECT_EQ(Sync(work), kSuccess);
    OrvaBaseString folder;
    work.GetWorkLocalFolder(&folder);
    // The name is appended directly, so the folder's path has to end with a separator.
    const std::string file = folder.text() + std::string("a");
    EXPECT_TRUE(platform::ReplaceFile(file, "an evening's work"));
    SetAll(work, "1.1", kOrvaSpaceWorkShareLevelPublic);
    // Must follow SetAll, which has just set "level" as the content.
    work.SetContentFromFolder(folder);
    return file;
  }

  /// Requests the record from the servers, or the one under review.
  template <class Request, class Response>
  static ::orva::SpaceWorkItem Ask(const char* method, OrvaSpaceWorkID work) {
    Request request;
    request.add_sw_ids(work);
    request.set_with_detail(true);
    request.set_with_metadatas(true);
    const auto response = AskUserSpace<Response>(method, request);
    EXPECT_EQ(response.items_size(), 1);
    // With any other number of items the caller gets an empty record, so its own expectations fail
    // too and items(0) isn't read out of range.
    return response.items_size() == 1 ? response.items(0) : ::orva::SpaceWorkItem();
  }
  static ::orva::SpaceWorkItem Record(OrvaSpaceWorkID work) {
    return Ask<::orva::QueryItemsRequest, ::orva::QueryItemsResponse>("QueryItems", work);
  }
  static ::orva::SpaceWorkItem CheckedRecord(OrvaSpaceWorkID work) {
    return Ask<::orva::QueryInCheckItemsRequest, ::orva::QueryInCheckItemsResponse>(
        "QueryInCheckItems", work);
  }
  /// Downloads a file on another machine.
  std::string Fetch(OrvaSpaceWorkID id, const std::string& file) {
    // The name is fixed, so a second call in the same test finds the folder as the first one left
    // it, and has to bring it up to date.
    const Work work = Open("another machine", id);
    EXPECT_EQ(Sync(*work), kSuccess);
    OrvaBaseString folder;
    work->GetWorkLocalFolder(&folder);
    return Common::ReadFileToString(folder.text() + file);
  }

  const platform::TestFolder folder_;
  std::deque<OrvaResult> results_;
};

// Places at which a sync breaks off, from the request for the buckets to the edit of the record.
// With "refuse" the servers don't carry out the request; with "lose" they do, but the answer
// doesn't arrive. Tests pick entries 0, 1 and 4 by their index, so the order matters.
const char* const kCuts[] = {
    R"({"do": "refuse", "path": "QueryBucketList"})", R"({"do": "refuse", "path": "/b"})",
    R"({"do": "refuse", "path": "/previews/"})", R"({"do": "refuse", "path": "Server.Edit"})",
    R"({"do": "lose", "path": "Server.Edit"})"};

TEST_F(RepeatedUpload, BringsAllThatTheFirstOneShouldHaveBrought) {
  for (const auto level : {kOrvaSpaceWorkShareLevelPrivate, kOrvaSpaceWorkShareLevelPublic}) {
    for (const char* cut : kCuts) {
      SCOPED_TRACE(std::string(cut) + (level == kOrvaSpaceWorkShareLevelPublic ? " public" : ""));
      // With "1.0" the cut meets a work that the servers don't have yet, with "1.1" one that
      // already has a version.
      const Work work = Open("pc", 0);
      for (const char* version : {"1.0", "1.1"}) {
        Write("level/a", version);
        SetAll(*work, version, level);
        EXPECT_NE(SyncWith(cut, *work), kSuccess);
        // Nothing is set again in between, so the work itself must have kept every edit of the
        // sync that failed.
        EXPECT_EQ(Sync(*work), kSuccess);
        const OrvaSpaceWorkID id = work->GetSpaceWorkID();
        const bool is_checked = level == kOrvaSpaceWorkShareLevelPublic;
        // Public changes are checked first, and until then they are found only in the record under
        // review.
        const ::orva::SpaceWorkItem item = is_checked ? CheckedRecord(id) : Record(id);
        EXPECT_EQ(item.name(), version);
        EXPECT_EQ(item.version(), version);
        EXPECT_EQ(item.share_level(), static_cast<int>(level));
        EXPECT_THAT(item.tags(), ElementsAre(version));
        EXPECT_EQ(item.metadatas(0).value(), version);
        EXPECT_THAT(item.preview_url(), testing::HasSubstr("/previews/"));
        // The files are "a" with the version, 3 bytes, and "b" with "the hill", 8 bytes.
        EXPECT_EQ(item.file_size(), 11u);
        if (is_checked) break;  // a work under review accepts no other changes
        EXPECT_EQ(Fetch(id, "a"), version);
        EXPECT_EQ(Fetch(id, "b"), "the hill");
      }
    }
  }
}

TEST_F(RepeatedUpload, HasNothingOfWhatWasSetAnew) {
  const Work work = Open("pc", 0);
  SetAll(*work, "1.0", kOrvaSpaceWorkShareLevelPrivate);
  ASSERT_EQ(Sync(*work), kSuccess);
  SetAll(*work, "1.1", kOrvaSpaceWorkShareLevelPrivate);
  work->SetMetadata("size", "small");
  OrvaArray<OrvaGameID> games;
  games.PushBack(9);
  work->AddAssociatedGameIDs(games);
  work->SetPreviewImage(folder_ / "bad.webp");
  // The first sync with these edits fails because of the preview, and its edits stay pending.
  EXPECT_EQ(Sync(*work), kErrorUserSpaceFileNotAllowed);
  // The previews are checked before content is sent, so the log has no request for the folder of
  // the second version.
  EXPECT_THAT(SandboxHost::Instance().Ask("/sandbox/requests"),
              testing::Not(testing::HasSubstr("/content_2")))
      << "sent in vain";
  work->SetPreviewImage(folder_ / "good.png");
  work->SetTags(List("green"));
  work->SetMetadata("colour", "green");
  // An empty list is a change as well: it replaces the pending game 9, and the record gets "[]"
  // rather than no entry.
  work->AddAssociatedGameIDs({});
  EXPECT_EQ(Sync(*work), kSuccess);
  const ::orva::SpaceWorkItem item = Record(work->GetSpaceWorkID());
  EXPECT_THAT(item.tags(), ElementsAre("green"));
  std::map<std::string, std::string> metadata;
  for (const auto& pair : item.metadatas()) metadata[pair.key()] = pair.value();
  // Comparing the whole map shows both rules: "size" survives from the failed sync, while "colour"
  // and the games have only the values that were set last.
  EXPECT_EQ(metadata, (std::map<std::string, std::string>{
                          {"colour", "green"}, {"size", "small"}, {kGamesKey, "[]"}}));
  EXPECT_EQ(Fetch(work->GetSpaceWorkID(), "b"), "the hill");
}

TEST_F(RepeatedUpload, BringsWhatHasChangedSinceTheAnswerWasLost) {
  const Work first = Open("pc", 0);
  SetAll(*first, "1.0", kOrvaSpaceWorkShareLevelPrivate);
  ASSERT_EQ(Sync(*first), kSuccess);
  const OrvaSpaceWorkID id = first->GetSpaceWorkID();
  SetAll(*first, "1.1", kOrvaSpaceWorkShareLevelPrivate);
  // The servers now have version 1.1 with the first files, but this machine only knows that its
  // upload failed.
  EXPECT_NE(SyncWith(R"({"do": "lose", "path": "EditSpaceWork"})", *first), kSuccess);

  const Work later = Open("pc", id);  // as after a restart of the game
  Write("level/a", "another lake");
  for (const char* cut : {R"({"do": "refuse", "path": "EditSpaceWork"})", ""}) {
    SetAll(*later, "1.1", kOrvaSpaceWorkShareLevelPrivate);
    // Version 1.1 is already in the record, yet it is accepted here, because this machine's own
    // upload may have put it there. A refused edit in between must not end that permission.
    // Success is expected just for the cut without text.
    EXPECT_EQ(SyncWith(cut, *later) == kSuccess, *cut == '\0');
  }
  EXPECT_EQ(Fetch(id, "a"), "another lake");
  // The last upload got its answer, so there is nothing left to repeat, and the same version
  // counts as taken even with the same files.
  SetAll(*later, "1.1", kOrvaSpaceWorkShareLevelPrivate);
  EXPECT_EQ(Sync(*later), kErrorUserSpaceVersionOccupied);
}

TEST_F(RepeatedUpload, DoesNotBuryWhatAnotherMachineHasUploaded) {
  const Work ours = Open("pc", 0);
  SetAll(*ours, "1.0", kOrvaSpaceWorkShareLevelPrivate);
  ASSERT_EQ(Sync(*ours), kSuccess);
  const OrvaSpaceWorkID id = ours->GetSpaceWorkID();
  SetAll(*ours, "1.1", kOrvaSpaceWorkShareLevelPrivate);
  EXPECT_NE(SyncWith(kCuts[0], *ours), kSuccess);

  const Work theirs = Open("laptop", id);
  Write("level/a", "three evenings");
  SetAll(*theirs, "1.2", kOrvaSpaceWorkShareLevelPrivate);
  ASSERT_EQ(Sync(*theirs), kSuccess);
  // Repeating the pending 1.1 would put older work on top of the 1.2 from the laptop, so it is
  // refused.
  EXPECT_EQ(Sync(*ours), kErrorUserSpaceVersionOccupied);
  EXPECT_EQ(Record(id).version(), "1.2");
  // Setting a new version after the refusal is a new decision, and it may replace what the laptop
  // has uploaded.
  SetAll(*ours, "1.3", kOrvaSpaceWorkShareLevelPrivate);
  EXPECT_EQ(Sync(*ours), kSuccess) << "the player wants it so";
}

TEST_F(RepeatedUpload, FromAMachineThatHasNotLookedIsOnlyRefusedAfterANewerOne) {
  const Work ours = Open("pc", 0);
  SetAll(*ours, "1.0", kOrvaSpaceWorkShareLevelPrivate);
  ASSERT_EQ(Sync(*ours), kSuccess);
  const OrvaSpaceWorkID id = ours->GetSpaceWorkID();
  // In the first case nobody uploads between the failed sync and its repetition, so the repetition
  // succeeds. In the other two our machine uploads a version in between. The last one has the
  // record fetched before the work is opened, and is cut off earlier; the refusal must be the
  // same.
  const struct {
    const char* version;
    const char* cut;
    bool is_listed;
    OrvaResult result;
  } cases[] = {{"1.1", kCuts[1], false, kSuccess},
               {"1.2", kCuts[1], false, kErrorUserSpaceVersionOccupied},
               {"1.3", kCuts[0], true, kErrorUserSpaceVersionOccupied}};
  for (const auto& [version, cut, is_listed, result] : cases) {
    std::map<OrvaSpaceWorkID, SpaceWorkMetaPtr> records;
    if (is_listed) UpdateMetadataAll(AdaCalls(), {id}, {}, &records);
    const Work theirs = Open("laptop", id);
    SetAll(*theirs, version, kOrvaSpaceWorkShareLevelPrivate);
    EXPECT_NE(SyncWith(cut, *theirs), kSuccess);
    if (result != kSuccess) {
      // The two texts differ because they are versions too, and a version that the work already
      // has would be refused.
      SetAll(*ours, is_listed ? "ours again" : "ours", kOrvaSpaceWorkShareLevelPrivate);
      ASSERT_EQ(Sync(*ours), kSuccess);
    }
    EXPECT_EQ(Sync(*theirs), result) << version;
  }
}

TEST_F(RepeatedUpload, FromTheWorksOwnFolderStaysThereForAProcessThatDoesNotKnowIt) {
  const Work editor = Open("pc", 0);
  const std::string file = EditInItsOwnFolder(*editor);
  // Replaces the public level from the helper, so that the new version isn't held back by a check.
  editor->SetShareLevel(kOrvaSpaceWorkShareLevelPrivate);
  const OrvaSpaceWorkID id = editor->GetSpaceWorkID();
  std::map<OrvaSpaceWorkID, SpaceWorkMetaPtr> records;
  ASSERT_EQ(UpdateMetadataAll(AdaCalls(), {id}, {}, &records), kSuccess);
  // A copy of the record from before the upload of 1.1, to be put back into the cache later.
  SpaceWorkMeta known_to_game = *records[id];
  known_to_game.removals = UINT64_MAX;  // the game has a cache of its own
  ASSERT_EQ(Sync(*editor), kSuccess);
  // The first text is what was uploaded, the second is a later change. After the sync the file has
  // the uploaded text in both cases, which shows that the old record in the cache doesn't bring
  // back "the lake" of 1.0.
  for (const char* text : {"an evening's work", "more than that"}) {
    ASSERT_TRUE(platform::ReplaceFile(file, text));
    // Needed in each round, since the sync before it may have left a newer record in the cache.
    SetMetadataCache(kAda, id, known_to_game);
    EXPECT_EQ(Sync(*Open("pc", id)), kSuccess);
    EXPECT_EQ(Common::ReadFileToString(file), "an evening's work");
  }
}

TEST_F(RepeatedUpload, ReachesAnotherMachineThatKnowsItsRecordWithoutAskingAgain) {
  const Work work = Open("pc", 0);
  SetAll(*work, "1.0", kOrvaSpaceWorkShareLevelPrivate);
  ASSERT_EQ(Sync(*work), kSuccess);
  const OrvaSpaceWorkID id = work->GetSpaceWorkID();
  // Leaves version 1.0 on the other machine, so that the last Fetch has something outdated to
  // replace.
  EXPECT_EQ(Fetch(id, "a"), "the lake");
  Write("level/a", "another lake");
  SetAll(*work, "1.1", kOrvaSpaceWorkShareLevelPrivate);
  ASSERT_EQ(Sync(*work), kSuccess);
  std::map<OrvaSpaceWorkID, SpaceWorkMetaPtr> records;
  ASSERT_EQ(UpdateMetadataAll(AdaCalls(), {id}, {}, &records), kSuccess);
  // From here the record can't be requested, so the sync must manage with the one that was fetched
  // just before.
  SandboxHost::Instance().SetFaults(R"([{"do": "refuse", "path": "QueryItems"}])");
  EXPECT_EQ(Fetch(id, "a"), "another lake");
}

TEST_F(RepeatedUpload, OfANameSucceedsWhenTheServersHaveIt) {
  const Work first = Open("pc", 0);
  SetAll(*first, "1.0", kOrvaSpaceWorkShareLevelPrivate);
  ASSERT_EQ(Sync(*first), kSuccess);
  first->SetVersion("1.1");
  first->SetName("lake");
  // The servers have the new name, but the answer is lost. There is no new content, so only the
  // record can tell that the edit arrived.
  EXPECT_NE(SyncWith(kCuts[4], *first), kSuccess);
  const Work later = Open("pc", first->GetSpaceWorkID());
  // "lake" is what the record already has under 1.1, so the repetition counts as done. "hill"
  // would be a different edit under a version that is taken.
  for (const auto& [name, result] :
       {std::pair("lake", kSuccess), std::pair("hill", kErrorUserSpaceVersionOccupied)}) {
    later->SetVersion("1.1");
    later->SetName(name);
    EXPECT_EQ(Sync(*later), result) << name;
  }
}

TEST_F(RepeatedUpload, FromTheWorksOwnFolderStaysThereWhileItIsChecked) {
  const Work work = Open("pc", 0);
  const std::string file = EditInItsOwnFolder(*work);
  ASSERT_EQ(Sync(*work), kSuccess);
  EXPECT_EQ(Sync(*work), kSuccess);
  EXPECT_EQ(SyncWith(R"({"do": "refuse", "path": "/"})", *work), kSuccess) << "without a network";
  // In version 1.0 this file was "the lake"; finding that here would mean that a download has
  // overwritten the creator's edit.
  EXPECT_EQ(Common::ReadFileToString(file), "an evening's work");
}

TEST_F(RepeatedUpload, LeavesTheCreatorsFilesWhenARefusalFollowsALostAnswer) {
  const Work first = Open("pc", 0);
  const std::string file = EditInItsOwnFolder(*first);
  EXPECT_NE(SyncWith(kCuts[4], *first), kSuccess);

  // The platform's client lists the work during the review.
  CommonInfo::Instance().SetWStringValue(FolderKey::kUserDataFolder, folder_ / "client");
  OrvaSettings reviews(kAda, kExample, "spacework_incheck_query_list");
  Json::Value list = Json::arrayValue;
  list.append(std::to_string(first->GetSpaceWorkID()));
  // First the client lists the work as under review, then it no longer does. Neither state may let
  // a download replace the files whose upload was never confirmed.
  for (const Json::Value& listed : {list, Json::Value(Json::arrayValue)}) {
    reviews.Set("query_incheck_ids", listed);
    const Work later = Open("pc", first->GetSpaceWorkID());
    EXPECT_EQ(Sync(*later), kSuccess);
    EXPECT_EQ(Common::ReadFileToString(file), "an evening's work");
  }
}

TEST_F(RepeatedUpload, FailsWithoutTheDiskOfFilesThatOthersHave) {
  Write("disk/map", "the sea");
  // The content folder reaches "disk" only through this link, so moving "disk" away leaves a link
  // that leads nowhere.
  std::filesystem::create_directory_symlink(platform::SystemPath(folder_ / "disk"),
                                            platform::SystemPath(folder_ / "level/maps"));
  const Work work = Open("pc", 0);
  SetAll(*work, "1.0", kOrvaSpaceWorkShareLevelPrivate);
  ASSERT_EQ(Sync(*work), kSuccess);
  ASSERT_TRUE(platform::MoveFile(folder_ / "disk", folder_ / "unplugged"));
  SetAll(*work, "1.1", kOrvaSpaceWorkShareLevelPrivate);
  // Leaving out the files behind the link would publish a version without the map, so the upload
  // has to fail.
  EXPECT_EQ(Sync(*work), kErrorUserSpaceReadFileFailed);
  ASSERT_TRUE(platform::MoveFile(folder_ / "unplugged", folder_ / "disk"));
  EXPECT_EQ(Sync(*work), kSuccess);
}

TEST_F(RepeatedUpload, LeavesTheDescriptionOfAVersionThatIsCheckedByNow) {
  const Work work = Open("pc", 0);
  SetAll(*work, "1.0", kOrvaSpaceWorkShareLevelPrivate);
  ASSERT_EQ(Sync(*work), kSuccess);
  const std::string id = std::to_string(work->GetSpaceWorkID());
  // The check of the work begins while its upload is running: the first query about it passes, and
  // the fault meets a later one. Either the answer names this work, or there is no answer; in both
  // cases the run must end rather than replace a description that may be under review.
  const std::pair<std::string, OrvaResult> cases[] = {
      {R"("answer", "answer": {"retcode": 0, "in_check_items": [{"check_status": 0, "sw_id": )" +
           id + "}]}",
       kErrorUserSpaceItemInReview},
      {R"("refuse")", kErrorUserSpaceUpdateFailedWhenUploading}};
  for (const auto& [fault, result] : cases) {
    SetAll(*work, "1.1", kOrvaSpaceWorkShareLevelPublic);
    // Completes the JSON of the fault, for example {"do": "refuse", "path": "QueryInCheckStatus",
    // "after": 1}.
    const std::string place = R"(, "path": "QueryInCheckStatus", "after": 1})";
    EXPECT_EQ(SyncWith(R"({"do": )" + fault + place, *work), result);
  }
}

TEST_F(RepeatedUpload, OfANewWorkSendsOnlyTheSlicesThatAreMissing) {
  const auto count_slices = [] {
    const Json::Value requests = SandboxHost::Instance().AskJson("/sandbox/requests");
    return std::ranges::count_if(
        requests, [](const Json::Value& request) { return request["op"] == "upload_slice_data"; });
  };
  Write("level/large", std::string(8 << 20, 'x'));
  const Work work = Open("pc", 0);
  SetAll(*work, "1.0", kOrvaSpaceWorkShareLevelPrivate);
  EXPECT_NE(SyncWith(R"({"do": "refuse", "op": "upload_slice_data", "after": 5})", *work),
            kSuccess);
  // The log still has the slices of the first upload, so only the difference belongs to the
  // second.
  const auto before = count_slices();
  EXPECT_EQ(Sync(*work), kSuccess);
  EXPECT_LE(count_slices() - before, 3);  // fewer when the first upload's last slice came late
}

TEST_F(RepeatedUpload, IsRefusedWhileOtherChangesAreChecked) {
  const Work work = Open("pc", 0);
  SetAll(*work, "1.0", kOrvaSpaceWorkShareLevelPublic);
  ASSERT_EQ(Sync(*work), kSuccess);
  for (int i = 0; i < 2; ++i) {
    SetAll(*work, i == 0 ? "1.0" : "1.1", kOrvaSpaceWorkShareLevelPublic);
    EXPECT_EQ(Sync(*work), kErrorUserSpaceItemInReview);
    // The edits must outlive the refusal. If they were dropped, this sync would be a plain
    // download, which succeeds during a review.
    EXPECT_EQ(Sync(*work), kErrorUserSpaceItemInReview);
  }
}

TEST_F(RepeatedUpload, AsksForTheRecordAgainWhileItIsChecked) {
  const Work work = Open("pc", 0);
  SetAll(*work, "1.0", kOrvaSpaceWorkShareLevelPublic);
  ASSERT_EQ(Sync(*work), kSuccess);
  const OrvaSpaceWorkID id = work->GetSpaceWorkID();
  // Tells whether an update of the metadata really asked the servers, or was content with the
  // record it had.
  const auto asks = [id] {
    const auto before = CallsOf("QueryItems");
    std::map<OrvaSpaceWorkID, SpaceWorkMetaPtr> records;
    EXPECT_EQ(UpdateMetadataAll(AdaCalls(), {id}, {}, &records), kSuccess);
    EXPECT_TRUE(records.contains(id));
    return CallsOf("QueryItems") > before;
  };
  EXPECT_TRUE(asks());
  EXPECT_TRUE(asks());
  // An answer without items means that the work is no longer under review.
  SandboxHost::Instance().AnswerNext("QueryInCheckStatus", R"({"retcode": 0})");
  EXPECT_TRUE(asks()) << "the check has ended by now";
  // The record fetched after the end of the check is final, so it is now used without another
  // request.
  EXPECT_FALSE(asks());
}

TEST_F(RepeatedUpload, IsNoDownloadOfWhatNobodyKnowsOffline) {
  // Without a user data path, opening the work starts no search for unfinished replacements. The
  // test holds a plain pointer here, so it has to release the work itself.
  IOrvaSpaceWork* const work =
      UserSpaceBaseHelper::Instance().OpenSpaceWork({.orva_id = kAda, .game_id = kExample}, 123456);
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);
  EXPECT_EQ(work->StartSync(""), kErrorPlatformOffline);
  // The fixture's destructor doesn't restore this state, so the test must do it for those that
  // follow.
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);
  work->Release();
}

}  // namespace
}  // namespace pelmo
