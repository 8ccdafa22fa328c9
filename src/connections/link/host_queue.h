// Brings what happens on a pipe to the host's thread, in the order in which it happened. No frame
// gets long: all pipes share a few milliseconds of each, in turns, and the rest waits for the next.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <memory>
#include <mutex>
#include <stop_token>

#include "tasks/task.h"

namespace pelmo {

class HostQueue : public std::enable_shared_from_this<HostQueue> {
 public:
  using Clock = std::chrono::steady_clock;

  /// Calls `event` on the host's thread. One that holds data, of `size` bytes, waits here for room
  /// while the host does not keep up: so its sender is held back, and does not fill our memory.
  /// False when `stop` came first.
  bool Add(Task event, size_t size = 0, std::stop_token stop = {});

  /// From now on nothing is called.
  void Close();

 private:
  void TakePlace();
  static void RunSome();
  void Run(Clock::time_point end);

  std::mutex mutex_;
  std::condition_variable_any room_;
  std::deque<Task> added_;
  size_t bytes_ = 0;  // of those
  bool has_place_ = false;
  std::atomic<bool> closed_ = false;

  std::deque<Task> taken_;  // of the host's thread
};

}  // namespace pelmo
