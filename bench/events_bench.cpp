// Events through the callback manager, fired and delivered with the log off, against a plain queue
// with one virtual call for each.
#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <memory>
#include <queue>

#include "core/new_event.h"
#include "orva/callback_mgr.h"

namespace {

using namespace pelmo;
using Clock = std::chrono::steady_clock;

constexpr int kEvents = 200'000;

class Counter final : public IOrvaEvent {
 public:
  void OnOrvaEvent(uint32_t, EventBase*) override { ++count; }
  int count = 0;
};

double NanosecondsEach(const std::function<void()>& work) {
  const auto start = Clock::now();
  work();
  return std::chrono::duration<double, std::nano>(Clock::now() - start).count() / kEvents;
}

/// The best of several runs of each, in turns, as one line of the table.
void Compare(const char* name, const std::function<void()>& library,
             const std::function<void()>& yardstick) {
  double ours = 1e9, theirs = 1e9;
  for (int run = 0; run < 7; ++run) {
    ours = std::min(ours, NanosecondsEach(library));
    theirs = std::min(theirs, NanosecondsEach(yardstick));
  }
  fmt::print("{:<28}{:>12.0f} ns{:>12.0f} ns{:>8.2f}\n", name, ours, theirs, theirs / ours);
}

template <class MakeEvent>
void Library(int per_pump, MakeEvent make_event) {
  for (int fired = 0; fired < kEvents; fired += per_pump) {
    for (int i = 0; i < per_pump; ++i) CallbackMgr::Instance().FireEvent(make_event());
    CallbackMgr::Instance().PeekEvents();
  }
}

template <class MakeEvent>
void PlainQueue(int per_pump, IOrvaEvent* handler, MakeEvent make_event) {
  std::queue<std::unique_ptr<EventBase>> events;
  for (int fired = 0; fired < kEvents; fired += per_pump) {
    for (int i = 0; i < per_pump; ++i) events.push(make_event());
    for (; !events.empty(); events.pop()) {
      handler->OnOrvaEvent(events.front()->GetEventId(), events.front().get());
    }
  }
}

}  // namespace

int main() {
  Counter counter;
  CallbackMgr::Instance().AddCallback(kOrvaLoginResult, &counter);
  const auto bare = [] { return std::make_unique<OrvaLoginResult>(); };
  const auto filled = [] { return NewEvent<OrvaLoginResult>("user data"); };

  fmt::print("{:<28}{:>15}{:>15}{:>8}\n", "events", "library", "plain queue", "ratio");
  Compare(
      "one in each pump", [&] { Library(1, bare); }, [&] { PlainQueue(1, &counter, bare); });
  Compare(
      "1,000 in each pump", [&] { Library(1000, bare); },
      [&] { PlainQueue(1000, &counter, bare); });
  Compare(
      "with player, game and text", [&] { Library(1, filled); },
      [&] { PlainQueue(1, &counter, bare); });
  CallbackMgr::Instance().RemoveCallback(kOrvaLoginResult, &counter);
}
