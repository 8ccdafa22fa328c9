#include "platform/thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <csignal>
#include <thread>

namespace pelmo::platform {
namespace {

using namespace std::chrono_literals;

TEST(Thread, CanBeLeftBehind) {
  auto release = std::make_shared<std::atomic<bool>>(false);
  {
    Thread thread;
    ASSERT_TRUE(thread.Start([release] { release->wait(false); }));
    EXPECT_NE(thread.id(), CurrentThreadId());
    EXPECT_FALSE(thread.JoinFor(10ms));
    EXPECT_TRUE(thread.is_running());
  }
  EXPECT_EQ(release.use_count(), 2) << "it keeps what it needs";
  *release = true;
  release->notify_all();
  while (release.use_count() > 1) std::this_thread::yield();
}

TEST(Thread, LeavesSignalsToTheHost) {
  sigset_t blocked;
  sigemptyset(&blocked);
  Thread thread;
  thread.Start([&] { pthread_sigmask(SIG_BLOCK, nullptr, &blocked); });
  thread.Join();
  EXPECT_FALSE(thread.is_running());
  EXPECT_EQ(sigismember(&blocked, SIGTERM), 1);
  pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
  EXPECT_EQ(sigismember(&blocked, SIGTERM), 0);
}

}  // namespace
}  // namespace pelmo::platform
