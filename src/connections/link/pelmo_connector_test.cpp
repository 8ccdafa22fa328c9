/*
 * Runs the one connector of this process against a client program started beside it. A test steers
 * the client with command-line switches and JSON lines, reads back what it prints, and pumps on
 * the host's thread until the expected answers and events have arrived. Only the first call of
 * `SetGame` counts, so a test that needs no game, or a game outside development, relies on no
 * other test having set one earlier in the same process.
 */
#include "link/pelmo_connector.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <thread>
#include <vector>

#include "codec/json.h"
#include "link/link_testing.h"

namespace pelmo {
namespace {

// Ends with a space, so that a test can append a further switch directly.
const std::string kClient =
    platform::Quoted(ORVA_SANDBOX "/client.py") + " --until-input-ends --no-game-pipe ";

// Writes down what it is told as words in one string, so that a single comparison checks kind,
// number and order. A link that comes up and then brings a push with command 5 gives "up push5 ".
struct Receiver final : PelmoReceiver {
  void OnConnected() override { events += "up "; }
  void OnServerPush(const PelmoMessage& message) override {
    events += "push" + std::to_string(message->cmd) + " ";
  }
  void OnDisconnected() override { events += "down "; }

  std::string events;
};

class ConnectorTest : public testing::Test {
 protected:
  ConnectorTest() { PelmoConnector::Instance().AddReceiver(receiver_); }

  PelmoConnector& Connector() { return PelmoConnector::Instance(); }

  /// Asks who is signed in; the answer's name, or the failure's number, goes into `answers_`.
  void Ask() {
    PlatformSDKProtocol request{.cmd = kQueryUserCommand};
    // The callback writes into the fixture, so the test has to wait for it before it ends. Without
    // a link it runs before `SendData` returns, and a failure adds its number: `kConnectorNoLink`
    // gives "1 ".
    Connector().SendData(request, [this](PelmoConnectorResult result, const PelmoMessage& answer) {
      answers_ += (answer ? answer->nick_name : std::to_string(result)) + " ";
    });
  }
  // Waits for the length first and then compares the whole text, so a wrong answer fails at once
  // when it is long enough. For "Ada Ada " it pumps until 8 characters are there; a single "Ada "
  // has only 4.
  bool Answered(const std::string& answers) {
    return PumpUntil([&] { return answers_.size() >= answers.size(); }) && answers_ == answers;
  }
  bool Told(const std::string& events) {
    return PumpUntil([&] { return receiver_->events.size() >= events.size(); }) &&
           receiver_->events == events;
  }

  std::shared_ptr<Receiver> receiver_ = std::make_shared<Receiver>();
  std::string answers_;
};

TEST_F(ConnectorTest, HasNoLinkWithoutAClientOrAGame) {
  Ask();
  // No pumping is needed, because the failure is reported before `SendData` returns.
  EXPECT_EQ(answers_, "1 ");
  const Program client(kClient);
  ASSERT_TRUE(PumpUntil([&] { return client.Heard("ready"); }, [] {}));
  // A client runs by now, but without a game there is nothing to announce.
  EXPECT_FALSE(Connector().ConnectToPelmo());
}

TEST_F(ConnectorTest, AsksAndListens) {
  Program client(kClient);
  Connector().SetGame(2000123, true);
  ASSERT_TRUE(PumpUntil([&] { return client.Heard("ready"); }));
  Ask();
  Ask();
  EXPECT_TRUE(Answered("Ada Ada ")) << answers_;
  client.Say(R"({"push": {"cmd": 5, "game_id": "7"}})");
  // This line and the next must leave no event: the first is no message, and command 8 is refused
  // by `FromJson` without its `game_info_list`. So push6 has to follow push5 directly.
  client.Say(R"({"text": "no message"})");
  client.Say(R"({"push": {"cmd": 8}})");
  client.Say(R"({"push": {"cmd": 6, "game_id": "7"}})");
  EXPECT_TRUE(Told("up push5 push6 ")) << receiver_->events;
  EXPECT_FALSE(client.Heard("disorder"));

  client.Say(R"({"length": 131073})");
  // The link may be up again already: the client has just said that it started.
  EXPECT_TRUE(PumpUntil([&] { return receiver_->events.starts_with("up push5 push6 down "); }));
  Ask();
  // `answers_` keeps the two earlier names, so one new answer makes three.
  EXPECT_TRUE(Answered("Ada Ada Ada ")) << "a new link comes up: " << answers_;
}

TEST_F(ConnectorTest, BeginsOneLinkForAllThatAsk) {
  Program client(kClient);
  Connector().SetGame(2000123, true);
  ASSERT_TRUE(PumpUntil([&] { return client.Heard("ready"); }));
  std::atomic<int> answered = 0, failed = 0;
  {
    // Holds the threads until all eight are ready, so that their requests compete to begin the
    // link. It is declared before `threads`, whose destructors join while the latch still exists.
    std::latch start(8);
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i) {
      threads.emplace_back([&] {
        start.arrive_and_wait();
        PlatformSDKProtocol request{.cmd = kQueryUserCommand};
        Connector().SendData(request, [&](PelmoConnectorResult result, const PelmoMessage&) {
          ++(result == kConnectorOk ? answered : failed);
        });
      });
    }
  }
  EXPECT_TRUE(PumpUntil([&] { return answered + failed == 8; }));
  EXPECT_EQ(failed, 0);
  // A second link would have added another "up ".
  EXPECT_EQ(receiver_->events, "up ");
}

TEST_F(ConnectorTest, TakesABadAnswerForNone) {
  Program client(kClient + "--no-answers");
  Connector().SetGame(2000123, true);
  ASSERT_TRUE(PumpUntil([&] { return client.Heard("ready"); }));
  Ask();
  ASSERT_TRUE(PumpUntil([&] { return client.Heard("request"); }));
  // The request's `seq_id` isn't visible here, so every number from 1 to 19 is tried; the
  // connector counts from 1. The answer with a null name must end in failure 3, not in an empty
  // name.
  for (int number = 1; number < 20; ++number) {
    client.Say(R"({"push": {"cmd": 10, "nick_name": null, "seq_id": ")" + std::to_string(number) +
               "\"}}");
  }
  EXPECT_TRUE(Answered("3 ")) << answers_;
}

