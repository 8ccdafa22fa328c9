#include "works/user_space.h"

#include <gmock/gmock.h>

#include "core/sdk_global.h"
#include "orva/callback_mgr.h"
#include "service/url_config.h"
#include "tasks/task_testing.h"
#include "work_records/signatures.h"
#include "work_records/works_testing.h"
#include "works/work_list.h"

namespace pelmo {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::StartsWith;

UserSpaceBaseHelperImpl& Service() { return UserSpaceBaseHelperImpl::Instance(); }

class WorkListTest : public testing::Test, public IOrvaEvent {
 protected:
  WorkListTest() {
    AdaCalls();
    CallbackMgr::Instance().AddCallback(kAsyncQuerySpaceWorksResult, this);
    filter_.creator_ids.PushBack(kAda);
  }
  ~WorkListTest() override {
    CallbackMgr::Instance().RemoveCallback(kAsyncQuerySpaceWorksResult, this);
  }
  void OnOrvaEvent(uint32_t, EventBase* event) override {
    lists_.push_back(static_cast<AsyncQuerySpaceWorksResult&>(*event));
  }

  AsyncQuerySpaceWorksResult List(uint32_t offset, uint32_t max_works) {
    lists_.clear();
    EXPECT_EQ(Service().AsyncQuerySpaceWorks(ada_, filter_, offset, max_works,
                                             kOrvaSpaceWorkOrderByLastUpdateTime, options_, "list"),
              kSuccess);
    EXPECT_TRUE(PumpUntil([&] {
      CallbackMgr::Instance().PeekEvents();
      return !lists_.empty();
    }));
    EXPECT_EQ(lists_[0].player, kAda);
    EXPECT_EQ(lists_[0].user_data, "list");
    return lists_[0];
  }

  const UserSpaceRequiredDatas ada_{.orva_id = kAda, .game_id = kExample};
  OrvaSpaceWorkFilter filter_;
  OrvaQueryWorkFileOptions options_;
  std::vector<AsyncQuerySpaceWorksResult> lists_;
};

TEST_F(WorkListTest, AsksForPagesUpToTheEndOfItsWindow) {
  for (int i = 0; i < 35; ++i) NewWork("work " + std::to_string(i));
  const struct {
    uint32_t offset, max_works;
    int pages;
    uint32_t works;
    OrvaResult result;
  } cases[] = {{0, 10, 1, 10, kSuccess}, {0, 32, 2, 32, kSuccess},
               {0, 0, 2, 35, kSuccess},  {20, 32, 1, 12, kSuccess},
               {40, 0, 1, 0, kSuccess},  {10, 10, 0, 0, static_cast<OrvaResult>(-1)}};
  for (const auto& [offset, max_works, pages, works, result] : cases) {
    const auto calls = CallsOf("QuerySpaceWork");
    const AsyncQuerySpaceWorksResult list = List(offset, max_works);
    EXPECT_EQ(list.result, result) << offset << " to " << max_works;
    EXPECT_EQ(list.descriptors.count(), works) << offset << " to " << max_works;
    EXPECT_EQ(CallsOf("QuerySpaceWork") - calls, pages) << offset << " to " << max_works;
  }

  SandboxHost::Instance().SetFaults(R"([{"do": "delay", "seconds": 0, "path": "QuerySpaceWork",
      "times": 1}, {"do": "answer", "path": "QuerySpaceWork", "answer": {"retcode": 3}}])");
  const AsyncQuerySpaceWorksResult list = List(0, 0);
  EXPECT_EQ(list.result, kFailure);
  EXPECT_EQ(list.descriptors.count(), 30u) << "what came before the failure stays";
  EXPECT_EQ(list.total, 35u);
}

TEST_F(WorkListTest, FillsWhatIsAskedFor) {
  ::orva::SpaceWorkItem item = NewWork("lake");
  NewWork("a mod", ::orva::SPACE_WORK_TYPE_MOD);
  item.set_preview_url("http://a/lake.png");
  item.mutable_detail()->set_description("A lake");
  ::orva::EditSpaceWorkRequest edit;
  *edit.mutable_item() = item;
  AskUserSpace<::orva::EditSpaceWorkResponse>("EditSpaceWork", edit);
  ::orva::ScoreRequest score;
  score.set_orva_id(kAda);
  score.set_sw_id(item.sw_id());
  score.set_score(4);
  AskUserSpace<::orva::ScoreResponse>("Score", score);
  OrvaURLConfig::Instance().SetConfiguredURL(43, "https://a/%20/%I64u?work=%I64u&%s");

  filter_.types.PushBack(kOrvaSpaceWorkTypeScreenShot);
  AsyncQuerySpaceWorksResult list = List(0, 10);
  ASSERT_EQ(list.descriptors.count(), 1u);
  EXPECT_EQ(list.descriptors[0].id, item.sw_id());
  EXPECT_STREQ(list.descriptors[0].name.text(), "lake");
  EXPECT_TRUE(list.descriptors[0].url.empty() && list.descriptors[0].description.empty());

  options_ = {.with_url = true,
              .with_desc = true,
              .with_uploader_ids = true,
              .with_preview_url = true,
              .with_vote_details = true};
  for (int calls : {1, 1}) {
    const OrvaSpaceWorkDescriptor lake = List(0, 10).descriptors[0];
    EXPECT_EQ(lake.url, "https://a/%20/2000123?work=" + std::to_string(item.sw_id()) + "&%s");
    EXPECT_STREQ(lake.description.text(), "A lake");
    EXPECT_STREQ(lake.preview_url.text(), "http://a/lake.png");
    ASSERT_EQ(lake.uploader_ids.count(), 1u);
    ASSERT_EQ(lake.vote_details.count(), 1u);
    EXPECT_EQ(lake.vote_details[0].vote, kOrvaSpaceWorkRatingLike);
    EXPECT_EQ(lake.vote_details[0].count, 1u);
    EXPECT_EQ(CallsOf("GetScoreStats"), calls);
  }

  options_ = {.query_total_only = true};
  list = List(0, 10);
  EXPECT_EQ(list.total, 1u);
  EXPECT_TRUE(list.descriptors.empty());
}

