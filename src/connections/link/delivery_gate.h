// Holds a pipe's reader back while the host does not pump: what has arrived stays within bounds,
// and the sender waits instead of filling our memory.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <mutex>
#include <stop_token>

namespace pelmo {

class DeliveryGate {
 public:
  /// Waits for room. False when `stop` came first.
  bool Enter(size_t size, std::stop_token stop) {
    std::unique_lock lock(mutex_);
    if (!room_.wait(lock, stop, [this] { return bytes_ < kMostBytes; })) return false;
    bytes_ += size;
    return true;
  }

  void Leave(size_t size) {
    {
      std::lock_guard lock(mutex_);
      bytes_ -= size;
    }
    room_.notify_one();
  }

 private:
  static constexpr size_t kMostBytes = 64 << 20;

  std::mutex mutex_;
  std::condition_variable_any room_;
  size_t bytes_ = 0;
};

}  // namespace pelmo
