/*
 * Runs the manager against the overlay's end of each channel, opened in the same process, and
 * checks what arrives there, what comes back and what is refused. The fixture names processes 100
 * and 200 as the game's, and each test adds the channels it needs. The manager is one shared
 * object, so the fixture closes all channels after a test; the next one counts on starting with
 * none.
 */
#include "overlay/cross_mgr.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <vector>

#include "bus/kp_proxy.h"
#include "core/sdk_global.h"
#include "link/named_pipe_mgr.h"
#include "orva/callback_mgr.h"
#include "orva/platform_side.h"
#include "platform/process_testing.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

constexpr OrvaGameID kGame = 2000123;

GameMessage CloseRequest() {
  GameMessage envelope;
  envelope.set_cmd(ORVA_GT_CLOSE_BROWSER_REQUEST);
  envelope.mutable_close_browser_request()->set_game_id(kGame);
  return envelope;
}

/// The overlay's end of a channel.
class Overlay {
 public:
  explicit Overlay(uint32_t process) {
    EXPECT_EQ(end_.initialize("10.0.0.2", "10.0.0.1",
                              static_cast<int32_t>(process + kFirstOverlayChannel)),
              0);
  }
  // `length` goes in as the room and comes back as the number of bytes received. A failed read
  // gives 0, so a missing package shows up as a wrong size.
  size_t Receive() {
    std::vector<char> package(20'000);
    size_t length = package.size();
    return end_.recv(package.data(), &length) == 0 ? length : 0;
  }
  void Say(const std::string& text) { EXPECT_EQ(end_.send(text.data(), text.size()), 0); }

 private:
  bus::CKP_Proxy end_;
};

class CrossMgr : public platform::FolderTest {
 protected:
  CrossMgr() {
    setenv("SystemRoot", folder_.c_str(), 1);
    OrvaSDKGlobal::Instance().SetOrvaSDKType(kPlatformSide);
    NamedPipeMgr::Instance().SetGameProcess(kGame, {100, 200});
  }
  ~CrossMgr() override { manager_.RemoveAllChannels(); }

  // Sends to the game's channel number, 1,702,000,123, which is not the channel of either process;
  // the manager has to find 100 and 200 behind it.
  bool Send(const GameMessage& envelope) {
    return manager_.ForwardPackageSendFromGame(OverlayChannelOf(kGame), &envelope);
  }

  OrvaCrossMgr& manager_ = OrvaCrossMgr::Instance();
};

TEST_F(CrossMgr, ReachesEveryProcessOfAGameThatHasAChannel) {
  EXPECT_FALSE(manager_.IsChannelAvailable(OverlayChannelOf(kGame)));
  EXPECT_FALSE(Send(CloseRequest()));

  ASSERT_TRUE(manager_.AddChannel(200));
  Overlay second(200);
  EXPECT_TRUE(manager_.IsChannelAvailable(OverlayChannelOf(kGame)));
  EXPECT_FALSE(manager_.IsChannelAvailable(OverlayChannelOf(kGame + 1)));
  EXPECT_TRUE(Send(CloseRequest()));
  EXPECT_EQ(second.Receive(), 11'656u);

  ASSERT_TRUE(manager_.AddChannel(100));
  Overlay first(100);
  EXPECT_TRUE(Send(CloseRequest()));
  EXPECT_EQ(first.Receive(), 11'656u);
  EXPECT_EQ(second.Receive(), 11'656u);

  first.Say("one");
  second.Say(std::string(100'000, 'x'));
  std::vector<size_t> sizes;
  manager_.Receive([&](std::string_view answer) { sizes.push_back(answer.size()); });
  // Process 100 comes first although its channel was added last. The second answer is far larger
  // than a package, so answers are not bound to that size.
  EXPECT_EQ(sizes, (std::vector<size_t>{3, 100'000}));

  manager_.RemoveChannel(100);
  manager_.RemoveChannel(200);
  EXPECT_FALSE(Send(CloseRequest()));
}

TEST_F(CrossMgr, IsFullWhenNobodyReads) {
  ASSERT_TRUE(manager_.AddChannel(100));
  int sent = 0;
  while (Send(CloseRequest())) ++sent;
  // 22 packages of 11,656 bytes make 256,432. The channel has no room for the next one, and the
  // send returns false.
  EXPECT_EQ(sent, 22);
}

struct Sources final : IOrvaEvent {
  void OnOrvaEvent(uint32_t, EventBase* event) override {
    const auto& update = static_cast<const OrvaFriendsSourceUpdate&>(*event);
    EXPECT_EQ(update.game, kGame);
    EXPECT_EQ(update.update_result, kSuccess);
    heard.push_back(update.is_in_source);
  }
  std::vector<bool> heard;
};

TEST_F(CrossMgr, TellsWhereOthersCanJoinWhetherOrNotThereIsAnOverlay) {
  Sources sources;
  CallbackMgr::Instance().AddCallback(kOrvaFriendsSourceUpdate, &sources);
  GameMessage envelope;
  envelope.set_cmd(ORVA_GT_UPDATE_GAME_SOURCE_STATE);
  auto& state = *envelope.mutable_update_game_source_state();
  state.set_game_id(kGame);
  state.set_source_state(::orva::orva_common_protocol::SOURCE_STATE_IN_SOURCE);
  // Both sends fail because no channel was added, yet each request must raise its event. Only the
  // parameter changes between them, so its absence is what makes the first event say false.
  EXPECT_FALSE(Send(envelope));
  state.set_source_param("room=1");
  EXPECT_FALSE(Send(envelope));
  CallbackMgr::Instance().PeekEvents();
  EXPECT_EQ(sources.heard, (std::vector<bool>{false, true})) << "one for each request";
}

}  // namespace
}  // namespace pelmo
