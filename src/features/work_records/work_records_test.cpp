/*
 * Tests how records of works are fetched, cached, merged with reviews and written to files, with a
 * sandbox in place of the servers. Most tests go through `Update`, which asks as Ada and expects
 * success, and then compare the records and the number of calls that the sandbox has counted. In
 * between they drop cached records, replace the list of reviews or spoil the next answer. The game
 * ticket, the SDK type and the online state belong to the whole process, so a test that changes
 * one of them sets it back.
 */
#include "work_records/work_records.h"

#include <gmock/gmock.h>

#include <fstream>
#include <thread>

#include "base/common.h"
#include "core/common_info.h"
#include "core/orva_settings.h"
#include "core/sdk_global.h"
#include "platform/clock.h"
#include "platform/process_testing.h"
#include "tasks/task_testing.h"
#include "work_records/record_files.h"
#include "work_records/signatures.h"
#include "work_records/timed_cache.h"
#include "work_records/works_testing.h"

namespace pelmo {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Key;
using ::testing::UnorderedElementsAre;

using Records = std::map<OrvaSpaceWorkID, SpaceWorkMetaPtr>;

constexpr UpdateMetadataOptions kWithDetail{.with_detail = true};
constexpr UpdateMetadataOptions kWithAll{.with_detail = true, .with_metadatas = true};

// A variable of the namespace needs no capture, so the clock below can read it and the test moves
// time by hand.
uint64_t now = 1;

TEST(TimedCache, KeepsAnAnswerForItsTimeAndNoLonger) {
  TimedCache<int, std::string> cache(100, [] { return now; });
  cache.Set(7, "old");
  // The limit is inclusive: 7 is set at time 1 and still answers at 101, at an age of exactly 100.
  // At 102 it is gone, while 8, set at 101, has an age of 1.
  now += 100;
  EXPECT_EQ(cache.Get(7), "old");
  cache.Set(8, "new");
  now += 1;
  EXPECT_EQ(cache.Get(7), std::nullopt);
  EXPECT_EQ(cache.Get(8), "new");
}

TEST(WorkCaller, HasTheTicketThatIsGoodNowButNobodyElses) {
  WorkCaller ada = AdaCalls();
  OrvaServiceGameTicket ticket = *ada.game_ticket;
  ticket.ticket.fill('x');  // renewed
  ada.game_ticket = std::make_shared<const OrvaServiceGameTicket>(ticket);
  EXPECT_TRUE(GetRecommendedBucket(ada));

  // The process now holds another user's ticket and the caller holds Ada's own. The call must
  // still succeed, so a differing ticket of the process may replace the caller's only for the same
  // user.
  const auto current = ServiceInvoke::GetGameTicket();
  ticket.credential_user_id = ticket.user_id = kAda + 1;
  ServiceInvoke::SetGameTicket(ticket);
  ada.game_ticket = current;
  EXPECT_TRUE(GetRecommendedBucket(ada));
  ServiceInvoke::SetGameTicket(*current);
}

class WorkRecordsTest : public platform::FolderTest {
 protected:
  WorkRecordsTest() { CommonInfo::Instance().SetWStringValue(FolderKey::kUserDataFolder, folder_); }

  Records Update(const std::set<OrvaSpaceWorkID>& works, const UpdateMetadataOptions& options) {
    // Callers index the result with `[id]`. For a missing record that inserts an empty pointer, so
    // a test that isn't sure of the record has to compare the keys instead.
    Records records;
    EXPECT_EQ(UpdateMetadataAll(ada_, works, options, &records), kSuccess);
    return records;
  }

  /// Writes the list of works under review, as the platform's client does.
  void NoteReviews(const std::string& ids) {
    Json::Value list;
    // A failed ASSERT leaves only this helper; the calling test goes on with the old list.
    ASSERT_TRUE(ParseJsonString(ids, &list));
    OrvaSettings(kAda, kExample, "spacework_incheck_query_list").Set("query_incheck_ids", list);
  }

