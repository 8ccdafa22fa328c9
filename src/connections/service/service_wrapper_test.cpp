#include "service/service_wrapper.h"

#include <gmock/gmock.h>

#include "orva/share/proto/cs/user_profile_message.pb.h"
#include "service/sandbox_testing.h"

namespace pelmo {
namespace {

constexpr uint64_t kPlayer = 700001, kGame = 2000123;
const std::string kGetProfiles = "UserProfileServer.GetBatchUserProfile";

struct GameQuery {
  void ToJson(Json::Value* json) const { (*json)["game_ids"].append("2000124"); }
};

struct GameNames {
  bool FromJson(const Json::Value& json) {
    return ReadJsonString(json["items"][0], "game_name", &name);
  }
  std::string name;
};

class ServiceWrapper : public testing::Test {
 protected:
  void SignIn() {
    CommonInfo::Instance().SetLongValue(LongKey::kPlayer, kPlayer);
    CommonInfo::Instance().SetLongValue(LongKey::kGame, kGame);
  }

  const SandboxHost& host_ = SandboxHost::Instance();
  OrvaServiceWrapper service_;
  ::orva::GetBatchUserProfileRequest request_;
  ::orva::GetBatchUserProfileResponse response_;
};

TEST_F(ServiceWrapper, AsksNothingForNobody) {
  GameNames names;
  EXPECT_FALSE(service_.Request(kGetProfiles, request_, &response_));
  EXPECT_FALSE(service_.Request("/web/data_filter/game_info/by_game_id", GameQuery(), &names));
  EXPECT_TRUE(host_.AskJson("/sandbox/requests").empty());
}

TEST_F(ServiceWrapper, StampsTheRequestAndNumbersTheOutcome) {
  SignIn();
  request_.set_gameid(kGame);
  const struct {
    const char* fault;
    bool ok;
    int32_t transfer_error, result_code;
  } cases[] = {
      {R"("do": "status", "status": 502)", false, 0, 1000502},
      {R"("do": "refuse")", false, 52, 1000052},
      {R"("do": "no_error_header")", true, 0, 1030007},
      {R"("do": "error", "code": 2010001)", true, 0, 2010001},
      {R"("do": "delay", "seconds": 0)", true, 0, 0},
  };
  for (const auto& [fault, ok, transfer_error, result_code] : cases) {
    host_.SetFaults(std::string("[{") + fault + "}]");
    EXPECT_EQ(service_.Request(kGetProfiles, request_, &response_), ok) << fault;
    EXPECT_EQ(service_.ok(), ok) << fault;
    EXPECT_EQ(service_.transfer_error(), transfer_error) << fault;
    EXPECT_EQ(service_.result_code(), result_code) << fault;
  }
  const ::orva::SessionStamp& stamp = request_.stamp();
  EXPECT_EQ(stamp.credential().userid(), kPlayer);
  EXPECT_EQ(stamp.credential().gameid(), kGame);
  EXPECT_EQ(stamp.credential().userid_type(), ::orva::EnumUserIdTypeOrvaId);
  EXPECT_FALSE(stamp.session_id().guid().empty());
}

/// The server refuses queries without their stamp and format.
TEST_F(ServiceWrapper, AsksTheWebSite) {
  SignIn();
  const std::string query = "/web/data_filter/game_info/by_game_id";
  GameNames names;
  EXPECT_TRUE(service_.Request(query, GameQuery(), &names));
  EXPECT_EQ(names.name, "Harbour Lights");
  host_.AnswerNext(query, R"({"items": []})");
  EXPECT_FALSE(service_.Request(query, GameQuery(), &names)) << "the answer has no name";
  EXPECT_FALSE(service_.ok());
}

}  // namespace
}  // namespace pelmo
