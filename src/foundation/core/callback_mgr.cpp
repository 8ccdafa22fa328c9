#include "orva/callback_mgr.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <functional>
#include <iterator>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include "base/catch_all.h"
#include "base/exit_hook.h"
#include "base/log.h"
#include "core/event_handlers.h"
#include "platform/clock.h"
#include "tasks/stop.h"

namespace pelmo {
namespace {

/// The tick as the log shows it.
uint32_t Tick() { return static_cast<uint32_t>(platform::TickCount()); }

/// The handlers of one identifier, in the order of their addresses.
class HandlerSet {
 public:
  void Add(IOrvaEvent* handler) {
    auto place = Find(handler);
    if (place == handlers_.end() || *place != handler) handlers_.insert(place, handler);
  }
  void Remove(IOrvaEvent* handler) {
    auto place = Find(handler);
    if (place != handlers_.end() && *place == handler) handlers_.erase(place);
  }
  bool Contains(IOrvaEvent* handler) const {
    return std::binary_search(handlers_.begin(), handlers_.end(), handler, std::less<>());
  }
  const std::vector<IOrvaEvent*>& all() const { return handlers_; }

 private:
  std::vector<IOrvaEvent*>::iterator Find(IOrvaEvent* handler) {
    return std::lower_bound(handlers_.begin(), handlers_.end(), handler, std::less<>());
  }
  std::vector<IOrvaEvent*> handlers_;
};

/// The handler that waits for the result of a tag; null when the result came before a handler was
/// registered.
struct Receiver {
  IOrvaCallResult* handler = nullptr;
  uint32_t event_id = 0;
  bool fired = false;
  uint32_t timestamp = 0;  // of the last result
};

struct CallResult {
  uint32_t event_id;
  uint32_t tag;
  std::shared_ptr<void> record;
};

struct Queues {
  std::deque<std::unique_ptr<EventBase>> events;
  std::deque<CallResult> results;
};

template <class Item>
void MoveToEnd(std::deque<Item>* from, std::deque<Item>* to) {
  std::move(from->begin(), from->end(), std::back_inserter(*to));
  from->clear();
}

/// A handler at work: of an event, or of the result of a tag.
struct Call {
  IOrvaEvent* handler = nullptr;
  uint32_t tag = 0;
  bool operator==(const Call&) const = default;
};

// Two locks: `pass_lock_` keeps two threads from delivering at once; `lock_` guards the tables, for
// moments only and never while a handler runs. A thread that removes a handler waits while that
// handler is at work, and for no other. Events that other threads fire during a pass are delivered
// by the next one. A handler that stops the library is the last one that is called.
class EventBus final : public CallbackMgr {
 public:
  EventBus() {
    AtLibraryExit(ExitStep::kCloseServices, [this] { Close(); });
  }

  uint32_t NextTag() override {
    std::lock_guard guard(lock_);
    if (++last_tag_ == 0) last_tag_ = 1;
    return last_tag_;
  }

  void AddCallback(uint32_t event_id, IOrvaEvent* handler) override {
    if (event_id == 0 || handler == nullptr) {
      ORVA_LOG(kError, "[CallbackMgr]AddCallback, input param is invalid");
      return;
    }
    ORVA_LOG(kTrace, "[CallbackMgr]AddCallback, event_id = [{}]", event_id);
    std::lock_guard guard(lock_);
    handlers_[event_id].Add(handler);
  }

  void RemoveCallback(uint32_t event_id, IOrvaEvent* handler) override {
    if (event_id == 0 || handler == nullptr) {
      ORVA_LOG(kError, "[CallbackMgr]RemoveCallback, input param is invalid");
      return;
    }
    ORVA_LOG(kTrace, "[CallbackMgr]RemoveCallback, event_id = [{}]", event_id);
    std::unique_lock guard(lock_);
    auto known = handlers_.find(event_id);
    if (known != handlers_.end()) known->second.Remove(handler);
    WaitForReturn({.handler = handler}, guard);
  }

  bool HasHandler(uint32_t event_id) {
    std::lock_guard guard(lock_);
    const auto known = handlers_.find(event_id);
    return known != handlers_.end() && !known->second.all().empty();
  }

  void AddCallResult(uint32_t event_id, IOrvaCallResult* handler, uint32_t tag) override {
    if (event_id == 0 || handler == nullptr || tag == 0) {
      ORVA_LOG(kError, "[CallbackMgr]AddCallResult, input param is invalid");
      return;
    }
    ORVA_LOG(kTrace, "[CallbackMgr]AddCallResult, event_id = [{}], tag = [{}]", event_id, tag);
    std::lock_guard guard(lock_);
    auto [receiver, added] = receivers_.try_emplace(tag, Receiver{.event_id = event_id});
    receiver->second.handler = handler;
  }

