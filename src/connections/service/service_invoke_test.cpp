#include "service/service_invoke.h"

#include <gtest/gtest.h>

#include "core/sdk_global.h"
#include "orva/callback_mgr.h"
#include "orva/platform_side.h"
#include "orva/share/proto/cs/orva_id_message.pb.h"
#include "service/sandbox_testing.h"

namespace pelmo {
namespace {

constexpr uint64_t kPlayer = 700001, kGame = 2000123;
const std::string kGetHvbid = "OrvaIDServer.GetHvbid";

::orva::GetHvbidRequest AskForAccount() {
  ::orva::GetHvbidRequest request;
  request.set_openid(kPlayer);
  request.set_game_id(kGame);
  return request;
}

TEST(ServiceInvoke, WritesTheResultAnewForEachCall) {
  SandboxHost::Instance();
  ::orva::GetHvbidResponse response;
  InvokeResult result;
  ServiceInvoke::Invoke(kGetHvbid, AskForAccount(), &response, &result);
  EXPECT_TRUE(result.ok);
  EXPECT_EQ(result.error, 0u);

  // A request without its required fields; then one of a library that is offline.
  ServiceInvoke::Invoke(kGetHvbid, ::orva::PlayerID(), &response, &result);
  EXPECT_FALSE(result.ok);
  EXPECT_EQ(result.error, 1030020u);

  ServiceInvoke::Invoke(kGetHvbid, AskForAccount(), &response, &result);
  EXPECT_TRUE(result.ok);
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);
  ServiceInvoke::Invoke(kGetHvbid, AskForAccount(), &response, &result);
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);
  EXPECT_FALSE(result.ok);
  EXPECT_EQ(result.error, 1030001u);
  EXPECT_EQ(result.attempt_count, 0u);
}

/// A connection to the platform's client over which no reply ever comes.
struct DeadEnd final : ICsProtocolMessage {
  enum End { kAtOnce, kWhileItWaits, kWithoutWords };

  explicit DeadEnd(End dead_end) : end(dead_end) {}
  uint32_t SendRequest(const std::string&, const std::string&, const std::vector<std::string>&,
                       Completion completion) override {
    const CsProtocolReply empty;
    if (end != kAtOnce) completion(end == kWithoutWords ? &empty : nullptr);
    return end == kAtOnce ? 0 : 1;
  }
  void RemoveRequest(uint32_t) override {}

  const End end;
};

TEST(ServiceInvoke, MakesItsLastAttemptItselfWhereTheClientDoesNot) {
  const SandboxHost& host = SandboxHost::Instance();
  for (DeadEnd::End end : {DeadEnd::kAtOnce, DeadEnd::kWhileItWaits, DeadEnd::kWithoutWords}) {
    ServiceInvoke::SetCsProtocolMessage(std::make_shared<DeadEnd>(end));
    host.SetFaults(R"([{"do": "status", "status": 500, "times": 2}])");
    ::orva::GetHvbidResponse response;
    const InvokeResult result = ServiceInvoke::InvokeWithQos(kGetHvbid, AskForAccount(), &response);
    EXPECT_TRUE(result.ok) << end;
    EXPECT_EQ(result.attempt_count, 3u) << end;
  }
  ServiceInvoke::SetCsProtocolMessage(nullptr);
}

TEST(ServiceInvoke, ReportsAReplyOfAnotherKindOnThePlatformsSide) {
  struct Handler final : IOrvaEvent {
    void OnOrvaEvent(uint32_t, EventBase* event) override {
      numbers.push_back(static_cast<ReportErrorLogEvent*>(event)->error_number);
    }
    std::vector<int32_t> numbers;
  } handler;
  CallbackMgr::Instance().AddCallback(kReportErrorLogEvent, &handler);
  SandboxHost::Instance();
  testing::internal::CaptureStderr();
  for (const auto& [side, reports] : {std::pair(kGameSide, 0u), {kPlatformSide, 1u}}) {
    OrvaSDKGlobal::Instance().SetOrvaSDKType(side);
    SandboxHost::Instance().AnswerNext(kGetHvbid, R"({"result": 0})");
    ::orva::PlayerID response;  // needs more than that
    const InvokeResult result =
        ServiceInvoke::InvokeWithQos(kGetHvbid, AskForAccount(), &response, {});
    EXPECT_FALSE(result.ok);
    EXPECT_EQ(result.error, 1030009u);
    CallbackMgr::Instance().PeekEvents();
    EXPECT_EQ(handler.numbers, std::vector<int32_t>(reports, 1030009));
  }
  CallbackMgr::Instance().RemoveCallback(kReportErrorLogEvent, &handler);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "") << "that belongs to the game";
}

}  // namespace
}  // namespace pelmo
