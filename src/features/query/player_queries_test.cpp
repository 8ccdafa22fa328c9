#include <gmock/gmock.h>

#include "core/common_info.h"
#include "query/query_testing.h"
#include "service/sandbox_testing.h"

namespace pelmo {
namespace {

constexpr OrvaGameID kGame = 2000123;
constexpr OrvaID kAda = 700001, kBjorn = 700002, kChloe = 700003, kBanned = 700013, kStranger = 1;
constexpr OrvaID kShownBjorn = 12;

OrvaArray<OrvaID> List(std::initializer_list<OrvaID> ids) {
  OrvaArray<OrvaID> list;
  for (OrvaID id : ids) list.PushBack(id);
  return list;
}

std::string Summary(const OrvaArray<PlayerPersonalInfo>& players) {
  std::string text;
  for (const PlayerPersonalInfo& player : players) {
    text += std::to_string(player.orva_id) + " " + std::to_string(player.error_code) + " " +
            std::to_string(player.orva_level) + " " + player.nick_name.text() + "\n";
  }
  return text;
}

struct PlayersHandler final : IOrvaEvent {
  PlayersHandler() { CallbackMgr::Instance().AddCallback(kOrvaUsersInfoData, this); }
  ~PlayersHandler() { CallbackMgr::Instance().RemoveCallback(kOrvaUsersInfoData, this); }
  void OnOrvaEvent(uint32_t, EventBase* event) override {
    last = *static_cast<OrvaUsersInfoData*>(event);
    ++count;
  }
  OrvaUsersInfoData Next() {
    const int before = count;
    EXPECT_TRUE(PumpUntil([&] {
      CallbackMgr::Instance().PeekEvents();
      return count > before;
    }));
    return last;
  }
  OrvaUsersInfoData last;
  int count = 0;
};

/// One player is shown under another identifier.
void ShowBjornAsSomebodyElse() {
  QueryProtocolMgrImpl::Instance().SetPartners(
      {.get_real_orva_id = [](OrvaID id) { return id == kShownBjorn ? kBjorn : id; },
       .get_orva_display_id = [](OrvaID id) { return id == kBjorn ? kShownBjorn : 0; }});
}

TEST(PlayerQueries, TellTheGameOfPlayers) {
  SandboxHost::Instance();
  ShowBjornAsSomebodyElse();
  PlayersHandler handler;
  QueryProtocolMgr& queries = QueryProtocolMgr::Instance();

  ASSERT_EQ(queries.AsyncGetPlayersInfo(kGame, kAda, 0, false,
                                        List({kChloe, kShownBjorn, kChloe, kStranger}), "list"),
            kSuccess);
  OrvaUsersInfoData event = handler.Next();
  EXPECT_EQ(event.result, kSuccess);
  EXPECT_EQ(event.player, kAda);
  EXPECT_EQ(event.game, kGame);
  EXPECT_EQ(event.user_data, "list");
  EXPECT_EQ(Summary(event.user_info_list), "1 1018000 0 \n12 0 2 Björn\n700003 0 3 Chloé\n");
  EXPECT_THAT(event.user_info_list[1].email_address.text(), testing::StartsWith("r12.g2000123@"));
  EXPECT_THAT(event.user_info_list[1].avatar_url.text(), testing::EndsWith("/700002.png"));
  EXPECT_TRUE(event.user_info_list[0].email_address.empty());

  // A query for the real identifier gets the same one back.
  queries.AsyncGetPlayersInfo(kGame, kBjorn, 0, true, List({kBjorn, kChloe}), "");
  EXPECT_EQ(Summary(handler.Next().user_info_list), "700002 0 2 Björn\n700003 1018003 0 \n");
}

TEST(PlayerQueries, TellWhoeverWaits) {
  const SandboxHost& host = SandboxHost::Instance();
  ShowBjornAsSomebodyElse();
  CommonInfo::Instance().SetLongValue(LongKey::kGame, kGame);
  QueryProtocolMgr& queries = QueryProtocolMgr::Instance();
  OrvaArray<PlayerPersonalInfo> players;
  const OrvaArray<OrvaID> asked = List({kChloe, kBjorn, kChloe});
  EXPECT_EQ(queries.SyncGetPlayersInfo(asked, &players, false), kErrorInvalidParam)
      << "nobody is signed in";
  CommonInfo::Instance().SetLongValue(LongKey::kPlayer, kAda);
  EXPECT_EQ(queries.SyncGetPlayersInfo(asked, nullptr, false), kErrorInvalidParam);
  EXPECT_EQ(queries.SyncGetPlayersInfo({}, &players, false), kErrorInvalidParam);
  OrvaArray<OrvaID> too_many;
  too_many.resize(51);
  EXPECT_EQ(queries.SyncGetPlayersInfo(too_many, &players, false), kErrorInvalidParam);

  const std::string expected = "700003 0 3 Chloé\n12 0 2 Björn\n700003 0 3 Chloé\n";
  EXPECT_EQ(queries.SyncGetPlayersInfo(asked, &players, false), kSuccess);
  EXPECT_EQ(Summary(players), expected);
  for (const char* answer :
       {R"({"result": 5})", R"({"result": 0, "user_profile_list": [{}, {}, {}, {}]})"}) {
    host.AnswerNext("GetBatchUserProfile", answer);
    EXPECT_EQ(queries.SyncGetPlayersInfo(asked, &players, false), 1010013) << answer;
    EXPECT_EQ(Summary(players), expected) << "a failure leaves them alone";
  }
}

TEST(PlayerQueries, RefuseOrTellWhatWentWrong) {
  const SandboxHost& host = SandboxHost::Instance();
  PlayersHandler handler;
  QueryProtocolMgr& queries = QueryProtocolMgr::Instance();
  OrvaArray<OrvaID> fifty;
  for (OrvaID id = 1; id <= 50; ++id) fifty.PushBack(id);
  OrvaArray<OrvaID> more = fifty;
  more.PushBack(51);
  EXPECT_EQ(queries.AsyncGetPlayersInfo(kGame, kAda, 0, false, more, ""), kErrorInvalidParam);
  EXPECT_EQ(queries.AsyncGetPlayersInfo(kGame, kAda, 0, false, {}, ""), kErrorInvalidParam);
  EXPECT_EQ(queries.AsyncGetPlayersInfo(0, kAda, 0, false, fifty, ""), kErrorInvalidParam);
  EXPECT_EQ(queries.AsyncGetPlayersInfo(kGame, 0, 0, false, fifty, ""), kErrorInvalidParam);
  EXPECT_EQ(queries.AsyncGetPlayersInfo(kGame, kAda, 0, false, List({1, 0}), ""),
            kErrorInvalidParam);

  host.SetFaults(R"([{"do": "other_key"}])");
  EXPECT_EQ(queries.AsyncGetPlayersInfo(kGame, 0, 900001, false, fifty, "fifty"), kSuccess);
  const OrvaUsersInfoData event = handler.Next();
  EXPECT_EQ(event.result, 1030004);
  EXPECT_EQ(event.user_data, "fifty");
  EXPECT_TRUE(event.user_info_list.empty());
  EXPECT_EQ(handler.count, 1);
}

TEST(PlayerQueries, KnowWhoIsBanned) {
  const SandboxHost& host = SandboxHost::Instance();
  QueryProtocolMgr& queries = QueryProtocolMgr::Instance();
  PlayerBannedStatusInfo info;
  EXPECT_EQ(queries.SyncQueryPlayerBannedStatus(kGame, kBanned, &info), kSuccess);
  EXPECT_EQ(info.banned_status, 2u);
  EXPECT_EQ(info.ban_end_time, info.server_time + 86400);
  EXPECT_EQ(queries.SyncQueryPlayerBannedStatus(kGame, kAda, &info), kSuccess);
  EXPECT_EQ(info.banned_status, 1u);
  EXPECT_EQ(info.ban_end_time, 0u);

  const struct {
    std::string answer;
    int32_t result;
    uint32_t status;
  } cases[] = {
      {R"({"result": 0, "gameid": 2000123, "orvaid": 700013})", kSuccess, 1},  // says nothing
      {R"({"result": 5, "gameid": 2000123, "orvaid": 700013})", 1010013, 99},
      {R"({"result": 0, "gameid": 2000123, "orvaid": 700014})", kFailure, 99},
      {R"({"result": 0, "gameid": 2000124, "orvaid": 700013})", kFailure, 99},
      {R"({"result": 0})", kFailure, 99},
  };
  for (const auto& [answer, result, status] : cases) {
    host.AnswerNext("QueryPlayerIsBanned", answer);
    info.banned_status = 99;
    EXPECT_EQ(queries.SyncQueryPlayerBannedStatus(kGame, kBanned, &info), result) << answer;
    EXPECT_EQ(info.banned_status, status) << answer;
  }
  EXPECT_EQ(queries.SyncQueryPlayerBannedStatus(0, kAda, &info), kErrorInvalidParam);
  EXPECT_EQ(queries.SyncQueryPlayerBannedStatus(kGame, 0, &info), kErrorInvalidParam);
  EXPECT_EQ(queries.SyncQueryPlayerBannedStatus(kGame, kAda, nullptr), kErrorInvalidParam);
}

}  // namespace
}  // namespace pelmo
