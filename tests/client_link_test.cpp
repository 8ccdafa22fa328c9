// A game beside a platform client that comes late, hangs, dies and comes back.
//
//   client_link_test CLIENT
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <thread>

#include "account/login_helper.h"
#include "core/common_info.h"
#include "link/link_testing.h"
#include "link/pelmo_connector.h"
#include "orva/platform.h"

namespace pelmo {
namespace {

using Clock = std::chrono::steady_clock;

constexpr uint64_t kGame = 2000123;

std::string client_program;

/// Pumps as a game does.
bool FireUntil(const std::function<bool()>& done) { return PumpUntil(done, OrvaFireEvents); }

/// Whether there is a link to the client, as receivers are told.
struct Link final : PelmoReceiver {
  void OnConnected() override { is_up = true; }
  void OnServerPush(const PelmoMessage&) override {}
  void OnDisconnected() override { is_up = false; }

  bool is_up = false;
};

class ClientLink : public testing::Test {
 protected:
  ClientLink() { PelmoConnector::Instance().AddReceiver(link_); }
  ~ClientLink() override {
    client_.reset();
    EXPECT_TRUE(GoesDown());
  }

  void StartClient(const std::string& switches = {}) {
    client_.reset();
    client_.emplace(client_program + " --until-input-ends " + switches);
    ASSERT_TRUE(FireUntil([&] { return client_->Heard("ready"); }));
  }

  bool ComesUp() {
    return FireUntil([&] { return link_->is_up; });
  }
  bool GoesDown() {
    return FireUntil([&] { return !link_->is_up; });
  }

  /// Asks the client who plays.
  void Ask() {
    PlatformSDKProtocol request{.cmd = kQueryUserCommand, .game_id = kGame};
    PelmoConnector::Instance().SendData(
        request, [this](PelmoConnectorResult result, const PelmoMessage& answer) {
          answers_ += (answer ? answer->nick_name : std::to_string(result)) + " ";
        });
  }
  /// The answers since the last call.
  std::string Answers(size_t count) {
    FireUntil([&] {
      return std::count(answers_.begin(), answers_.end(), ' ') >= static_cast<ptrdiff_t>(count);
    });
    return std::exchange(answers_, {});
  }

  std::shared_ptr<Link> link_ = std::make_shared<Link>();
  std::optional<Program> client_;
  std::string answers_;
};

TEST_F(ClientLink, ComesUpWhenTheClientStartsLate) {
  Ask();
  EXPECT_EQ(answers_, "1 ") << "no client runs";
  answers_.clear();

  StartClient();
  EXPECT_TRUE(ComesUp());
  Ask();
  EXPECT_EQ(Answers(1), "Ada ");
  EXPECT_TRUE(FireUntil([] {
    return CommonInfo::Instance().GetStringValue(TextKey::kPlayerName) == "Ada";
  })) << "the game's own pipe brings what the client knows";
}

TEST_F(ClientLink, KnowsWhoIsSignedInToTheClient) {
  auto& login = static_cast<OrvaLoginHelperImpl&>(*OrvaPlatformFactory()->LoginHelper());
  const auto is_known = [&] { return login.IsAccountSameAsPelmo(nullptr) == kSuccess; };
  StartClient("--late-user");
  EXPECT_TRUE(FireUntil(is_known)) << "once the client has somebody";
  login.OnPelmoUser(900001, 700001);
  EXPECT_TRUE(is_known()) << "it is still the same";
}

TEST_F(ClientLink, ComesBackAfterTheClientWasKilled) {
  StartClient("--no-answers");
  Ask();
  ASSERT_TRUE(FireUntil([&] { return client_->Heard("request"); }));
  client_->Say(R"({"die": true})");
  EXPECT_EQ(Answers(1), "3 ");

  StartClient();
  EXPECT_TRUE(ComesUp()) << "by itself";
  for (int i = 0; i < 1000; ++i) Ask();
  std::string all;
  for (int i = 0; i < 1000; ++i) all += "Ada ";
  EXPECT_EQ(Answers(1000), all);
}

TEST_F(ClientLink, EndsRequestsToAClientThatHangs) {
  StartClient("--hang");
  const auto start = Clock::now();
  Ask();
  EXPECT_LT(Clock::now() - start, std::chrono::seconds(2)) << "the game goes on meanwhile";
  EXPECT_EQ(Answers(1), "3 ");
  EXPECT_LT(Clock::now() - start, std::chrono::seconds(10));
  StartClient();
  EXPECT_TRUE(ComesUp());
}

TEST_F(ClientLink, SurvivesWhatIsNoMessage) {
  StartClient();
  EXPECT_TRUE(ComesUp());
  client_->Say(R"({"text": "{\"cmd\": 5, "})");
  client_->Say(R"({"text": "[[[[[[[["})");
  Ask();
  EXPECT_EQ(Answers(1), "Ada ") << "the link is still there";

  client_->Say(R"({"length": 131073})");
  EXPECT_TRUE(GoesDown());
  Ask();
  EXPECT_EQ(Answers(1), "Ada ") << "over a new link";
}

TEST_F(ClientLink, ComesUpInAnEngineThatHasRestartedOnAnotherThread) {
  std::thread([this] {
    EXPECT_TRUE(OrvaInitialize(kGame, {}));
    StartClient();
    EXPECT_TRUE(ComesUp());
  }).join();
  EXPECT_TRUE(OrvaInitialize(kGame, {}));
}

}  // namespace
}  // namespace pelmo

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  if (argc != 2) return 2;
  pelmo::client_program = pelmo::platform::Quoted(argv[1]);
  pelmo::OrvaArray<pelmo::OrvaBaseString> arguments;
  arguments.PushBack("--orva_dev_mode");
  if (!OrvaInitialize(pelmo::kGame, arguments)) return 1;
  const int result = RUN_ALL_TESTS();
  OrvaFinalize();
  return result;
}
