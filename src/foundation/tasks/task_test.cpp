/*
 * Puts work on the shared pool and on the host's thread, and checks order, limits, ownership and
 * shutdown. Latches and semaphores hold workers in place, so that a test knows what the pool can
 * do next. They live on the test's stack while tasks refer to them, so a test waits for such tasks
 * before it returns. The stop tests leave the pool stopped: work posted after that does not run.
 */
#include "tasks/task.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <functional>
#include <latch>
#include <semaphore>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "tasks/stop.h"
#include "tasks/task_testing.h"

namespace pelmo {
namespace {

using std::chrono::steady_clock;
using testing::ElementsAre;
using namespace std::chrono_literals;

Async_task_mgr& Manager() { return Async_task_mgr::Instance(); }

TEST(Tasks, QueuesKeepTheirOrderUnderLoad) {
  constexpr int kPosters = 4, kQueuesEach = 5, kTasks = 2000;
  struct Queue {
    uint32_t id = 0;
    std::vector<int> ran;  // without a lock: tasks of one queue never overlap
  };
  std::array<Queue, kPosters * kQueuesEach> queues;
  std::atomic<int> plain = 0;
  // 4 * 2000 * (5 + 1) = 48,000: in each round a poster serves its five queues and adds one plain
  // task.
  std::latch done(kPosters * kTasks * (kQueuesEach + 1));

  std::vector<std::jthread> posters;
  for (int poster = 0; poster < kPosters; ++poster) {
    posters.emplace_back([&, poster] {
      for (int i = 0; i < kTasks; ++i) {
        for (int q = 0; q < kQueuesEach; ++q) {
          // A poster keeps to its own queues, poster 2 to 10 through 14, so `id` needs no lock. It
          // starts as 0, which makes the queue.
          Queue& queue = queues[poster * kQueuesEach + q];
          queue.id = PostQueuedAsyncTask(queue.id, [&queue, &done, i] {
            queue.ran.push_back(i);
            // Counted before the throw, or the 20 tasks per queue that throw would leave the latch
            // waiting forever.
            done.count_down();
            if (i % 100 == 0) throw std::runtime_error("must not stop the queue");
          });
        }
        PostAsyncTask([&] {
          ++plain;
          done.count_down();
        });
      }
    });
  }
  done.wait();

  EXPECT_EQ(plain, kPosters * kTasks);
  for (const Queue& queue : queues) {
    ASSERT_EQ(queue.ran.size(), kTasks);
    EXPECT_TRUE(std::is_sorted(queue.ran.begin(), queue.ran.end()));
  }
}

TEST(Tasks, QueuedOnesGoFirstAndQueuesTakeTurns) {
  constexpr int kWorkers = 8;
  std::counting_semaphore<> held(0), first(0);
  std::latch started(kWorkers), ended(kWorkers);
  for (int i = 0; i < kWorkers; ++i) {
    // Task 0 has a semaphore of its own, so one release frees one worker while seven stay held.
    PostAsyncTask([&, i] {
      started.count_down();
      (i == 0 ? first : held).acquire();
      ended.count_down();
    });
  }
  started.wait();

  // One worker is free from here on: what it does has one order.
  std::string order;
  std::latch done(6);
  auto write = [&](char c) {
    return [&, c] {
      order += c;
      done.count_down();
    };
  };
  PostAsyncTask(write('1'));
  PostAsyncTask(write('2'));
  const uint32_t a = PostQueuedAsyncTask(0, write('a'));
  PostQueuedAsyncTask(a, write('A'));
  const uint32_t b = PostQueuedAsyncTask(0, write('b'));
  EXPECT_EQ(PostQueuedAsyncTask(b, write('B')), b);
  EXPECT_NE(a, b);
  first.release();
  done.wait();
  held.release(kWorkers - 1);
  ended.wait();
  // A queue has at most one task in the ready list: a and b come first, A joins behind b when a
  // ends, B behind A when b ends. Plain tasks follow, though they were posted earlier.
  EXPECT_EQ(order, "abAB12");
}

// None of the eight gets past `meet` until all of them run at once, so a pool that wakes or adds
// too few workers hangs here. The short tasks before them vary how many workers are busy or idle
// at that moment.
TEST(Tasks, MayWaitForSevenOthers) {
  constexpr int kRounds = 300, kSmall = 200, kWorkers = 8;
  for (int round = 0; round < kRounds; ++round) {
    auto meet = std::make_shared<std::latch>(kWorkers);
    std::latch done(kSmall + kWorkers);
    for (int i = 0; i < kSmall; ++i) PostAsyncTask([&] { done.count_down(); });
    for (int i = 0; i < kWorkers; ++i) {
      PostAsyncTask([&, meet] {
        meet->arrive_and_wait();
        done.count_down();
      });
    }
    done.wait();
  }
}

TEST(Tasks, ThatWaitForOthersMakeRoomForTheRest) {
  constexpr int kWaiting = 120, kWorkers = 8;
  std::counting_semaphore<> answer(0);
  std::latch ran(1), ended(2 * kWaiting);
  std::atomic<int> at_work = 0, most = 0;
  for (int i = 0; i < kWaiting; ++i) {
    PostAsyncTask([&] {
      {
        // The second mark is nested in the first, which must not upset the count of waiting
        // workers.
        const WaitsForOthers mark, again;
        answer.acquire();
      }
      ended.count_down();
    });
  }
  // Plain tasks start in order, so this one comes after 120 that block, and runs only if waiting
  // workers are replaced.
  PostAsyncTask([&] { ran.count_down(); });
  ran.wait();

  // Workers that come back from their wait leave the pool when eight others are there.
  answer.release(kWaiting);
  for (int i = 0; i < kWaiting; ++i) {
    PostAsyncTask([&] {
      const int now = ++at_work;
      for (int old = most; old < now && !most.compare_exchange_weak(old, now);) {
      }
      std::this_thread::sleep_for(1ms);
      --at_work;
      ended.count_down();
    });
  }
  ended.wait();
  EXPECT_LE(most, kWorkers);
}

TEST(Tasks, TakeCallablesOfEveryKind) {
  // Static, so that the lambdas need no capture: one with a capture would not convert to a
  // function pointer under `+`.
  static int calls;
  Task empties[] = {Task(), nullptr, std::function<void()>(), static_cast<void (*)()>(nullptr)};
  for (Task& task : empties) EXPECT_FALSE(task);

  calls = 0;
  std::function<void()> stored = [] { ++calls; };
  Task tasks[] = {stored, +[] { ++calls; }, [one = std::make_unique<int>(1)] { calls += *one; }};
  for (Task& task : tasks) task();
  EXPECT_EQ(calls, 3);
  EXPECT_TRUE(stored) << "was copied";
}

/// Tells on which thread it is dropped, and what had happened before.
std::shared_ptr<void> Owner(std::string& events, std::thread::id& dropped_on) {
  // The deleter frees nothing; it writes to the caller's variables, which must outlive the last
  // reference.
  return std::shared_ptr<void>(&events, [&](void*) {
    events += "drop ";
    dropped_on = std::this_thread::get_id();
  });
}

TEST(Tasks, OwnersAreDroppedOnTheHostsThread) {
  std::string events;
  std::thread::id dropped_on;
  std::atomic<bool> ran = false;
  std::thread::id host = std::this_thread::get_id();

  PostAsyncTask([&ran] { ran = true; }, Owner(events, dropped_on));
  ASSERT_TRUE(PumpUntil([&] { return !events.empty(); }));
  EXPECT_TRUE(ran);
  EXPECT_EQ(dropped_on, host);

  events.clear();
  // Queued first, yet dropped last: a step runs its calls before it drops owners.
  Manager().PostMainThreadTask({}, Owner(events, dropped_on));
  Manager().PostMainThreadTask([&] { events += "call "; });
  Manager().RunMainThreadTasks();
  EXPECT_EQ(events, "call drop ");
  EXPECT_FALSE(Manager().PostMainThreadTask({}));
}

TEST(MainThreadTasks, MayPostThrowAndPumpAgain) {
  std::vector<std::string> order;
  auto write = [&](std::string text) { return [&order, text] { order.push_back(text); }; };
  // A step takes what is queued when it begins, so a task posted from within waits for the next
  // one. The throw must not keep "first pass" from running.
  Manager().PostMainThreadTask([&] {
    Manager().PostMainThreadTask(write("posted while pumping"));
    throw 1;
  });
  Manager().PostMainThreadTask(write("first pass"));
  Manager().RunMainThreadTasks();
  EXPECT_THAT(order, ElementsAre("first pass"));
  Manager().RunMainThreadTasks();
  EXPECT_THAT(order, ElementsAre("first pass", "posted while pumping"));

  order.clear();
  Manager().PostMainThreadTask([&] {
    Manager().PostMainThreadTask(write("inner"));
    // Both steps share one list of due calls: this one adds "inner" behind "outer", which is still
    // due, and runs both before the first call goes on.
    Manager().RunMainThreadTasks();
    order.push_back("end of first");
  });
  Manager().PostMainThreadTask(write("outer"));
  Manager().RunMainThreadTasks();
  EXPECT_THAT(order, ElementsAre("outer", "inner", "end of first"));
}

TEST(MainThreadTasks, RunOnceWhenTwoThreadsPump) {
  constexpr int kTasks = 20000;
  std::atomic<int> ran = 0;
  for (int i = 0; i < kTasks; ++i) Manager().PostMainThreadTask([&] { ++ran; });
  {
    // The threads join at the end of this block, so the count is final when read: a lost call
    // would make it too small, a doubled one too large.
    std::array<std::jthread, 2> pumps;
    for (std::jthread& pump : pumps) pump = std::jthread([] { Manager().RunMainThreadTasks(); });
  }
  EXPECT_EQ(ran, kTasks);
}

TEST(StopAll, WakesWhoeverObservesTheSignal) {
  std::latch started(3);
  std::atomic<int> ended = 0;
  auto wait = [&] {
    started.count_down();
    if (WaitForStop(1h)) ++ended;
  };
  for (int i = 0; i < 3; ++i) PostAsyncTask(wait);
  started.wait();

  const auto begin = steady_clock::now();
  Manager().Finalize();
  // Below the one second that the wait may take, so the workers ended by the signal and were not
  // left behind.
  EXPECT_LT(steady_clock::now() - begin, 900ms);
  EXPECT_EQ(ended, 3);
}

TEST(StopAll, LeavesHangingTasksBehind) {
  std::counting_semaphore<> hang(0);
  std::latch started(3);
  std::latch ended(3);
  for (int i = 0; i < 3; ++i) {
    PostAsyncTask([&] {
      started.count_down();
      hang.acquire();
      ended.count_down();
    });
  }
  started.wait();

  const auto begin = steady_clock::now();
  Manager().Finalize();
  const auto took = steady_clock::now() - begin;
  EXPECT_GE(took, 1000ms);
  EXPECT_LT(took, 2000ms) << "the limit holds for all workers together";
  Manager().Finalize();

  std::string events;
  std::thread::id dropped_on;
  bool ran = false;
  PostAsyncTask([&ran] { ran = true; }, Owner(events, dropped_on));
  // The task is refused, but its owner still waits for the next step on the host's thread.
  EXPECT_EQ(events, "");
  Manager().RunMainThreadTasks();
  EXPECT_EQ(events, "drop ");
  EXPECT_FALSE(ran);

  // The workers left behind still use these locals, so they must finish before the test returns.
  hang.release(3);
  ended.wait();
}

TEST(StopAll, MayBeCalledByATask) {
  std::latch stopped(1);
  PostAsyncTask([&] {
    // The calling worker cannot end while it is in here, so the call must return although that
    // worker still runs.
    Manager().StopAll();
    stopped.count_down();
  });
  stopped.wait();
  EXPECT_TRUE(IsStopping());
}

}  // namespace
}  // namespace pelmo
