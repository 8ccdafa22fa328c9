#include "orva/friend_push_msg.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>
#include <vector>

#include "core/common_info.h"
#include "service/sandbox_testing.h"

namespace pelmo {
namespace {

using ::testing::UnorderedElementsAre;

constexpr OrvaGameID kGame = 2000123;
constexpr uint64_t kAda = 900001, kBjorn = 900002, kChloe = 900003, kStranger = 900009;

OrvaArray<uint64_t> Accounts(uint64_t first, uint32_t count) {
  OrvaArray<uint64_t> accounts;
  for (uint32_t i = 0; i < count; ++i) accounts.PushBack(first + i);
  return accounts;
}

/// The messages that the sandbox has delivered, with their receivers.
std::string Delivered(const SandboxHost& host) {
  std::string text;
  for (const Json::Value& message : host.AskJson("/sandbox/messages")) {
    text += message["from"].asString() + " " + message["to"].asString() + " " +
            message["type"].asString() + " " + message["message"].asString() + "\n";
  }
  return text;
}

TEST(FriendPushMsg, ReachesFriendsWithAnyBytes) {
  const SandboxHost& host = SandboxHost::Instance();
  FriendPushMsg& messages = FriendPushMsg::Instance();
  CommonInfo::Instance().SetLongValue(LongKey::kAccount, kAda);
  EXPECT_EQ(messages.SendMessage(kGame, kBjorn, 7, "a\0\xFF", 3, false), kSuccess);
  EXPECT_EQ(messages.SendMessage(kGame, kStranger, 7, "a", 1, false), 2020001);
  CommonInfo::Instance().SetLongValue(LongKey::kAccount, kBjorn);  // another player signs in
  EXPECT_EQ(messages.SendMessageToAllFriends(kGame, 8, "b", 1, true), kSuccess);
  EXPECT_EQ(Delivered(host), "900001 900002 7 6100ff\n900002 900001 8 62\n");
}

TEST(FriendPushMsg, GoesToManyInParts) {
  const SandboxHost& host = SandboxHost::Instance();
  FriendPushMsg& messages = FriendPushMsg::Instance();
  host.SetFaults(R"([{"do": "answer", "times": 1, "answer": {"result": 5}}])");
  EXPECT_EQ(messages.SendMessageToUsers(kGame, Accounts(kAda, 51), 7, "a", 1), kSuccess);
  EXPECT_EQ(Delivered(host), "0 900051 7 61\n") << "the first part was not taken";

  host.SetFaults(R"([{"do": "answer", "answer": {"result": 5}}])");
  EXPECT_EQ(messages.SendMessageToUsers(kGame, Accounts(kAda, 2), 7, "a", 1), 1061004);
}

TEST(FriendPushMsg, SendsNothingInTheNameOfTheNextPlayer) {
  const SandboxHost& host = SandboxHost::Instance();
  host.SetFaults(R"([{"do": "delay", "seconds": 1, "times": 1}])");
  CommonInfo::Instance().SetLongValue(LongKey::kAccount, kAda);
  std::thread sender([] {
    EXPECT_EQ(FriendPushMsg::Instance().SendMessageToUsers(kGame, Accounts(kAda, 51), 7, "a", 1),
              kSuccess);
  });
  while (host.AskJson("/sandbox/requests").empty()) std::this_thread::yield();
  CommonInfo::Instance().SetLongValue(LongKey::kAccount, kBjorn);
  sender.join();
  EXPECT_EQ(host.AskJson("/sandbox/messages").size(), 50u);

  // Messages to one friend wait for each other.
  host.SetFaults(R"([{"do": "delay", "seconds": 1, "times": 1}])");
  CommonInfo::Instance().SetLongValue(LongKey::kAccount, kAda);
  OrvaResult results[2];
  const auto before = host.AskJson("/sandbox/requests").size();
  std::atomic<int> begun = 0;
  std::vector<std::thread> senders;
  for (OrvaResult& result : results) {
    senders.emplace_back([&] {
      ++begun;
      result = FriendPushMsg::Instance().SendMessage(kGame, kBjorn, 7, "b", 1, false);
    });
  }
  while (begun < 2 || host.AskJson("/sandbox/requests").size() == before) std::this_thread::yield();
  CommonInfo::Instance().SetLongValue(LongKey::kAccount, kChloe);
  for (std::thread& thread : senders) thread.join();
  EXPECT_THAT(results, UnorderedElementsAre(kSuccess, 1061004));
}

TEST(FriendPushMsg, RefusesWhatIsNoMessage) {
  const SandboxHost& host = SandboxHost::Instance();
  FriendPushMsg& messages = FriendPushMsg::Instance();
  EXPECT_EQ(messages.SendMessage(kGame, kBjorn, 7, "a", 0, false), 1061001);
  EXPECT_EQ(messages.SendMessageToAllFriends(kGame, 7, nullptr, 1, false), 1061001);
  EXPECT_EQ(messages.SendMessageToUsers(kGame, Accounts(kChloe, 1), 7, "", 0), 1061001);
  EXPECT_EQ(messages.SendMessageToUsers(kGame, {}, 7, "a", 1), 1061003);
  EXPECT_TRUE(host.AskJson("/sandbox/requests").empty());
}

}  // namespace
}  // namespace pelmo
