/*
 * Checks what a work answers from a server record, which edits its setters refuse, where its
 * folder lies and how a run ends before a worker has begun it. Most tests share a fixture that
 * builds a record by hand and passes it to the work through `LoadItem`, then compare what the
 * getters, the setters or `MergeMetadata` return. The last test instead lays out real files in a
 * temporary folder and ends a minimal run by cancelling it.
 */
#include "works/space_work.h"

#include <gtest/gtest.h>

#include "base/common.h"
#include "platform/process_testing.h"
#include "work_content/content_scan.h"
#include "work_records/record_files.h"
#include "works/sync_run.h"

namespace pelmo {
namespace {

// Each test gets a fresh record and a fresh work. The two aren't connected until a test calls
// `LoadItem`, so a test can also look at the work before it has a record.
class Attributes : public testing::Test {
 protected:
  Attributes() {
    item_.set_sw_id(42);
    item_.set_name("Lake");
    item_.set_type(::orva::SPACE_WORK_TYPE_SCREEN_SHOT);
    // The same ID as the `orva_id` of `work_`; the first test expects such a work to be editable.
    item_.add_creator_orva_ids(7);
    item_.set_preview_url("http://a/p.png");
  }
  // The work is given back with `Release` and not deleted.
  ~Attributes() override { work_->Release(); }

  // Adds a pair to those already in the record and loads the whole record again, so several calls
  // build up a list.
  void SetMetadata(const std::string& key, const std::string& value) {
    auto* pair = item_.add_metadatas();
    pair->set_key(key);
    pair->set_value(value);
    work_->LoadItem(item_);
  }