TEST_F(ConnectorTest, OutlivesTheClient) {
  Connector().SetGame(2000123, true);
  {
    // The inner block ends this client while the request is still unanswered, which must fail it
    // with 3 and tell the receiver "down".
    Program client(kClient + "--no-answers");
    ASSERT_TRUE(PumpUntil([&] { return client.Heard("ready"); }));
    Ask();
    ASSERT_TRUE(PumpUntil([&] { return client.Heard("request"); }));
  }
  EXPECT_TRUE(Answered("3 ")) << answers_;
  EXPECT_TRUE(Told("up down "));

  Program client(kClient + "--twice");
  EXPECT_TRUE(Told("up down up ")) << "the client calls when it starts";
  Ask();
  EXPECT_TRUE(Answered("3 Ada "));
}

TEST_F(ConnectorTest, GivesUpOnAClientThatNeverComes) {
  Program client(kClient + "--no-connect");
  Connector().SetGame(2000123, true);
  ASSERT_TRUE(PumpUntil([&] { return client.Heard("ready"); }));
  Ask();
  // The result is 3 and not 1, because a client was there and a link was begun, but it never came
  // up.
  EXPECT_TRUE(Answered("3 ")) << answers_ << receiver_->events;
  EXPECT_TRUE(client.Heard("announced"));
}

TEST_F(ConnectorTest, HidesUnsignedGamesUnlessInDevelopment) {
  // This relies on the test program itself being unsigned, so that `MakeAnnouncement` gives
  // nothing outside development.
  Connector().SetGame(2000123, false);
  Program client(kClient);
  ASSERT_TRUE(PumpUntil([&] { return client.Heard("ready"); }));
  Ask();
  EXPECT_TRUE(Answered("3 ")) << "once a worker has looked for the signature";
  EXPECT_FALSE(client.Heard("announced"));
  Ask();
  // The connector now knows that it may not announce the game, so the second request fails with 1
  // at once, without pumping.
  EXPECT_EQ(answers_, "3 1 ");
}

TEST_F(ConnectorTest, TellsAClientThatStartsMeanwhileOnlyOnce) {
  Connector().SetGame(2000123, true);
  Program client(kClient);
  while (!Connector().ConnectToPelmo()) std::this_thread::yield();  // before the client calls
  // The link that was just begun counts, so this call must not announce the game again.
  EXPECT_TRUE(Connector().ConnectToPelmo());
  ASSERT_TRUE(PumpUntil([&] { return client.Heard("ready"); }));
  Ask();
  EXPECT_TRUE(Answered("Ada "));
  EXPECT_EQ(receiver_->events, "up ");
  const std::string said = client.Output();
  // `find` and `rfind` would give different positions if the client had been told twice.
  EXPECT_EQ(said.find("announced"), said.rfind("announced")) << said;
}

TEST(PlatformMessage, IsReadStrictly) {
  // The expected text shows what is left out: `pelmo_id` and `seq_id` are 0 and missing, while
  // `err_code` is written even as "0".
  PlatformSDKProtocol states{.cmd = kQueryGameStatesCommand, .game_id = 5, .orva_id = 6};
  EXPECT_EQ(states.ToText(),
            "{\n\t\"cmd\" : 7,\n\t\"err_code\" : \"0\",\n\t\"game_id\" : \"5\",\n\t\"orva_id\" : "
            "\"6\"\n}\n");

  // Each text comes with whether it must be accepted. An `orva_id` may be a plain number, but a
  // `game_id` inside the list must be text.
  const std::pair<const char*, bool> cases[] = {
      {R"({"cmd": 10, "seq_id": "0", "orva_id": 12})", true},
      {R"({"cmd": "10"})", false},
      {R"([])", false},
      {R"({"cmd": 10, "seq_id": ""})", false},
      {R"({"cmd": 10, "seq_id": 1.5})", false},
      {R"({"cmd": 8, "game_info_list": [{"game_id": "1", "state": 2}]})", true},
      {R"({"cmd": 8, "game_info_list": [{"game_id": 1, "state": 2}]})", false},
      {R"({"cmd": 8})", false},
      {R"({"cmd": 9, "server_push": {"type": 1, "message": "m"}})", false},
      {R"({"cmd": 9, "server_push": {"type": 1, "message": "m", "message_length": 1}})", true},
  };
  for (const auto& [text, good] : cases) {
    Json::Value json;
    ASSERT_TRUE(ParseJsonString(text, &json));
    // A new object for each case, since a refused text can leave fields partly filled.
    EXPECT_EQ(PlatformSDKProtocol().FromJson(json), good) << text;
  }
}

}  // namespace
}  // namespace pelmo