  void RemoveCallResult(uint32_t event_id, IOrvaCallResult* handler, uint32_t tag) override {
    if (event_id == 0 || handler == nullptr || tag == 0) {
      ORVA_LOG(kError, "[CallbackMgr]RemoveCallResult, input param is invalid");
      return;
    }
    ORVA_LOG(kTrace, "[CallbackMgr]RemoveCallResult, event_id = [{}], tag = [{}]", event_id, tag);
    std::vector<CallResult> dropped;  // destroyed when no lock is held any more
    std::unique_lock guard(lock_);
    receivers_.erase(tag);
    for (auto* results : {&now_.results, &later_.results}) {
      auto others = std::stable_partition(results->begin(), results->end(),
                                          [tag](const CallResult& r) { return r.tag != tag; });
      std::move(others, results->end(), std::back_inserter(dropped));
      results->erase(others, results->end());
    }
    WaitForReturn({.tag = tag}, guard);
  }

  void FireEvent(uint32_t event_id, std::unique_ptr<EventBase> event) override {
    if (event_id == 0 || event == nullptr) {
      ORVA_LOG(kError, "[CallbackMgr]FireEvent, input param is invalid");
      return;
    }
    ORVA_LOG(kTrace, "[CallbackMgr]FireEvent, event_id = [{}], tickcount:{}", event_id,
             static_cast<int32_t>(Tick()));
    bool known;
    {
      std::lock_guard guard(lock_);
      known = handlers_.contains(event_id);
      QueuesOfThisThread().events.push_back(std::move(event));
    }
    if (!known) ORVA_LOG(kError, "[CallbackMgr]FireEvent, no such event_id[{}]", event_id);
  }

  void FireEvent(uint32_t event_id, std::shared_ptr<void> result, uint32_t tag) override {
    if (event_id == 0 || result == nullptr || tag == 0) {
      ORVA_LOG(kError, "[CallbackMgr]FireEvent, input param is invalid");
      return;
    }
    uint32_t tick = Tick();
    ORVA_LOG(kTrace, "[CallbackMgr]FireEvent,timestamp:[{}], event_id = [{}], tag = [{}]",
             static_cast<int32_t>(tick), event_id, tag);
    bool known;
    {
      std::lock_guard guard(lock_);
      auto [entry, added] = receivers_.try_emplace(tag, Receiver{.event_id = event_id});
      Receiver& receiver = entry->second;
      known = !added;
      receiver.timestamp = tick;
      receiver.fired = true;
      QueuesOfThisThread().results.push_back({receiver.event_id, tag, std::move(result)});
    }
    if (!known) {
      ORVA_LOG(kError, "[CallbackMgr]FireEvent, no such tag[{}] for event_id[{}]", tag, event_id);
    }
  }

  void PeekEvents() override {
    Pass pass(this);
    while (auto event = TakeFirst(&now_.events)) Deliver(event->get());
    while (auto result = TakeFirst(&now_.results)) Deliver(*result);
  }

 private:
  /// One delivery. A handler may begin another one inside it, which then carries on with the same
  /// queues.
  class Pass {
   public:
    explicit Pass(EventBus* bus) : bus_(bus), in_use_(bus->pass_lock_) {
      std::lock_guard guard(bus->lock_);
      outer_ = std::exchange(bus->delivering_thread_, std::this_thread::get_id());
      MoveToEnd(&bus->later_.events, &bus->now_.events);
      MoveToEnd(&bus->later_.results, &bus->now_.results);
    }
    ~Pass() {
      std::lock_guard guard(bus_->lock_);
      bus_->delivering_thread_ = outer_;
    }

   private:
    EventBus* bus_;
    std::lock_guard<std::recursive_mutex> in_use_;
    std::thread::id outer_;
  };

  Queues& QueuesOfThisThread() {
    return delivering_thread_ == std::this_thread::get_id() ? now_ : later_;
  }

  template <class Item>
  std::optional<Item> TakeFirst(std::deque<Item>* queue) {
    std::lock_guard guard(lock_);
    if (queue->empty() || IsStopping()) return std::nullopt;
    std::optional<Item> first(std::move(queue->front()));
    queue->pop_front();
    return first;
  }

