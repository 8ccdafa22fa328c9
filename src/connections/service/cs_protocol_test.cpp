#include "service/cs_protocol.h"

#include <gmock/gmock.h>

#include <thread>

#include "service/service_invoke.h"

namespace pelmo {
namespace {

using std::chrono::seconds;

/// Answers with `reply` from another thread, or not at all.
class Client final : public ICsProtocolMessage {
 public:
  enum Behaviour { kRefuses, kIsSilent, kAnswers };

  Client(Behaviour behaviour, const CsProtocolReply* reply)
      : behaviour_(behaviour), reply_(reply) {}

  uint32_t SendRequest(const std::string&, const std::string&, const std::vector<std::string>&,
                       Completion completion) override {
    if (behaviour_ == kRefuses) return 0;
    completion_ = std::move(completion);
    if (behaviour_ == kAnswers) worker_ = std::jthread([this] { completion_(reply_); });
    return 9;
  }
  void RemoveRequest(uint32_t tag) override { removed_ = tag; }

  uint32_t removed() const { return removed_; }
  /// Answers after the caller has given up.
  void AnswerLate() { completion_(reply_); }

 private:
  const Behaviour behaviour_;
  const CsProtocolReply* const reply_;
  Completion completion_;
  uint32_t removed_ = 0;
  std::jthread worker_;
};

TEST(CsProtocol, TellsWhatBecameOfARelayedCall) {
  const CsProtocolReply good{.data = "data"}, failed{.result = 1, .data = "data"}, empty;
  const struct {
    Client::Behaviour behaviour;
    const CsProtocolReply* reply;
    seconds limit;
    int32_t result;
    bool is_dealt_with;
    std::string data;
    uint32_t removed;
  } cases[] = {
      {Client::kAnswers, &good, seconds(30), 0, true, "data", 9},
      {Client::kAnswers, &failed, seconds(30), 1, true, "", 9},
      {Client::kAnswers, nullptr, seconds(30), 3, false, "", 9},
      {Client::kAnswers, &empty, seconds(30), 3, false, "", 9},
      {Client::kRefuses, nullptr, seconds(30), 1, false, "", 0},
      {Client::kIsSilent, &good, seconds(0), 2, true, "", 9},
  };
  for (const auto& [behaviour, reply, limit, result, is_dealt_with, data, removed] : cases) {
    const auto client = std::make_shared<Client>(behaviour, reply);
    ServiceInvoke::SetCsProtocolMessage(client);
    std::string received;
    const auto outcome = CsProtocolManager::Invoke("A.B", {}, "body", &received, limit);
    EXPECT_EQ(outcome.result, result);
    EXPECT_EQ(outcome.is_dealt_with, is_dealt_with) << result;
    EXPECT_EQ(received, data) << result;
    EXPECT_EQ(client->removed(), removed) << result;
    if (behaviour == Client::kIsSilent) client->AnswerLate();
  }
}

}  // namespace
}  // namespace pelmo