  ::orva::SpaceWorkItem item_;
  SpaceWork* const work_ = SpaceWork::Make(
      {.user_data_path = "/tmp/orva", .orva_id = 7, .game_id = 8, .space_work_id = 42});
};

// An edit waits for its upload and doesn't show in the getters: after `SetName("River")` the name
// is still the "Lake" of the record. Before the record is loaded, `GetVersion` fails.
TEST_F(Attributes, ComeFromTheServersRecordAlone) {
  OrvaBaseString text;
  EXPECT_EQ(work_->SetName("River"), kSuccess);
  EXPECT_EQ(work_->GetVersion(&text), kFailure);
  work_->LoadItem(item_);
  EXPECT_EQ(work_->GetName(&text), kSuccess);
  EXPECT_STREQ(text.text(), "Lake");
  EXPECT_TRUE(work_->Editable());
  EXPECT_EQ(work_->type(), kOrvaSpaceWorkTypeScreenShot);
  OrvaGameID game = 0;
  EXPECT_EQ(work_->GetGameID(&game), kSuccess);
  // The record names no game; the 8 comes from the arguments of `Make`.
  EXPECT_EQ(game, 8u);
  EXPECT_EQ(work_->GetName(nullptr), kErrorInvalidParam);
}

TEST_F(Attributes, ScalesThePreview) {
  work_->LoadItem(item_);
  // The scaling is a percentage from 1 to 100. At 100 the address comes back unchanged, at 50 it
  // gets a suffix, and the values just outside the range give an error and leave the text empty.
  const std::tuple<uint32_t, OrvaResult, const char*> cases[] = {
      {0, kErrorInvalidParam, ""},
      {50, kSuccess, "http://a/p.png?pixStencil/thumbnail/!50p"},
      {100, kSuccess, "http://a/p.png"},
      {101, kErrorInvalidParam, ""}};
  for (const auto& [scaling, result, address] : cases) {
    OrvaBaseString url;
    EXPECT_EQ(work_->GetPreviewUrl(&url, scaling), result) << scaling;
    EXPECT_STREQ(url.text(), address);
  }
}

TEST_F(Attributes, KeepTheLibrarysMetadataApart) {
  // The 5 is no string and is skipped, which leaves two languages with "en" at index 1.
  SetMetadata("orva_language", R"(["zh", 5, "en"])");
  SetMetadata("orva_game_ids_denpendcies", R"(["9", "10"])");
  SetMetadata("colour", "red");
  OrvaArray<OrvaMetadataPair> all;
  EXPECT_EQ(work_->GetAllMetadata(&all), kSuccess);
  // Three pairs were loaded, but the two reserved ones are hidden from the game.
  ASSERT_EQ(all.count(), 1u);
  EXPECT_STREQ(all[0].key.text(), "colour");
  // The start of the key decides, whatever its case; "x_orva" below is accepted because the word
  // isn't at its start.
  for (const char* key : {"orva", "ORVA_x", "OrvaKey"}) {
    EXPECT_EQ(work_->SetMetadata(key, "1"), kErrorReservedKey) << key;
    EXPECT_EQ(work_->RemoveMetadata(key), kErrorReservedKey) << key;
  }
  EXPECT_EQ(work_->SetMetadata("x_orva", "1"), kSuccess);

  OrvaArray<OrvaBaseString> languages;
  EXPECT_EQ(work_->GetLanguages(&languages), kSuccess);
  ASSERT_EQ(languages.count(), 2u);
  EXPECT_STREQ(languages[1].text(), "en");
  OrvaArray<OrvaGameID> games;
  EXPECT_EQ(work_->GetAssociatedGameIDs(&games), kSuccess);
  ASSERT_EQ(games.count(), 2u);
  // The record lists 9 first, but the games come back ordered as text, where "10" precedes "9".
  EXPECT_EQ(games[0], 10u);
}

// A record without any metadata leaves the known ones alone, while a record with at least one pair
// replaces them all. So "gone" survives the first load and disappears with the second, which
// brings only "colour".
TEST_F(Attributes, LoseTheMetadataThatANewerRecordLacks) {
  SetMetadata("gone", "1");
  item_.clear_metadatas();
  OrvaBaseString value;
  work_->LoadItem(item_);
  EXPECT_EQ(work_->GetMetadata("gone", &value), kSuccess) << "the record came without metadata";
  SetMetadata("colour", "red");
  EXPECT_EQ(work_->GetMetadata("gone", &value), kFailure);
  EXPECT_EQ(work_->GetMetadata("colour", &value), kSuccess);
}

TEST_F(Attributes, MergeIntoTheNextUpload) {
  SetMetadata("old", "1");
  SetMetadata("gone", "2");
  SetMetadata("orva_game_ids_denpendcies", R"(["9", "10"])");
  // Filled directly and not through the setters, since only the merging is tested.
  SpaceWorkEdits edits;
  edits.metadata = {{"new", "3"}, {"both", "4"}};
  edits.removed_metadata_keys = {"gone", "both"};
  edits.added_game_ids = {"11"};
  edits.removed_game_ids = {"9"};
  // "old" is kept, "gone" is removed and "new" is added. "both" is set and removed, and the
  // removal wins. The games 9 and 10, plus 11 and minus 9, leave 10 and 11.
  EXPECT_EQ(MergeMetadata(work_->GetItem(), edits),
            (std::map<std::string, std::string>{
                {"new", "3"}, {"old", "1"}, {"orva_game_ids_denpendcies", R"(["10","11"])"}}));
}

TEST_F(Attributes, RefuseWhatNoUploadCouldSend) {
  OrvaArray<OrvaBaseString> paths;
  paths.resize(20);
  EXPECT_EQ(work_->SetAdditionalPreviews(paths), kSuccess);
  paths.resize(21);
  EXPECT_EQ(work_->SetAdditionalPreviews(paths), kErrorInvalidParam);
  EXPECT_EQ(work_->SetVersion(""), kErrorInvalidParam);
  // 3 lies above the public level, the highest one allowed.
  EXPECT_EQ(work_->SetShareLevel(static_cast<EnumOrvaSpaceWorkShareLevel>(3)), kErrorInvalidParam);
  // The type reaches the work only through the record, so it has to be loaded before the level is
  // tried.
  item_.set_type(::orva::SPACE_WORK_TYPE_GAME_INTERNAL);
  work_->LoadItem(item_);
  EXPECT_EQ(work_->SetShareLevel(kOrvaSpaceWorkShareLevelPrivate), kErrorInvalidParam);
  EXPECT_EQ(work_->SetShareLevel(kOrvaSpaceWorkShareLevelPublic), kSuccess);
}

TEST(SpaceWork, LiesWhereThePlatformKeepsTheWorksOfItsGame) {
  // Makes a work with ID 42 for the game and returns its folder. The work is released by the
  // deleter when the lambda returns, also if a check in it fails.
  const auto folder = [](OrvaGameID game) {
    const std::shared_ptr<SpaceWork> work(
        SpaceWork::Make({.orva_id = 7, .game_id = game, .space_work_id = 42}),
        [](SpaceWork* made) { made->Release(); });
    const std::string path = work->GetPaths().folder;
    EXPECT_EQ(platform::SystemPath(work->GetWorksFolder() + "/42/"), platform::SystemPath(path));
    return path;
  };
  SetGameFolder(8, "/ada/eight");
  EXPECT_EQ(folder(8), "/ada/eight/user_space/42/");
  std::string program;
  Common::GetProcessDirectory(&program);
  // Game 9 has no folder of its own, so the directory of the running program is expected instead.
  EXPECT_EQ(folder(9), GenerateLocalPath(program, 42, "").folder) << "nobody has named one";
  SetGameFolder(8, "");
}

// The smallest run that can end: it has no steps, and `Cancel` ends it on the calling thread.
struct CancelledRun final : SyncRun {
  using SyncRun::SyncRun;
  void Run() override {}
  OrvaResult Cancel() override {
    InnerComplete({.result = kErrorUserSpaceUserCancelSync});
    return kSuccess;
  }
  void Release() override {}
  OrvaSpaceWorkSyncProgress GetProgress() const override { return {}; }
  uint64_t GetTransferredBytes() const override { return 0; }
};

// Sets up a replacement that was cut off: old content in place, new content in the temp area and
// the new description beside the old one. The run is cancelled without `Execute`, so only `End`
// can finish the replacement, and it must do so before it removes the temp area.
TEST(SyncRun, FinishesAnEarlierReplacementAlsoWhenItEndsBeforeItsWorkerBegins) {
  const platform::TestFolder folder;
  const std::shared_ptr<SpaceWork> work(
      SpaceWork::Make(
          {.user_data_path = folder.path(), .orva_id = 7, .game_id = 8, .space_work_id = 42}),
      [](SpaceWork* made) { made->Release(); });
  const WorkPaths paths = work->GetPaths();
  // A failed `ASSERT_TRUE` leaves only this lambda, not the test, and needs it to return nothing.
  const auto write = [](const std::string& path, const std::string& text) {
    ASSERT_TRUE(Common::CreateParentFolder(path));
    ASSERT_TRUE(platform::ReplaceFile(path, text));
  };
  write(paths.formal.content_dir + "a", "old");
  write(paths.temp.content_dir + "a", "new");
  ContentDescription description{.version = "2", .not_loaded = false};
  ASSERT_EQ(ParseFromFolder(paths.temp.content_dir, {}, {}, &description, nullptr), kSuccess);
  write(paths.formal.desc_file + "_orvanew", DescToText(description));  // as after a kill

  // The claim is needed here: without one, `FinishEarlierRun` returns at once and the old file
  // would stay.
  const auto run = std::make_shared<CancelledRun>(
      SyncStart{.work = work->shared_from_this(), .claim = WorkClaim::Take(42, paths.folder)});
  run->Cancel();
  EXPECT_EQ(Common::ReadFileToString(paths.formal.content_dir + "a"), "new");
}

}  // namespace
}  // namespace pelmo
