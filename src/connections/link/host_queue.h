// Brings the events of a pipe to the host's thread, in their order. All pipes together get a few
// milliseconds of each frame, in turns, so that no frame gets long; further events wait for the
// next.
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

  /// Calls `event` on the host's thread. For an event that holds `size` bytes of data, this waits
  /// until the queue has room: so a sender that is faster than the host is held back, and can't
  /// fill the memory. False when `stop` came first.
  bool Add(Task event, size_t size = 0, std::stop_token stop = {});

  /// From now on no event is called.
  void Close();

 private:
  void TakePlace();
  static void RunSome();
  void Run(Clock::time_point end);

  std::mutex mutex_;
  std::condition_variable_any room_;
  std::deque<Task> added_;
  size_t bytes_ = 0;  // size of the waiting events
  bool has_place_ = false;
  std::atomic<bool> closed_ = false;

  std::deque<Task> taken_;  // events that the host's thread has taken over and not called yet
};

}  // namespace pelmo
