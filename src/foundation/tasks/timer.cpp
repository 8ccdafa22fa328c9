#include "tasks/timer.h"

#include <utility>

#include "base/catch_all.h"
#include "base/log.h"
#include "platform/clock.h"
#include "platform/thread.h"

namespace pelmo {
namespace {

constexpr uint64_t kTick = 10;
constexpr std::array<size_t, 5> kSlots = {256, 64, 64, 64, 64};
constexpr std::array<int, 5> kShift = {0, 8, 14, 20, 26};  // a slot spans 2^shift ticks

}  // namespace

base_timer_mgr& base_timer_mgr::Instance() {
  static base_timer_mgr& manager =
      *new base_timer_mgr([] { return platform::MonotonicNanoseconds() / 1'000'000; });
  return manager;
}

base_timer_mgr::base_timer_mgr(Clock clock) : clock_(std::move(clock)), last_tick_(clock_()) {
  for (size_t i = 0; i < levels_.size(); ++i) levels_[i].slots.resize(kSlots[i]);
}

void base_timer_mgr::Update() {
  tid_ = platform::CurrentThreadId();
  {
    std::lock_guard lock(mutex_);
    const uint64_t now = clock_();
    if (last_tick_ + kTick * kSlots[0] < now) SkipTo(now);
    while (last_tick_ + kTick <= now) Advance();
  }
  while (const Callback callback = TakeDue()) CatchAll("[base_timer]OnTimeout", *callback);
}

base_timer_mgr::Callback base_timer_mgr::TakeDue() {
  std::lock_guard lock(mutex_);
  if (due_.empty()) return nullptr;
  base_timer* timer = due_.front().timer;
  due_.pop_front();
  return timer->OnTimeout();
}

void base_timer_mgr::Advance() {
  last_tick_ += kTick;
  Level& lowest = levels_[0];
  Slot& slot = lowest.slots[lowest.current];
  for (timer_node& node : slot) node.slot = &due_;
  due_.splice(due_.end(), slot);
  lowest.current = (lowest.current + 1) % kSlots[0];
  if (lowest.current == 0) Cascade(1);
}

/// Over a long pause, such as the machine's sleep, in one step: takes all timers out of the wheel
/// and sorts them in anew.
void base_timer_mgr::SkipTo(uint64_t now) {
  last_tick_ += (now - last_tick_) / kTick * kTick;
  Slot nodes;
  for (Level& level : levels_) {
    for (Slot& slot : level.slots) nodes.splice(nodes.end(), slot);
  }
  nodes.sort([](const timer_node& a, const timer_node& b) { return a.expiry < b.expiry; });
  while (!nodes.empty() && nodes.front().expiry <= last_tick_) {
    nodes.front().slot = &due_;
    due_.splice(due_.end(), nodes, nodes.begin());
  }
  while (!nodes.empty()) Insert(nodes, (nodes.front().expiry - last_tick_) / kTick);
}

/// Moves the timers in the level's current slot to the levels below, which tell times apart finely
/// enough for them now.
void base_timer_mgr::Cascade(size_t index) {
  if (index == levels_.size()) return;
  Level& level = levels_[index];
  Slot nodes;
  nodes.swap(level.slots[level.current]);
  level.current = (level.current + 1) % kSlots[index];
  while (!nodes.empty()) {
    const uint64_t expiry = nodes.front().expiry;
    Insert(nodes, expiry > last_tick_ ? (expiry - last_tick_) / kTick : 0);
  }
  if (level.current == 0) Cascade(index + 1);
}

/// Moves the first node of `from` to the slot that comes up in `ticks` from where the wheel stands.
void base_timer_mgr::Insert(Slot& from, uint64_t ticks) {
  size_t index = levels_.size() - 1;
  while (index > 0 && ticks >> kShift[index] == 0) --index;
  const size_t ahead = (ticks >> kShift[index]) - (index > 0 ? 1 : 0);
  Level& level = levels_[index];
  Slot& slot = level.slots[(level.current + ahead) % kSlots[index]];
  from.front().slot = &slot;
  slot.splice(slot.end(), from, from.begin());
}

base_timer_mgr::Slot::iterator base_timer_mgr::AddTimer(uint32_t delay, base_timer* timer) {
  CheckThread();
  const uint64_t now = clock_();
  Slot added;
  added.push_back({now + delay, timer, nullptr});
  const auto node = added.begin();
  // After a pause the wheel stands in the past, until the next update.
  Insert(added, delay / kTick + (now - last_tick_) / kTick);
  return node;
}

void base_timer_mgr::CancelTimer(Slot::iterator node) {
  CheckThread();
  node->slot->erase(node);
}

void base_timer_mgr::CheckThread() const {
  const uint32_t owner = tid_;
  if (owner != 0 && owner != platform::CurrentThreadId()) {
    ORVA_LOG(kError, "{{(tid_ == GetCurrentThreadId()) = 0}}");
  }
}

bool base_timer::Start(uint32_t interval, int32_t runs, std::function<void()> callback) {
  Stop();
  if (!callback || (runs <= 0 && runs != kForever)) return false;
  auto shared = std::make_shared<const std::function<void()>>(std::move(callback));

  std::lock_guard lock(manager_.mutex_);
  interval_ = interval;
  runs_left_ = runs;
  callback_ = std::move(shared);
  Schedule();
  return true;
}

void base_timer::Stop() {
  base_timer_mgr::Callback dropped;  // outside the lock: what it holds may stop other timers
  std::lock_guard lock(manager_.mutex_);
  if (node_) manager_.CancelTimer(*node_);
  node_.reset();
  dropped.swap(callback_);
}

void base_timer::Schedule() { node_ = manager_.AddTimer(interval_, this); }

/// Answers what to call, with the next run set already. The last run takes the callback along.
base_timer_mgr::Callback base_timer::OnTimeout() {
  node_.reset();
  if (runs_left_ != kForever && --runs_left_ == 0) return std::move(callback_);
  Schedule();
  return callback_;
}

}  // namespace pelmo