  const WorkCaller ada_ = AdaCalls();
};

TEST_F(WorkRecordsTest, AsksOnlyForWhatIsNotKnown) {
  const OrvaSpaceWorkID lake = NewWork("lake").sw_id(), hill = NewWork("hill").sw_id();
  constexpr OrvaSpaceWorkID kNobodys = 1;
  // An ID that the servers don't know is left out of the result and doesn't make the update fail.
  EXPECT_THAT(Update({lake, kNobodys}, kWithDetail), ElementsAre(Key(lake)));
  EXPECT_EQ(CallsOf("QueryItems"), 1);

  EXPECT_EQ(Update({lake}, {.with_detail = false})[lake]->item.name(), "lake");
  EXPECT_EQ(CallsOf("QueryItems"), 1) << "the record holds more than that";
  // Only hill is missing from the cache, so this costs one more call, not two.
  EXPECT_THAT(Update({lake, hill}, kWithDetail), UnorderedElementsAre(Key(lake), Key(hill)));
  EXPECT_EQ(CallsOf("QueryItems"), 2);
  Update({lake}, kWithAll);
  EXPECT_EQ(CallsOf("QueryItems"), 3) << "the record holds less";

  // Hill has to be asked for again and that call fails. The result is an error, but the record of
  // lake, which is cached, is still handed over.
  RemoveMetadataCache(kAda, hill);
  SandboxHost::Instance().AnswerNext("QueryItems", R"({"retcode": 5})");
  Records records;
  EXPECT_EQ(UpdateMetadataAll(ada_, {lake, hill}, kWithDetail, &records),
            kErrorUserSpaceGetWorkDetailFailed);
  EXPECT_THAT(records, ElementsAre(Key(lake)));
}

TEST_F(WorkRecordsTest, AsksForFreshOnesAndKeepsTheOldWhereNobodyAnswers) {
  const OrvaSpaceWorkID lake = NewWork("lake").sw_id();
  SpaceWorkMeta old{.options = kWithDetail};
  old.item.set_name("puddle");
  // The subtraction is unsigned and may wrap around shortly after a system start; the difference
  // to the current tick remains 61'000 modulo 2^32.
  old.tick = static_cast<uint32_t>(platform::TickCount()) - 61'000;
  SetMetadataCache(kAda, lake, old);
  // The last argument asks for a fresh record. Without it, the old "puddle" is good enough, as the
  // next check shows.
  const auto name = [&] {
    Records records;
    EXPECT_EQ(UpdateMetadataAll(ada_, {lake}, kWithDetail, &records, true), kSuccess);
    return records[lake]->item.name();
  };
  EXPECT_EQ(Update({lake}, kWithDetail)[lake]->item.name(), "puddle");
  // Only one answer is spoiled. The first call falls back on the old record and still reports
  // success, the second one gets "lake", and the third finds that record fresh enough to ask
  // nobody.
  SandboxHost::Instance().AnswerNext("QueryItems", R"({"retcode": 5})");
  EXPECT_EQ(name(), "puddle");
  EXPECT_EQ(name(), "lake");
  const auto calls = CallsOf("QueryItems");
  EXPECT_EQ(name(), "lake");
  EXPECT_EQ(CallsOf("QueryItems"), calls);
}

TEST_F(WorkRecordsTest, LaysWhatIsUnderReviewOverThePublicRecord) {
  ::orva::SpaceWorkItem item = NewWork("lake");
  const OrvaSpaceWorkID work = item.sw_id();
  item.add_tags("blue");
  item.add_tags("water");
  item.mutable_detail()->set_description("A lake");
  ::orva::EditSpaceWorkRequest edit;
  *edit.mutable_item() = item;
  AskUserSpace<::orva::EditSpaceWorkResponse>("EditSpaceWork", edit);
  ::orva::EditInCheckSpaceWorkRequest review;
  // The review sets neither a name nor a description, so that the checks below can tell which
  // fields come from the public record.
  review.mutable_item()->set_sw_id(work);
  review.mutable_item()->add_creator_orva_ids(kAda);
  review.mutable_item()->set_version_id(item.version_id() + 1);
  review.mutable_item()->add_tags("green");
  review.mutable_item()->mutable_detail()->add_detail_res_url("http://a/b.png");
  AskUserSpace<::orva::EditInCheckSpaceWorkResponse>("EditInCheckSpaceWork", review);

  EXPECT_THAT(Update({work}, kWithDetail)[work]->item.tags(), ElementsAre("blue", "water"));
  // Entries that are no usable ID surround the real one and must not keep it from being found.
  NoteReviews(R"(["0", "x", 34, ")" + std::to_string(work) + "\"]");
  // Fields that the review lacks keep their public value, but a list is replaced as a whole: the
  // tags become "green", not "blue", "water", "green".
  const SpaceWorkMetaPtr reviewed = Update({work}, kWithDetail)[work];
  EXPECT_TRUE(reviewed->in_check);
  EXPECT_EQ(reviewed->item.version_id(), item.version_id() + 1);
  EXPECT_EQ(reviewed->accepted_version, item.version_id());
  EXPECT_EQ(reviewed->item.name(), "lake");
  EXPECT_THAT(reviewed->item.tags(), ElementsAre("green"));
  EXPECT_EQ(reviewed->item.detail().description(), "A lake");
  EXPECT_THAT(reviewed->item.detail().detail_res_url(), ElementsAre("http://a/b.png"));

