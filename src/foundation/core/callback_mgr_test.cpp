/*
 * Checks how the one shared CallbackMgr hands out events and call results. FireEvent queues, from
 * whichever thread, and PeekEvents delivers on the thread that calls it. Handler and Receiver
 * record what reaches them and then run a test's own function, so that a test can act in the
 * middle of a delivery. All tests use the same bus, so what one leaves queued or registered could
 * reach the next.
 */
#include "orva/callback_mgr.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <functional>
#include <latch>
#include <stdexcept>
#include <thread>
#include <vector>

namespace pelmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

CallbackMgr& Bus() { return CallbackMgr::Instance(); }

struct Numbered : OrvaEvent<900001> {
  explicit Numbered(int n = 0) : number(n) {}
  int number;
};
struct Other : OrvaEvent<900002> {};
// These repeat the template arguments above and must stay equal to them, since OnOrvaEvent chooses
// its cast by them.
constexpr uint32_t kNumbered = 900001, kOther = 900002;

void FireNumber(int number) { Bus().FireEvent(std::make_unique<Numbered>(number)); }

/// Keeps the events that it gets, and calls the test's own function for each. It is registered from
/// its construction to its end.
class Handler final : public IOrvaEvent {
 public:
  explicit Handler(uint32_t event_id = kNumbered) : event_id_(event_id) { Add(); }
  // Runs also for a handler that a test has already removed, so a second removal must do no harm.
  ~Handler() { Remove(); }
  void Add() { Bus().AddCallback(event_id_, this); }
  void Remove() { Bus().RemoveCallback(event_id_, this); }

  void OnOrvaEvent(uint32_t event_id, EventBase* event) override {
    EXPECT_EQ(event_id, event->GetEventId());
    // Recorded before `then` runs, so the entry stays even when `then` throws. -1 stands for an
    // event without a number.
    got.push_back(event_id == kNumbered ? static_cast<Numbered*>(event)->number : -1);
    if (then) then(got.back());
  }

  std::vector<int> got;
  std::function<void(int)> then;

 private:
  uint32_t event_id_;
};

TEST(Events, ComeOnceToEachHandlerInTheOrderOfAddresses) {
  std::vector<int> order;
  std::array<Handler, 3> handlers;
  std::array<int, 3> places = {2, 0, 1};  // registered anew in this order, and twice
  // The constructors registered the handlers in the order of their addresses. Without this
  // removal, that order could not be told from the order of registration.
  for (int place : places) handlers[place].Remove();
  for (int place : places) {
    handlers[place].Add();
    handlers[place].Add();
    handlers[place].then = [&order, place](int) { order.push_back(place); };
  }
  FireNumber(1);
  Bus().PeekEvents();
  Bus().PeekEvents();
  EXPECT_THAT(order, ElementsAre(0, 1, 2));

  handlers[1].Remove();
  FireNumber(2);
  Bus().PeekEvents();
  EXPECT_THAT(handlers[1].got, ElementsAre(1));
}

TEST(Events, GoByTheirOwnIdentifier) {
  Handler numbered, other(kOther);
  // Three calls, one delivery: `other` records a single -1, and `numbered` gets nothing although
  // the first call names its identifier. OnOrvaEvent would otherwise cast an Other to Numbered and
  // read a number that is not there.
  Bus().FireEvent(kNumbered, std::make_unique<Other>());
  Bus().FireEvent(0, std::make_unique<Other>());
  Bus().FireEvent(kOther, nullptr);
  Bus().PeekEvents();
  EXPECT_THAT(numbered.got, IsEmpty());
  EXPECT_THAT(other.got, ElementsAre(-1));
}

TEST(Events, LetHandlersRegisterRemoveAndFire) {
  std::array<Handler, 3> handlers;
  auto& [first, removed, added] = handlers;
  added.Remove();
  // Called first, as it has the lowest address. `removed` then misses even event 1, while `added`
  // gets only event 2, which was fired after it registered. Event 2 still comes in the same pass,
  // because it was fired on the thread of that pass.
  first.then = [&](int number) {
    if (number != 1) return;
    removed.Remove();
    added.Add();
    FireNumber(2);
  };
  FireNumber(1);
  Bus().PeekEvents();
  EXPECT_THAT(first.got, ElementsAre(1, 2));
  EXPECT_THAT(removed.got, IsEmpty());
  EXPECT_THAT(added.got, ElementsAre(2));
}

TEST(Events, SurviveAPassInsideAPassAndAHandlerThatThrows) {
  std::array<Handler, 2> handlers;
  // Event 1 starts an inner pass, which brings 2 and 3 to both handlers. Only then does the outer
  // pass take 1 on to the second handler, hence its order 2, 3, 1. Each throw must end just the
  // one call.
  handlers[0].then = [](int number) {
    if (number == 1) Bus().PeekEvents();
    throw std::runtime_error("the game's own fault");
  };
  for (int i = 1; i <= 3; ++i) FireNumber(i);
  Bus().PeekEvents();
  EXPECT_THAT(handlers[0].got, ElementsAre(1, 2, 3));
  EXPECT_THAT(handlers[1].got, ElementsAre(2, 3, 1));
}

TEST(Events, OfOtherThreadsNeverWaitForAHandlerAndComeNextTime) {
  Handler handler;
  handler.then = [](int number) {
    // The join would hang if FireEvent waited for the running handler. Unlike an event that a
    // handler fires itself, this one is left for the next pass.
    if (number == 1) std::thread([] { FireNumber(2); }).join();
  };
  FireNumber(1);
  Bus().PeekEvents();
  EXPECT_THAT(handler.got, ElementsAre(1));
  Bus().PeekEvents();
  EXPECT_THAT(handler.got, ElementsAre(1, 2));
}