TEST_F(WorkListTest, RefusesWhatItCannotAsk) {
  const auto ask = [&](const UserSpaceRequiredDatas& who) {
    return Service().AsyncQuerySpaceWorks(who, filter_, 0, 10, kOrvaSpaceWorkOrderByScore, options_,
                                          "");
  };
  EXPECT_EQ(ask({.orva_id = kAda}), kErrorUserSpaceIDorUserdataPathInvalid);
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);
  EXPECT_EQ(ask(ada_), kErrorPlatformOffline);
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);

  EXPECT_EQ(Service().OpenSpaceWork(ada_, 0), nullptr);
  EXPECT_EQ(Service().OpenSpaceWork({.orva_id = kAda}, 7), nullptr);
}

TEST(SpaceWorkVersions, AreThoseOfTheServers) {
  const WorkCaller ada = AdaCalls();
  ::orva::EditSpaceWorkRequest edit;
  *edit.mutable_item() = NewWork("a save", ::orva::SPACE_WORK_TYPE_GAME_SAVE);
  const OrvaSpaceWorkID work = edit.item().sw_id();
  for (uint32_t version : {1, 2}) {
    edit.mutable_item()->set_version_id(version);
    edit.mutable_item()->set_version("1." + std::to_string(version));
    AskUserSpace<::orva::EditSpaceWorkResponse>("EditSpaceWork", edit);
  }

  std::vector<SpaceWorkVersionInfo> versions;
  EXPECT_EQ(SyncQuerySpaceWorkVersions(ada, work, &versions), kSuccess);
  ASSERT_EQ(versions.size(), 2u);
  EXPECT_EQ(versions[0].version, "1.1");
  EXPECT_EQ(versions[1].version, "1.2");

  SandboxHost::Instance().AnswerNext("QuerySpaceWorkVersions", R"({"retcode": 5})");
  EXPECT_EQ(SyncQuerySpaceWorkVersions(ada, work, &versions), kFailure);
}

TEST(UserSpaceServer, MakesOneWorkThoughTheAnswerIsLost) {
  AdaCalls();
  const OrvaSpaceWorkID first = NewWork("first").sw_id();
  SandboxHost::Instance().SetFaults(R"([{"do": "cut", "path": "CreateSpaceWork", "times": 1}])");
  EXPECT_EQ(NewWork("second").sw_id(), first + 1);
  EXPECT_EQ(CallsOf("CreateSpaceWork"), 3);
  EXPECT_EQ(NewWork("third").sw_id(), first + 2);
}

TEST(Signatures, AreKnownByTheirPurpose) {
  const WorkCaller ada = AdaCalls();
  const OrvaSpaceWorkID work = NewWork("lake").sw_id();
  const std::string bucket = GetRecommendedBucket(ada).value();
  const std::vector<TicketParam> params = {
      {"old", SignType::kRead, 1}, {bucket, SignType::kWrite, 2}, {bucket, SignType::kRead, 3}};
  const auto tickets = BatchGetTicket(ada, work, params).value();
  ASSERT_EQ(tickets.size(), 3u);
  EXPECT_EQ(tickets.at(1).bucket_name, "old");
  EXPECT_EQ(tickets.at(2).bucket_name, bucket);
  EXPECT_NE(tickets.at(2).sign, tickets.at(3).sign);
  EXPECT_TRUE(tickets.at(2).url.ends_with("/"));
  EXPECT_EQ(GetTicket(ada, work, bucket, SignType::kRead).value().url, tickets.at(3).url);

  const auto data = [](int purpose, const std::string& sign = "s") {
    return R"({"retcode": 0, "sign": ")" + sign +
           R"(", "url": "http://a", "req_params": {"sw_id": 1,
               "type": 1, "bucket_name": "b", "seg": )" +
           std::to_string(purpose) + "}}";
  };
  for (const std::string& answers :
       {data(1) + "," + data(2), data(1) + "," + data(1) + "," + data(2),
        data(1) + "," + data(2) + "," + data(3, "")}) {
    SandboxHost::Instance().AnswerNext("BatchGetTicket",
                                       R"({"retcode": 0, "sign_datas": [)" + answers + "]}");
    EXPECT_EQ(BatchGetTicket(ada, work, params), std::nullopt) << answers;
  }
}

}  // namespace
}  // namespace pelmo
