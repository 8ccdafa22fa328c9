#include "service/service_invoke.h"

#include <gtest/gtest.h>

#include "core/sdk_global.h"
#include "orva/callback_mgr.h"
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
  ServiceInvoke::SetOfflineMode(true);
  ServiceInvoke::Invoke(kGetHvbid, AskForAccount(), &response, &result);
  ServiceInvoke::SetOfflineMode(false);
  EXPECT_FALSE(result.ok);
  EXPECT_EQ(result.error, 1030001u);
  EXPECT_EQ(result.attempt_count, 0u);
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
}

}  // namespace
}  // namespace pelmo
