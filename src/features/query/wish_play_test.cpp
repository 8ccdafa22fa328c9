#include <gtest/gtest.h>

#include "core/common_info.h"
#include "http/http_testing.h"
#include "query/query_protocol_mgr.h"
#include "service/sandbox_testing.h"
#include "service/url_config.h"

namespace pelmo {
namespace {

constexpr OrvaGameID kWish = 2000124, kOtherGame = 2000126;
constexpr uint64_t kAda = 900001, kBjorn = 900002;

void SignIn(uint64_t account) { CommonInfo::Instance().SetLongValue(LongKey::kAccount, account); }

TEST(WishPlay, IsFetchedOnceForEachPlayer) {
  const SandboxHost& host = SandboxHost::Instance();
  QueryProtocolMgr& queries = QueryProtocolMgr::Instance();
  OrvaURLConfig::Instance().SetConfiguredURL(51, host.Url("/web/wish_play"));
  const struct {
    uint64_t account;
    OrvaGameID game_id;
    bool subscribed;
    uint32_t fetches;  // up to now
  } questions[] = {
      {kAda, kWish, true, 1},    {kAda, kOtherGame, false, 1},
      {kBjorn, kWish, false, 2}, {kBjorn, kWish, false, 3},  // no wish yet
      {kAda, kWish, true, 3},
  };
  for (const auto& [account, game_id, subscribed, fetches] : questions) {
    SignIn(account);
    bool is_subscribed = !subscribed;
    EXPECT_EQ(queries.SyncQuerySubscribeWishPlayState(game_id, &is_subscribed), kSuccess);
    EXPECT_EQ(is_subscribed, subscribed) << account << " " << game_id;
    EXPECT_EQ(host.AskJson("/sandbox/requests").size(), fetches);
  }
  const std::string path = host.AskJson("/sandbox/requests")[0]["path"].asString();
  EXPECT_TRUE(path.starts_with("/web/wish_play?hvbid=900001&item=3&version=1&timestamp=")) << path;
}

TEST(WishPlay, TakesNoBadAnswer) {
  const HttpTestServer server;
  QueryProtocolMgr& queries = QueryProtocolMgr::Instance();
  bool is_subscribed = true;
  EXPECT_EQ(queries.SyncQuerySubscribeWishPlayState(0, &is_subscribed), kErrorInvalidParam);
  EXPECT_EQ(queries.SyncQuerySubscribeWishPlayState(kWish, nullptr), kErrorInvalidParam);
  EXPECT_EQ(queries.SyncQuerySubscribeWishPlayState(kWish, &is_subscribed), 1000000)
      << "there is no address";

  const struct {
    std::string status;
    std::string body;
    int32_t result;
  } answers[] = {
      {"200 OK", "", kFailure},
      {"200 OK", "{", kFailure},
      {"200 OK", "[7]", kFailure},
      {"200 OK", R"({"sub_item_list": 7})", kFailure},
      {"200 OK", R"({"sub_item_list": [2000124, -1]})", kFailure},
      {"200 OK", R"({"sub_item_list": [2000124, "x"]})", kFailure},
      {"200 OK", R"({"sub_item_list": [)" + std::string(70'000, ' ') + "]}", 1000200},  // cut off
      {"404 Not Found", R"({"sub_item_list": [2000124]})", 1000404},
      {"200 OK", "{}", kSuccess},
  };
  for (const auto& [status, body, result] : answers) {
    queries.SetQuerySubscribeStateUrl(
        server.Saying("HTTP/1.1 " + status + "\r\nContent-Length: " + std::to_string(body.size()) +
                      "\r\n\r\n" + body));
    queries.SetQuerySubscribeStateUrl("");  // changes nothing
    is_subscribed = true;
    EXPECT_EQ(queries.SyncQuerySubscribeWishPlayState(kWish, &is_subscribed), result) << body;
    EXPECT_FALSE(is_subscribed) << body;
  }
}

}  // namespace
}  // namespace pelmo
