#include "link/host_queue.h"

#include <chrono>
#include <utility>

#include "base/catch_all.h"

namespace pelmo {
namespace {

constexpr std::chrono::milliseconds kShareOfFrame{4};
constexpr size_t kMostBytes = 64 << 20;
constexpr size_t kEventBytes = 256;  // what an event takes beside its data

/// The queues that hold something, in the order of their turns.
class Turns {
 public:
  /// True when no call of `RunSome` was posted yet: then the caller must post one.
  bool Add(std::shared_ptr<HostQueue> queue) {
    std::lock_guard lock(mutex_);
    queues_.push_back(std::move(queue));
    return !std::exchange(pass_is_due_, true);
  }

  /// The next queue in turn; null when none holds anything.
  std::shared_ptr<HostQueue> Take() {
    std::lock_guard lock(mutex_);
    if (queues_.empty()) return nullptr;
    std::shared_ptr<HostQueue> queue = std::move(queues_.front());
    queues_.pop_front();
    return queue;
  }

  bool NeedsNextPass() {
    std::lock_guard lock(mutex_);
    return pass_is_due_ = !queues_.empty();
  }

 private:
  std::mutex mutex_;
  std::deque<std::shared_ptr<HostQueue>> queues_;
  bool pass_is_due_ = false;
};

Turns& AllTurns() {
  static Turns& turns = *new Turns;
  return turns;
}

}  // namespace

bool HostQueue::Add(Task event, size_t size, std::stop_token stop) {
  std::unique_lock lock(mutex_);
  const bool has_room =
      room_.wait(lock, stop, [&] { return size == 0 || bytes_ < kMostBytes || closed_; });
  if (!has_room || closed_) return false;
  added_.push_back(std::move(event));
  bytes_ += size + kEventBytes;
  const bool had_place = std::exchange(has_place_, true);
  lock.unlock();
  if (!had_place) TakePlace();
  return true;
}

void HostQueue::Close() {
  {
    std::lock_guard lock(mutex_);
    closed_ = true;
  }
  room_.notify_all();
}

void HostQueue::TakePlace() {
  if (AllTurns().Add(shared_from_this())) {
    Async_task_mgr::Instance().PostMainThreadTask(&RunSome);
  }
}

void HostQueue::RunSome() {
  if (!AllTurns().NeedsNextPass()) return;
  // The next pass is posted before any event is called: its handler may pump events itself, and
  // wait for one that comes only with that pass.
  Async_task_mgr::Instance().PostMainThreadTask(&RunSome);
  const auto end = Clock::now() + kShareOfFrame;
  while (auto queue = AllTurns().Take()) {
    queue->Run(end);
    if (Clock::now() >= end) break;
  }
}

void HostQueue::Run(Clock::time_point end) {
  if (taken_.empty()) {
    std::lock_guard lock(mutex_);
    taken_.swap(added_);
    bytes_ = 0;
    has_place_ = !taken_.empty();
    if (!has_place_) return;
  }
  room_.notify_all();
  TakePlace();
  while (!taken_.empty() && !closed_) {
    Task event = std::move(taken_.front());
    taken_.pop_front();
    CatchAll("[HostQueue]", event);
    if (Clock::now() >= end) return;
  }
  taken_.clear();
}

}  // namespace pelmo
