#include "platform/window.h"

#include <thread>
#include <vector>

#include "platform/error.h"
#include "platform/process.h"
#include "platform/process_testing.h"

namespace pelmo::platform {
namespace {

using namespace std::chrono_literals;

const std::string kTitle = "WINDOW_" + std::to_string(CurrentProcessId()) + "_";

class WindowTest : public testing::Test {
 protected:
  std::unique_ptr<MessageWindow> MakeWindow(const std::string& title) {
    return MessageWindow::Create("static", title, [this](const WindowMessage& message) {
      std::string data(message.data.size(), ' ');
      std::copy(message.data.begin(), message.data.end(),
                std::as_writable_bytes(std::span(data)).begin());
      seen_ += std::to_string(message.number) + ":" + std::to_string(message.first) + data + " ";
      return message.first + 1;
    });
  }

  std::string seen_;
  std::unique_ptr<MessageWindow> window_ = MakeWindow(kTitle + "a");
};

TEST_F(WindowTest, AnswersOtherProcesses) {
  EXPECT_EQ(MakeWindow(kTitle + "a"), nullptr);
  ChildProcess child([this](const auto&) {
    window_.reset();  // the forked copy of the window would answer in place of the parent's
    auto peer = WindowPeer::Find("static", kTitle + "a");
    if (!peer || WindowPeer::Find("other", kTitle + "a")) return 1;
    const std::string data(100'000, '.');
    if (!peer->Post({.number = 0x401})) return 2;
    auto answer = peer->Send(
        {.number = kCopyDataMessage, .first = 7, .data = std::as_bytes(std::span(data))}, 30s);
    return answer == 8 ? 0 : 3;
  });
  while (seen_.size() < 100'000) DispatchWindowMessages();
  EXPECT_EQ(child.Wait(), 0);
  EXPECT_EQ(seen_, "1025:0 74:7" + std::string(100'000, '.') + " ");
}

TEST_F(WindowTest, AreFoundWhileTheyLive) {
  auto other = MakeWindow(kTitle + "b");
  // Many may look before the window's thread comes to answer.
  std::vector<std::optional<WindowPeer>> peers(20);
  for (auto& peer : peers) peer = WindowPeer::Find("static", kTitle + "b");
  EXPECT_TRUE(peers.back()->Post({.number = 2}));
  other.reset();
  EXPECT_FALSE(WindowPeer::Find("static", kTitle + "b"));
  DispatchWindowMessages();
  EXPECT_EQ(seen_, "");
}

TEST_F(WindowTest, WaitForAHangingOneIsBounded) {
  std::jthread sender([&] {  // this window's thread is busy
    auto peer = WindowPeer::Find("static", kTitle + "a");
    EXPECT_FALSE(peer->Send({.number = 1, .first = 1}, 20ms));
    EXPECT_EQ(LastError(), kTimeout);
    EXPECT_FALSE(peer->Post({.number = 2})) << "its answer may still come";

    peer = WindowPeer::Find("static", kTitle + "a");
    std::stop_source stop;
    stop.request_stop();
    EXPECT_FALSE(peer->Send({.number = 3}, 1h, stop.get_token()));
    EXPECT_EQ(LastError(), kOperationAborted);
  });
  sender.join();
  DispatchWindowMessages();
  EXPECT_EQ(seen_, "1:1 3:0 ") << "what was sent still arrives";
}

TEST_F(WindowTest, HandlesItsOwnMessagesWhileItWaits) {
  std::unique_ptr<MessageWindow> other;
  std::atomic<bool> ready = false, done = false;
  std::jthread partner([&] {  // answers only after it has been answered itself
    other = MessageWindow::Create("static", kTitle + "b", [](const WindowMessage&) {
      return *WindowPeer::Find("static", kTitle + "a")->Send({.number = 3, .first = 5}, 30s);
    });
    ready = true;
    while (!done) DispatchWindowMessages();
    other.reset();
  });
  while (!ready) std::this_thread::yield();
  EXPECT_EQ(WindowPeer::Find("static", kTitle + "b")->Send({.number = 1}, 30s), 6u);
  EXPECT_EQ(seen_, "3:5 ");
  done = true;
}

TEST_F(WindowTest, MayGoAwayInItsOwnHandler) {
  window_ = MessageWindow::Create("static", kTitle + "c", [this](const WindowMessage&) {
    window_.reset();
    return 0;
  });
  window_->Post(1, 0, 0);
  window_->Post(2, 0, 0);
  DispatchWindowMessages();
  EXPECT_EQ(window_, nullptr);
}

TEST_F(WindowTest, AreNotMissedAtTheEndOfTheirThread) {
  std::thread([] {
    struct Host {
      ~Host() {
        DispatchWindowMessages();
        EXPECT_EQ(MessageWindow::Create("static", kTitle + "e", {}), nullptr);
      }
      std::unique_ptr<MessageWindow> window;
    };
    thread_local Host host;
    host.window = MessageWindow::Create("static", kTitle + "d", [](const WindowMessage&) {
      ADD_FAILURE() << "its thread has ended";
      return 0;
    });
    host.window->Post(1, 0, 0);
  }).join();
}

}  // namespace
}  // namespace pelmo::platform
