#include <future>

#include "query/query_testing.h"
#include "service/sandbox_testing.h"
#include "tasks/stop.h"

namespace pelmo {
namespace {

constexpr OrvaGameID kGame = 2000123;
constexpr OrvaID kPlayer = 700001, kStranger = 1;
constexpr uint64_t kAccount = 900001;

OrvaArray<OrvaID> Players(uint32_t count) {
  OrvaArray<OrvaID> players;
  for (uint32_t i = 0; i < count; ++i) players.PushBack(kPlayer + i);
  return players;
}

TEST(IdentifierQueries, TranslateBothWays) {
  const SandboxHost& host = SandboxHost::Instance();
  QueryProtocolMgr& queries = QueryProtocolMgr::Instance();
  uint64_t account = 0;
  EXPECT_EQ(queries.SyncQueryHVBID(kGame, kPlayer, &account), kSuccess);
  EXPECT_EQ(account, kAccount);
  OrvaID player = 0;
  EXPECT_EQ(queries.SyncQueryOrvaID(kAccount, kGame, &player), kSuccess);
  EXPECT_EQ(player, kPlayer);
  EXPECT_EQ(queries.SyncQueryOrvaID(kStranger, kGame, &player), kSuccess);
  EXPECT_EQ(player, 0u);
  EXPECT_EQ(queries.SyncQueryHVBID(kGame, kPlayer, nullptr), kErrorInvalidParam);
  EXPECT_EQ(queries.SyncQueryOrvaID(kAccount, kGame, nullptr), kErrorInvalidParam);

  host.SetFaults(R"([{"do": "other_key"}])");
  EXPECT_EQ(queries.SyncQueryHVBID(kGame, kPlayer, &account), 1030004);
  EXPECT_EQ(account, kAccount) << "a failure leaves it alone";
}

TEST(IdentifierQueries, BringTheAnswerUnderItsTag) {
  const SandboxHost& host = SandboxHost::Instance();
  QueryProtocolMgr& queries = QueryProtocolMgr::Instance();
  // The second answer comes first.
  host.SetFaults(R"([{"do": "delay", "seconds": 0.2, "times": 1}])");
  const uint32_t first = queries.AsyncQueryOrvaID(kAccount, kGame);
  ASSERT_TRUE(PumpUntil([&] { return host.AskJson("/sandbox/requests").size() == 1; }));
  const uint32_t second = queries.AsyncQueryOrvaID(kAccount + 1, kGame);
  const auto second_record = Receive<OrvaQueryOrvaIDResult>(kOrvaQueryOrvaIDResult, second);
  const auto first_record = Receive<OrvaQueryOrvaIDResult>(kOrvaQueryOrvaIDResult, first);
  EXPECT_EQ(first_record.event_tag, first);
  EXPECT_EQ(first_record.orva_id, kPlayer);
  EXPECT_EQ(second_record.orva_id, kPlayer + 1);

  for (const auto& [fault, result] :
       {std::pair(R"([{"do": "status", "status": 404}])", 1000404),
        {R"([{"do": "answer", "answer": {"result": 5, "orvaid": 7}}])", 1010013}}) {
    host.SetFaults(fault);
    const auto failure = Receive<OrvaQueryOrvaIDResult>(kOrvaQueryOrvaIDResult,
                                                        queries.AsyncQueryOrvaID(kAccount, kGame));
    EXPECT_EQ(failure.result, result);
    EXPECT_EQ(failure.hvb_id, kAccount);
    EXPECT_EQ(failure.game_id, kGame);
    EXPECT_EQ(failure.orva_id, 0u);
  }
}

TEST(IdentifierQueries, AskForFiftyPlayersAtOnce) {
  const SandboxHost& host = SandboxHost::Instance();
  QueryProtocolMgr& queries = QueryProtocolMgr::Instance();
  OrvaArray<uint64_t> accounts;
  EXPECT_EQ(queries.SyncBatchQueryHVBID(kGame, {}, &accounts), kFailure);
  EXPECT_EQ(queries.SyncBatchQueryHVBID(kGame, Players(1), nullptr), kFailure);

  auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(queries.SyncBatchQueryHVBID(kGame, Players(51), &accounts), kSuccess);
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(200));
  EXPECT_EQ(host.AskJson("/sandbox/requests").size(), 2u);
  ASSERT_EQ(accounts.count(), 51u);
  EXPECT_EQ(accounts[50], kAccount + 50);

  // A batch that fails is left out, and what the array had stays.
  host.SetFaults(R"([{"do": "other_key", "times": 1}])");
  start = std::chrono::steady_clock::now();
  EXPECT_EQ(queries.SyncBatchQueryHVBID(kGame, Players(51), &accounts), kSuccess);
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(200));
  ASSERT_EQ(accounts.count(), 52u);
  EXPECT_EQ(accounts[51], kAccount + 50);
}

TEST(IdentifierQueries, EndWithTheLibrary) {
  const SandboxHost& host = SandboxHost::Instance();
  host.SetFaults(R"([{"do": "delay", "seconds": 60}])");
  OrvaArray<uint64_t> accounts;
  auto batches = std::async(std::launch::async, [&] {
    return QueryProtocolMgr::Instance().SyncBatchQueryHVBID(kGame, Players(1000), &accounts);
  });
  ASSERT_TRUE(PumpUntil([&] { return host.AskJson("/sandbox/requests").size() == 1; }));
  RequestLibraryStop();
  EXPECT_EQ(batches.wait_for(std::chrono::seconds(1)), std::future_status::ready);
  EXPECT_EQ(batches.get(), kFailure);
}

}  // namespace
}  // namespace pelmo