TEST(Events, OfManyThreadsKeepTheOrderOfEachThread) {
  constexpr int kThreads = 6, kEvents = 5000;
  Handler handler;
  std::vector<std::jthread> threads;
  std::latch start(kThreads);
  for (int thread = 0; thread < kThreads; ++thread) {
    threads.emplace_back([thread, &start] {
      start.arrive_and_wait();
      for (int i = 0; i < kEvents; ++i) FireNumber(thread * kEvents + i);
    });
  }
  while (handler.got.size() < kThreads * kEvents) Bus().PeekEvents();

  // Numbers hold their thread: 10,007 / 5,000 is thread 2. A stable sort by thread keeps the order
  // of arrival within each, so the whole is sorted only if each thread's events came in the order
  // of firing.
  std::stable_sort(handler.got.begin(), handler.got.end(),
                   [](int a, int b) { return a / kEvents < b / kEvents; });
  EXPECT_TRUE(std::is_sorted(handler.got.begin(), handler.got.end()));
}

TEST(Events, NeverReachAHandlerThatWasRemoved) {
  std::atomic<bool> done = false;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([&done] {
      while (!done) {
        // Its destructor must not get past Remove while the main thread is inside OnOrvaEvent for
        // it, as that writes to `got`, which is destroyed next.
        Handler short_lived;  // gone as soon as it is removed
        FireNumber(1);
      }
    });
  }
  Handler counting;
  while (counting.got.size() < 20000) Bus().PeekEvents();
  done = true;
  // Joins the threads, so that the last pass finds all that they fired.
  threads.clear();
  Bus().PeekEvents();  // leaves nothing for the next test
}

class Receiver final : public IOrvaCallResult {
 public:
  void OnOrvaCallResult(uint32_t event_id, void* result, uint32_t tag) override {
    got.push_back({event_id, *static_cast<int*>(result)});
    if (then) then(tag);
  }
  std::vector<std::pair<uint32_t, int>> got;  // identifier, result
  std::function<void(uint32_t)> then;
};

TEST(Events, LetHandlersWaitForAThreadThatRemovesOthers) {
  std::array<Handler, 2> handlers;
  Receiver receiver;
  handlers[0].then = [&](int) {
    // The pass waits in this handler for the thread, so a removal that waited for the whole pass
    // would never end. It may wait only for the handler that it removes.
    std::thread([&] {
      handlers[1].Remove();
      Bus().RemoveCallResult(7, &receiver, Bus().NextTag());
    }).join();
  };
  FireNumber(1);
  Bus().PeekEvents();
  EXPECT_THAT(handlers[0].got, ElementsAre(1));
  EXPECT_THAT(handlers[1].got, IsEmpty());
}

void FireResult(uint32_t event_id, int result, uint32_t tag) {
  Bus().FireEvent(event_id, std::make_shared<int>(result), tag);
}

// The receiver is looked up during the pass, not when the result is fired. A result fired under 8
// arrives under the registered 7, but keeps its 8 when it was fired before the registration.
TEST(Results, ComeOnceToTheHandlerOfTheirTag) {
  Receiver first, second;
  const uint32_t tag = Bus().NextTag();
  struct {
    const char* name;
    std::function<void()> act;
    std::vector<std::pair<uint32_t, int>> first, second;
  } const cases[] = {
      {"under the identifier of the registration",
       [&] { Bus().AddCallResult(7, &first, tag), FireResult(8, 1, tag); },
       {{7, 1}},
       {}},
      {"once, when fired twice",
       [&] { Bus().AddCallResult(7, &first, tag), FireResult(7, 1, tag), FireResult(7, 2, tag); },
       {{7, 1}},
       {}},
      {"to a handler that came later than the result",
       [&] { FireResult(8, 1, tag), Bus().AddCallResult(7, &first, tag); },
       {{8, 1}},
       {}},
      {"to the last handler",
       [&] {
         Bus().AddCallResult(7, &first, tag), FireResult(7, 1, tag);
         Bus().AddCallResult(7, &second, tag);
       },
       {},
       {{7, 1}}},
      {"to nobody, when removed",
       [&] {
         Bus().AddCallResult(7, &first, tag), FireResult(7, 1, tag);
         Bus().RemoveCallResult(7, &first, tag);
       },
       {},
       {}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    test.act();
    Bus().PeekEvents();
    Bus().PeekEvents();
    EXPECT_EQ(first.got, test.first);
    EXPECT_EQ(second.got, test.second);
    first.got.clear();
    second.got.clear();
    // The next case uses the same tag, so no registration may be left.
    Bus().RemoveCallResult(7, &first, tag);
  }
}

TEST(Results, LetTheirHandlerAskAgainUnderTheSameTag) {
  Receiver receiver;
  const uint32_t tag = Bus().NextTag();
  receiver.then = [&](uint32_t) {
    // `got` already holds the current result, so the second call stops here. The new registration
    // must survive the end of the call in which it was made.
    if (receiver.got.size() > 1) return;
    Bus().AddCallResult(7, &receiver, tag);
    FireResult(7, 2, tag);
  };
  Bus().AddCallResult(7, &receiver, tag);
  FireResult(7, 1, tag);
  Bus().PeekEvents();
  EXPECT_THAT(receiver.got, ElementsAre(std::pair(7u, 1), std::pair(7u, 2)));
}

TEST(Results, AreFreedWhenNobodyWantsThem) {
  const uint32_t tag = Bus().NextTag();
  auto result = std::make_shared<int>(1);
  Bus().FireEvent(7, result, tag);
  Bus().PeekEvents();
  // Only the test's own pointer is left: the pass dropped the result instead of keeping it for a
  // later registration.
  EXPECT_EQ(result.use_count(), 1);
}

}  // namespace
}  // namespace pelmo
