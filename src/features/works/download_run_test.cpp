/*
 * Runs whole works through `StartSync` against the sandbox host, then looks at the result of the
 * run, the files on the disk or the calls that were made. `Open` gives a work, and `Sync` starts
 * it and pumps until it is idle. For several downloads, one work first uploads a version and a
 * second one with the same ID fetches it. The faults of `SandboxHost` belong to a single instance,
 * so tests that set them end by setting an empty list.
 */
#include <gmock/gmock.h>

#include "base/common.h"
#include "core/sdk_global.h"
#include "platform/process_testing.h"
#include "tasks/task_testing.h"
#include "work_records/record_files.h"
#include "work_records/signatures.h"
#include "work_records/work_records.h"
#include "work_records/works_testing.h"
#include "works/space_work.h"
#include "works/user_space.h"

namespace pelmo {
namespace {

class DownloadRunTest : public testing::Test {
 protected:
  using Work = std::unique_ptr<SpaceWork, void (*)(SpaceWork*)>;

  DownloadRunTest() { AdaCalls(); }

  // ID 0 creates a work, any other ID opens an existing one. A work holds itself alive until
  // `Release`, so the deleter calls that instead of `delete`. The data path puts the installed
  // files into the test's folder.
  Work Open(OrvaSpaceWorkID work, EnumOrvaSpaceWorkType type = kOrvaSpaceWorkTypeScreenShot) const {
    auto& service = UserSpaceBaseHelperImpl::Instance();
    const UserSpaceRequiredDatas ada{
        .orva_id = kAda, .game_id = kExample, .userdata_path = folder_ / "works"};
    return {static_cast<SpaceWork*>(work != 0 ? service.OpenSpaceWork(ada, work, type)
                                              : service.CreateSpaceWork(ada, type)),
            [](SpaceWork* opened) { opened->Release(); }};
  }
  // `StartSync` only begins the run, so this polls until the state is idle. `progress` keeps the
  // values of the last poll: a run that has ended below 1 did not succeed.
  static bool Sync(SpaceWork& work) {
    EXPECT_EQ(work.StartSync(""), kSuccess);
    OrvaSpaceWorkSyncProgress progress;
    EXPECT_TRUE(PumpUntil([&] {
      work.GetSyncProgress(&progress);
      return progress.state == kOrvaSpaceWorkSyncStateIdle;
    }));
    return progress.progress == 1;
  }

  const platform::TestFolder folder_;
};

// The record has version 1 while the description has internal version 5. This difference must not
// make the second sync download again.
TEST_F(DownloadRunTest, KnowsAnInstalledVersionWhateverNumberItsDescriptionHas) {
  ::orva::EditSpaceWorkRequest edit;
  *edit.mutable_item() = NewWork("lake");
  edit.mutable_item()->set_bucket_name(GetRecommendedBucket(AdaCalls()).value());
  edit.mutable_item()->set_version_id(1);
  AskUserSpace<::orva::EditSpaceWorkResponse>("EditSpaceWork", edit);
  // This holds the text as one JSON string and doesn't parse it, so that it can be put, quoted and
  // escaped, into the fault's own JSON.
  const Json::Value description = R"({"base_info": {"version": "1", "internal_version": 5},
      "content": {"root_dir": "c/", "files": [{"file_path": "a", "file_size": 3,
          "sha": "a9993e364706816aba3e25717850c26c9cd0d89d"}]}})";
  SandboxHost::Instance().SetFaults(
      R"([{"do": "status", "status": 200, "path": "description_1", "text": )" +
      JsonValueToString(description) + "}]");

  const Work work = Open(edit.item().sw_id());
  // The file is put in place before the first sync, with the 3 bytes that the description
  // announces.
  const std::string file = work->GetPaths().formal.content_dir + "a";
  ASSERT_TRUE(Common::CreateParentFolder(file) && platform::ReplaceFile(file, "abc"));
  EXPECT_TRUE(Sync(*work));
  const auto tickets = CallsOf("GetTicket");
  EXPECT_TRUE(Sync(*work));
  EXPECT_EQ(CallsOf("GetTicket"), tickets);
  SandboxHost::Instance().SetFaults("[]");
}

TEST_F(DownloadRunTest, StaysInItsFolderWhoeverPlaysNext) {
  // Without a `userdata_path` the work has to ask for the game's folder, and keeps the first
  // answer that isn't empty.
  const Work work(UserSpaceBaseHelperImpl::Instance().OpenSpaceWork(
                      {.orva_id = kAda, .game_id = kExample}, 77, kOrvaSpaceWorkTypeScreenShot),
                  [](SpaceWork* opened) { opened->Release(); });
  const std::string folder = work->GetPaths().folder;
  EXPECT_FALSE(Sync(*work)) << "nobody has made it";
  SetGameFolder(kExample, folder_ / "next");
  EXPECT_EQ(work->GetPaths().folder, folder);
  // The folder was set for the game, not for this work, so it would also hold for later tests.
  SetGameFolder(kExample, "");
  RemoveDir(folder);
}

