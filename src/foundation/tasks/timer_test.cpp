/*
 * Moves a clock by hand and compares which timers fired, and in what order, with their delays.
 * Timers fire inside `Update`, so a test chooses the steps in which time passes. The wheel counts
 * its ticks of 10 ms from its creation: a delay of 10 to 19 ms, given on a tick, comes up 20 ms
 * later.
 */
#include "tasks/timer.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <random>
#include <string>
#include <thread>
#include <vector>

namespace pelmo {
namespace {

class Timers : public testing::Test {
 protected:
  void Pass(uint64_t milliseconds) {
    now_ += milliseconds;
    manager_.Update();
  }
  std::function<void()> Write(char c) {
    return [this, c] { fired_ += c; };
  }

  // Declared before `manager_`, whose constructor already reads the clock.
  uint64_t now_ = 123'456'789;
  base_timer_mgr manager_{[this] { return now_; }};
  std::string fired_;
};

TEST_F(Timers, FireWithinATickOfTheirTimeWhateverThePumpDoes) {
  constexpr uint64_t kTick = 10;
  std::mt19937 random(1);
  struct Timer {
    std::unique_ptr<base_timer> timer;
    uint64_t expiry;
    uint64_t fired = 0;
  };
  // Full size from the start, because the callbacks keep references to the elements.
  std::vector<Timer> timers(2000);
  const uint64_t begin = now_;

  // Delays reach into every level of the wheel; the pump stands still between the starts.
  size_t started = 0;
  uint64_t last_update = now_;
  size_t fired = 0;
  while (fired < timers.size()) {
    for (int i = 0; i < 3 && started < timers.size(); ++i, ++started) {
      now_ += random() % 3000;
      // The random shift gives delays of every magnitude; the fixed one keeps them below 2^30 ms,
      // about 12 days.
      const uint32_t delay = random() >> (random() % 32) >> 2;
      Timer& timer = timers[started];
      timer.timer = std::make_unique<base_timer>(manager_);
      timer.expiry = now_ + delay;
      ASSERT_TRUE(timer.timer->Start(delay, 1, [&, this] {
        timer.fired = now_;
        ++fired;
        // With an expiry of 1000 it may fire from 991 on. The update before may have come at 1009
        // at the latest, since one at 1010 must have fired it.
        EXPECT_GT(timer.fired + kTick, timer.expiry) << "too early";
        EXPECT_LT(last_update, timer.expiry + kTick) << "too late";
      }));
    }
    Pass(started < timers.size() ? random() % 50 : random() % 100'000);
    last_update = now_;
    ASSERT_LT(now_ - begin, uint64_t{1} << 31) << "some never fire";
  }
}

TEST_F(Timers, FireInOrderAfterAPause) {
  base_timer a(manager_), b(manager_), c(manager_), d(manager_);
  a.Start(5000, 1, Write('a'));
  b.Start(25, 1, Write('b'));
  c.Start(3000, 1, Write('c'));
  d.Start(5, 1, Write('d'));
  Pass(9);
  EXPECT_EQ(fired_, "");
  // More than the 2560 ms of the lowest level, so the wheel skips ahead and sorts by expiry: 5,
  // 25, 3000, 5000.
  Pass(10'000);
  EXPECT_EQ(fired_, "dbca");
}

TEST_F(Timers, TakeNoTimeAfterALongSleep) {
  constexpr uint64_t kYear = uint64_t{365} * 24 * 3600 * 1000;
  base_timer timer(manager_), late(manager_);
  timer.Start(30, base_timer::kForever, Write('x'));
  late.Start(UINT32_MAX, 1, Write('y'));
  for (int i = 0; i < 100; ++i) Pass(kYear);  // tick by tick, this would take minutes
  // `y` is due after about 50 days, within the first year. The repeating timer is set anew from
  // the current time, so a year's pause brings one `x`.
  EXPECT_EQ(fired_, "xy" + std::string(99, 'x'));
}

TEST_F(Timers, RunAsOftenAsAsked) {
  const struct {
    int32_t runs;
    bool starts;
    size_t fires;
  } cases[] = {
      {1, true, 1}, {3, true, 3}, {base_timer::kForever, true, 20}, {0, false, 0}, {-2, false, 0}};
  for (const auto& [runs, starts, fires] : cases) {
    fired_.clear();
    base_timer timer(manager_);
    EXPECT_EQ(timer.Start(30, runs, Write('x')), starts);
    for (int i = 0; i < 20; ++i) Pass(50);
    EXPECT_EQ(fired_.size(), fires) << runs;
  }
  base_timer timer(manager_);
  EXPECT_FALSE(timer.Start(30, 1, nullptr));
}

TEST_F(Timers, MayStopStartAndDestroyEachOtherWhileTheyFire) {
  base_timer stopped(manager_), restarted(manager_);
  auto destroyed = std::make_unique<base_timer>(manager_);
  auto destroys_itself = std::make_unique<base_timer>(manager_);
  base_timer first(manager_);
  first.Start(10, 1, [&] {
    stopped.Stop();
    destroyed.reset();
    restarted.Start(100, 1, Write('r'));
    throw 1;
  });
  stopped.Start(10, 1, Write('s'));
  destroyed->Start(10, 1, Write('d'));
  restarted.Start(10, 1, Write('x'));
  destroys_itself->Start(10, base_timer::kForever, [&, text = std::string(100, 'i')] {
    // Drops the timer's reference to this callback; the one that `Update` holds keeps `text`
    // alive.
    destroys_itself.reset();
    fired_ += text[99];
  });
  Pass(20);
  EXPECT_EQ(fired_, "i");
  // Restarted at 20 with 100 ms, it comes up on the eleventh tick from there, at 130.
  Pass(110);
  EXPECT_EQ(fired_, "ir");
}

TEST_F(Timers, MayPumpAgain) {
  base_timer first(manager_), second(manager_), third(manager_);
  first.Start(10, 1, [&] {
    // The inner update finds `second` still due, adds `third` behind it and runs both before this
    // callback goes on.
    Pass(100);
    fired_ += '1';
  });
  second.Start(20, 1, Write('2'));
  third.Start(50, 1, Write('3'));
  Pass(30);
  EXPECT_EQ(fired_, "231");
}

TEST(TimersOfOtherThreads, AreSafe) {
  std::atomic<uint64_t> now = 0;
  base_timer_mgr manager([&] { return now.load(); });
  std::atomic<int> fired = 0;
  std::atomic<bool> done = false;
  std::jthread worker([&] {
    for (int i = 0; i < 2000; ++i) {
      base_timer timer(manager);
      timer.Start(10, base_timer::kForever, [&] { ++fired; });
      // Each round sees at least one call. Another may be under way when the timer is destroyed;
      // it touches `fired`, which outlives the timer.
      for (const int before = fired; fired == before;) std::this_thread::yield();
    }
    done = true;
  });
  while (!done) {
    now += 5;
    manager.Update();
  }
  EXPECT_GE(fired, 2000);
}

}  // namespace
}  // namespace pelmo
