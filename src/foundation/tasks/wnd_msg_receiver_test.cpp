#include "tasks/wnd_msg_receiver.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "platform/process.h"

namespace pelmo {
namespace {

class Receiver final : public WndMsgReceiver {
 public:
  std::vector<uint64_t> seen;
  std::thread::id thread;

 private:
  void OnWndMsg(const platform::WindowMessage& message) override {
    seen.insert(seen.end(), {message.number, message.first, message.second});
    thread = std::this_thread::get_id();
    if (message.number == 2) throw 1;
  }
};

TEST(WndMsgReceiver, HandlesMessagesOnTheThreadOfItsWindow) {
  const std::string title = fmt::format("WND_MSG_RECEIVER_TEST_{}", platform::CurrentProcessId());
  Receiver receiver;
  EXPECT_FALSE(receiver.Post(1, 2, 3));
  ASSERT_TRUE(receiver.Create(title));
  EXPECT_FALSE(receiver.Create());

  std::jthread([&] { EXPECT_TRUE(receiver.Post(1, 1ull << 40, 3)); }).join();
  EXPECT_TRUE(receiver.seen.empty());
  platform::DispatchWindowMessages();

  std::atomic<bool> answered = false;
  std::jthread sender([&] {
    auto window = platform::WindowPeer::Find("static", title);
    ASSERT_TRUE(window);
    const auto answer =
        window->Send({.number = 2, .first = 4, .second = 5}, std::chrono::seconds(30));
    EXPECT_EQ(answer, 0u);
    answered = true;
  });
  while (!answered) platform::DispatchWindowMessages();
  EXPECT_EQ(receiver.seen, (std::vector<uint64_t>{1, 1ull << 40, 3, 2, 4, 5}));
  EXPECT_EQ(receiver.thread, std::this_thread::get_id());

  EXPECT_TRUE(receiver.Destroy());
  EXPECT_FALSE(receiver.Post(1, 2, 3));
  EXPECT_FALSE(platform::WindowPeer::Find("static", title));
}

TEST(WndMsgReceiver, HasATitleOfItsOwn) {
  Receiver receiver;
  ASSERT_TRUE(receiver.Create());
  const auto address = reinterpret_cast<uintptr_t>(static_cast<WndMsgReceiver*>(&receiver));
  EXPECT_TRUE(platform::WindowPeer::Find("static", fmt::format("GOSK_CORE_WND_{:016X}", address)));
}

}  // namespace
}  // namespace pelmo