TEST_F(DownloadRunTest, BeginsForAWorkThatWasMadeOrListedLongAgo) {
  const OrvaSpaceWorkID listed = NewWork("lake").sw_id();
  std::map<OrvaSpaceWorkID, SpaceWorkMetaPtr> records;
  UpdateMetadataAll(AdaCalls(), {listed}, {}, &records);
  // The listed work must start without its cached record.
  RemoveMetadataCache(kAda, listed);
  const Work made = Open(0);
  made->SetVersion("1");
  ASSERT_TRUE(Sync(*made));
  for (OrvaSpaceWorkID work : {listed, made->GetSpaceWorkID()}) {
    IOrvaSpaceWork* opened =
        UserSpaceBaseHelper::Instance().OpenSpaceWork({.orva_id = kAda, .game_id = kExample}, work);
    // Only the start matters here. `Release` ends the sync without waiting for its result.
    EXPECT_EQ(opened->StartSync(""), kSuccess) << "only mods are left to the client";
    opened->Release();
  }
}

TEST_F(DownloadRunTest, FetchesFilesWhosePathsWereOddlyWritten) {
  OrvaSDKGlobal::Instance().SetOrvaSDKType(kPlatformSide);  // which downloads by itself
  ASSERT_TRUE(platform::ReplaceFile(folder_ / "a", "abc"));
  const Work made = Open(0);
  OrvaArray<OrvaBaseString> files;
  // The leading slash is the odd part: the file must still be installed as `a` below the content
  // folder.
  files.PushBack(folder_ / "/a");
  made->SetVersion("1");
  ASSERT_EQ(made->SetContentFileList(folder_.path(), files), kSuccess);
  ASSERT_TRUE(Sync(*made));
  const Work fetched = Open(made->GetSpaceWorkID());
  EXPECT_TRUE(Sync(*fetched));
  EXPECT_EQ(Common::ReadFileToString(fetched->GetPaths().formal.content_dir + "a"), "abc");
}

TEST_F(DownloadRunTest, MayTakeLongerThanItsSignatureLasts) {
  OrvaSDKGlobal::Instance().SetOrvaSDKType(kPlatformSide);
  ASSERT_TRUE(Common::CreateDirectoryRecursively(folder_ / "maps"));
  for (const char* map : {"a", "b", "c"}) {
    ASSERT_TRUE(platform::ReplaceFile(folder_ / "maps/" + map, map));
  }
  const Work made = Open(0);
  made->SetVersion("1");
  made->SetContentFromFolder(folder_ / "maps");
  ASSERT_TRUE(Sync(*made));
  const Work fetched = Open(made->GetSpaceWorkID());
  // After one request has passed, the content of version 1 is refused, `times` times or without a
  // limit.
  const auto refuse = [](const char* times) {
    SandboxHost::Instance().SetFaults(
        std::string(R"([{"do": "status", "status": 403, "path": "/content_1/", "after": 1)") +
        times + "}]");
  };
  refuse(R"(, "times": 2)");
  EXPECT_TRUE(Sync(*fetched));
  EXPECT_EQ(Common::ReadFileToString(fetched->GetPaths().formal.content_dir + "c"), "c");

  // Without the installed files, the next sync has to download them again.
  RemoveDir(fetched->GetPaths().formal.folder);
  refuse("");
  EXPECT_FALSE(Sync(*fetched)) << "another signature does not help";
  const std::string temp = fetched->GetPaths().temp.folder;
  // The folder may still exist when the run is already idle, so its removal is awaited.
  EXPECT_TRUE(PumpUntil([&] { return !Common::DirectoryExists(temp); }));
  SandboxHost::Instance().SetFaults("[]");
}

using UploadRunTest = DownloadRunTest;

TEST_F(UploadRunTest, MayTakeLongerThanItsSignaturesLast) {
  ASSERT_TRUE(Common::CreateDirectoryRecursively(folder_ / "saves"));
  ASSERT_TRUE(platform::ReplaceFile(folder_ / "saves/a", "abc"));
  // The description is stored, but the first attempt to read it fails.
  SandboxHost::Instance().SetFaults(R"([{"do": "status", "status": 403, "path": "description_2",
                                         "after": 1, "times": 1}])");
  const Work save = Open(0, kOrvaSpaceWorkTypeGameSave);
  // The fault only matches the description of version 2, so version 1 goes through undisturbed
  // first.
  for (const char* version : {"1", "2"}) {
    save->SetVersion(version);
    save->SetContentFromFolder(folder_ / "saves");
    EXPECT_TRUE(Sync(*save)) << version;
  }
  SandboxHost::Instance().SetFaults("[]");
}

TEST_F(UploadRunTest, TakesBackTheRecordHoweverMuchItHolds) {
  const Work work = Open(0);
  work->SetVersion("1");
  // The value has 1 << 20 = 1,048,576 characters, all of which are part of the record.
  work->SetMetadata("level", std::string(1 << 20, 'x'));
  EXPECT_TRUE(Sync(*work));
}

}  // namespace
}  // namespace pelmo