  void Deliver(EventBase* event) {
    const uint32_t event_id = event->GetEventId();
    std::optional<std::vector<IOrvaEvent*>> handlers = HandlersOf(event_id);
    if (!handlers) {
      ORVA_LOG(kError, "[CallbackMgr]PeekEvents, event_id = [{}] has no handler", event_id);
      return;
    }
    ORVA_LOG(kTrace, "[CallbackMgr]PeekEvents, event_id = [{}], event_handlers = [{}]", event_id,
             handlers->size());
    for (IOrvaEvent* handler : *handlers) {
      if (IsStopping()) return;
      if (!BeginCall(event_id, handler)) continue;  // removed in the meantime
      CatchAll("[CallbackMgr]PeekEvents", [&] { handler->OnOrvaEvent(event_id, event); });
      EndCall();
    }
  }

  void Deliver(const CallResult& result) {
    std::optional<Receiver> receiver = TakeReceiver(result.tag);
    if (!receiver) {
      ORVA_LOG(kError, "[CallbackMgr]PeekEvents,result no handlerevent_id = [{}], tag = [{}]",
               result.event_id, result.tag);
      return;
    }
    ORVA_LOG(kTrace, "[CallbackMgr]PeekEvents, result event_id = [{}], tag = [{}],timestamp:[{}]",
             result.event_id, result.tag, receiver->timestamp);
    if (!receiver->fired || receiver->handler == nullptr) return;
    CatchAll("[CallbackMgr]PeekEvents", [&] {
      receiver->handler->OnOrvaCallResult(result.event_id, result.record.get(), result.tag);
    });
    EndCall();
  }

  /// Nothing when no handler was ever registered for the identifier.
  std::optional<std::vector<IOrvaEvent*>> HandlersOf(uint32_t event_id) {
    std::lock_guard guard(lock_);
    auto known = handlers_.find(event_id);
    if (known == handlers_.end()) return std::nullopt;
    return known->second.all();
  }

  /// False for a handler that is not registered any more.
  bool BeginCall(uint32_t event_id, IOrvaEvent* handler) {
    std::lock_guard guard(lock_);
    if (!handlers_[event_id].Contains(handler)) return false;
    calls_.push_back({.handler = handler});
    return true;
  }

  void EndCall() {
    std::lock_guard guard(lock_);
    calls_.pop_back();
    returned_.notify_all();
  }

  /// Waits until the handler has returned, unless this thread is the one that delivers: a handler
  /// may remove itself.
  void WaitForReturn(const Call& call, std::unique_lock<std::mutex>& guard) {
    if (delivering_thread_ == std::this_thread::get_id()) return;
    returned_.wait(guard, [&] { return std::ranges::find(calls_, call) == calls_.end(); });
  }

  /// Takes the receiver out of the table before its handler is called, so that the handler may
  /// register for the same tag again.
  std::optional<Receiver> TakeReceiver(uint32_t tag) {
    std::lock_guard guard(lock_);
    auto known = receivers_.find(tag);
    if (known == receivers_.end()) return std::nullopt;
    Receiver receiver = known->second;
    if (receiver.fired && receiver.handler != nullptr) {
      receivers_.erase(known);
      calls_.push_back({.tag = tag});
    }
    return receiver;
  }

  void Close() {
    Queues undelivered;
    {
      std::lock_guard guard(lock_);
      handlers_.clear();
      receivers_.clear();
      for (Queues* queues : {&now_, &later_}) {
        MoveToEnd(&queues->events, &undelivered.events);
        MoveToEnd(&queues->results, &undelivered.results);
      }
    }
    ORVA_LOG(kTrace, "[CallbackMgr] exit, orva_event_size = [{}]", undelivered.events.size());
    ORVA_LOG(kTrace, "[CallbackMgr] exit, orva_result_size = [{}]", undelivered.results.size());
  }

  std::recursive_mutex pass_lock_;  // taken before lock_

  std::mutex lock_;
  uint32_t last_tag_ = 0;
  std::thread::id delivering_thread_;
  std::vector<Call> calls_;  // under way, the innermost last
  std::condition_variable returned_;
  Queues now_;    // of the running pass
  Queues later_;  // of the next one
  std::map<uint32_t, HandlerSet> handlers_;
  std::map<uint32_t, Receiver> receivers_;  // by tag
};

EventBus& Bus() {
  static EventBus& bus = *new EventBus;
  return bus;
}

}  // namespace

CallbackMgr& CallbackMgr::Instance() { return Bus(); }

bool HasEventHandler(uint32_t event_id) { return Bus().HasHandler(event_id); }

}  // namespace pelmo
