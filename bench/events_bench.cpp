// Events through the callback manager, fired and delivered with the log off, against a plain queue
// with one virtual call for each.
#include <memory>
#include <queue>

#include "compare.h"
#include "core/operation.h"
#include "orva/callback_mgr.h"
#include "orva/login_helper.h"

namespace {

using namespace pelmo;

// Both loops count in steps of per_pump, so it has to divide this number. With 1,000 there are 200
// pumps; with 3,000 they would make 201,000 events while the time is still divided by 200,000.
constexpr int kEvents = 200'000;

class Counter final : public IOrvaEvent {
 public:
  void OnOrvaEvent(uint32_t, EventBase*) override { ++count; }
  int count = 0;
};

// Fires per_pump events, then delivers them with a single call, so that a larger per_pump spreads
// the cost of a pump over more events.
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
    // The queue owns each event until pop, which runs only after the handler has returned.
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

  const Unit each = Unit::kNanosecondsEach;
  PrintHead("events", "plain queue");
  Compare(
      "one in each pump", each, kEvents, [&] { Library(1, bare); },
      [&] { PlainQueue(1, &counter, bare); });
  Compare(
      "1,000 in each pump", each, kEvents, [&] { Library(1000, bare); },
      [&] { PlainQueue(1000, &counter, bare); });
  // The yardstick still makes bare events, so this line also shows what filling in the event
  // costs.
  Compare(
      "with player, game and text", each, kEvents, [&] { Library(1, filled); },
      [&] { PlainQueue(1, &counter, bare); });
  // The manager was given the address of a local, so it is taken off before that local goes.
  CallbackMgr::Instance().RemoveCallback(kOrvaLoginResult, &counter);
}
