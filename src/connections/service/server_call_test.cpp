#include "service/server_call.h"

#include <gmock/gmock.h>

#include "base/log.h"
#include "core/sdk_global.h"
#include "orva/share/proto/cs/orva_id_message.pb.h"
#include "service/sandbox_testing.h"

namespace pelmo {
namespace {

using testing::HasSubstr;
using testing::Not;

constexpr ServerCall kCall{
    .name = "[Test]Ask", .method = "OrvaIDServer.GetHvbid", .refusal = ", refused with {}"};

::orva::GetHvbidRequest AskForAccount() {
  ::orva::GetHvbidRequest request;
  request.set_openid(700001);
  request.set_game_id(2000123);
  return request;
}

TEST(ServerCall, AnswersWithWhatBecameOfTheQuestion) {
  const SandboxHost& host = SandboxHost::Instance();
  const struct {
    const char* fault;
    int32_t result;
  } cases[] = {
      {R"("do": "delay", "seconds": 0)", kSuccess},
      {R"("do": "answer", "answer": {"result": 2250001})", kErrorBadReply},
      {R"("do": "status", "status": 404)", 1000404},
      {R"("do": "status", "status": 200, "text": "", "times": 1)", kSuccess},  // asks again
      {R"("do": "status", "status": 200, "text": "")", 1030009},
      {R"("do": "refuse")", 1000052},
      {R"("do": "other_key")", 1030004},
      {R"("do": "endless")", 1000023},
  };
  for (const auto& [fault, result] : cases) {
    host.SetFaults(std::string("[{") + fault + "}]");
    ::orva::GetHvbidResponse response;
    EXPECT_EQ(kCall.Ask(AskForAccount(), &response), result) << fault;
    EXPECT_EQ(response.hvb_id(), result == kSuccess ? 900001 : 0) << fault;
  }

  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);
  ::orva::GetHvbidResponse response;
  EXPECT_EQ(kCall.Ask(AskForAccount(), &response), 1030001);
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);
}

TEST(ServerCall, TellsTheLogWhatItIsToldToTell) {
  const SandboxHost& host = SandboxHost::Instance();
  const platform::TestFolder folder;
  ASSERT_TRUE(logger::Instance().Init({.name = "test", .folder = folder.path(), .encrypt = false}));
  logger::Instance().SetFileLevel(kTrace);

  ::orva::GetHvbidResponse response;
  host.AnswerNext("GetHvbid", R"({"result": 5})");
  kCall.Ask(AskForAccount(), &response);
  ServerCall quiet = kCall;
  quiet.name = "[Test]Quiet";
  quiet.request = quiet.response = "";
  host.SetFaults(R"([{"do": "show_header"}])");
  quiet.Ask(AskForAccount(), &response);
  logger::Instance().Stop();

  const std::string log = Common::ReadFileToString(logger::Instance().LogFilePath());
  EXPECT_THAT(log, HasSubstr("\t[Test]Ask, req = [openid: 700001 game_id: 2000123]\n"));
  EXPECT_THAT(log, HasSubstr("\t[Test]Ask, rsp = [result: 5]\n"));
  EXPECT_THAT(log, HasSubstr("\t[Test]Ask, refused with 5\n"));
  EXPECT_THAT(log, Not(HasSubstr("[Test]Quiet, r")));
  EXPECT_THAT(log, HasSubstr("\t[Test]Quiet, invoke failed, result = [1000502]\n"));
  EXPECT_THAT(log, HasSubstr("<td>text/x-proto-pbstring</td>")) << "the page is there";
  EXPECT_THAT(log, HasSubstr("<td>***</td>")) << "without the credential";
}

}  // namespace
}  // namespace pelmo