  NoteReviews("[]");
  EXPECT_FALSE(Update({work}, kWithDetail)[work]->in_check);
  // Just the update with the work on the list has asked for reviews; those before and after it
  // have not.
  EXPECT_EQ(CallsOf("QueryInCheckItems"), 1);
}

TEST_F(WorkRecordsTest, KeepsNoAnswerFromBeforeAChange) {
  const OrvaSpaceWorkID lake = NewWork("lake").sw_id();
  SandboxHost::Instance().SetFaults(R"([{"do": "slow", "speed": 200, "path": "QueryItems"}])");
  std::thread refresh([&] { Update({lake}, kWithDetail); });
  // The request must be under way before the record is removed, or its answer would be a valid
  // one. This is no ASSERT, because leaving the test with an unjoined thread would terminate the
  // process.
  EXPECT_TRUE(PumpUntil([] { return CallsOf("QueryItems") == 1; }));
  RemoveMetadataCache(kAda, lake);
  refresh.join();
  SandboxHost::Instance().SetFaults("[]");
  EXPECT_EQ(GetMetadataCache(kWithDetail, kAda, lake), nullptr);
  // A removal discards answers to earlier requests only; the update after it is cached as usual.
  RemoveMetadataCache(kAda, lake);
  Update({lake}, kWithDetail);
  EXPECT_NE(GetMetadataCache(kWithDetail, kAda, lake), nullptr);
}

TEST_F(WorkRecordsTest, KnowsTheReviewsOfEachPlayer) {
  NoteReviews(R"(["12"])");
  EXPECT_THAT(LoadInCheckQueryList(kAda, kExample), ElementsAre(12));
  EXPECT_THAT(LoadInCheckQueryList(kAda + 1, kExample), IsEmpty());
}

TEST_F(WorkRecordsTest, ReadsAListOfOneEmptyElementAsAnEmptyList) {
  SpaceWorkMeta record;
  record.item.set_sw_id(7);
  record.item.add_tags("");
  record.item.add_children_ids(0);
  record.item.add_creator_orva_ids(0);
  // Two zeros are kept, since just a list with a single empty element counts as empty.
  record.item.add_creator_orva_ids(0);
  const SpaceWorkMetaPtr kept = SetMetadataCache(kAda, 7, record);
  EXPECT_THAT(kept->item.tags(), IsEmpty());
  EXPECT_THAT(kept->item.children_ids(), IsEmpty());
  EXPECT_THAT(kept->item.creator_orva_ids(), ElementsAre(0, 0));
}

TEST_F(WorkRecordsTest, LeavesRecordsInTheFoldersOfGamesForOfflinePlay) {
  OrvaSDKGlobal& global = OrvaSDKGlobal::Instance();
  const OrvaSpaceWorkID lake = NewWork("lake").sw_id(), hill = NewWork("hill").sw_id();
  Update({lake}, kWithDetail);
  EXPECT_FALSE(platform::PathExists(GetMetaCachePath(kExample, lake))) << "a game writes nothing";

  // The platform's process has a folder of its own.
  const std::string game_folder = folder_ + "/game";
  global.SetOrvaSDKType(kPlatformSide);
  SetGameFolder(kExample, game_folder);
  // Lake is cached without metadatas, so `kWithAll` fetches it again along with hill, and both get
  // a file.
  Update({lake, hill}, kWithAll);
  global.SetOrvaSDKType(kGameSide);
  SetGameFolder(kExample, "");
  CommonInfo::Instance().SetWStringValue(FolderKey::kUserDataFolder, game_folder);
  // Work 5 has an unreadable file and work 6 has none. Offline, both are left out without an
  // error.
  std::ofstream(platform::SystemPath(GetMetaCachePath(kExample, 5))) << "no record";

  // Without this, the memory cache would answer and the files would not be tested.
  for (OrvaSpaceWorkID work : {lake, hill}) RemoveMetadataCache(kAda, work);
  const auto calls = CallsOf("QueryItems");
  global.SetPlatformSystemState(kPlatformOffline);
  EXPECT_THAT(Update({lake, hill, 5, 6}, kWithAll), UnorderedElementsAre(Key(lake), Key(hill)));
  global.SetPlatformSystemState(kPlatformOnline);
  EXPECT_EQ(CallsOf("QueryItems"), calls);
  EXPECT_EQ(Update({lake}, kWithAll)[lake]->item.name(), "lake");
  EXPECT_EQ(CallsOf("QueryItems"), calls + 1) << "files count only while the platform is offline";
}

}  // namespace
}  // namespace pelmo
