// A speed limit: keeps count of the bytes that may still be received now. The count grows with
// time.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>

namespace download {

class Allowance {
 public:
  /// May be called on any thread. 0 means no limit.
  void SetSpeed(uint32_t bytes_a_second) { speed_ = bytes_a_second; }

  bool HasLeft() {
    const double speed = speed_;
    if (speed == 0) return true;
    // Seconds for which unused bytes are saved: else a long pause would permit any speed after it.
    constexpr double kMostSaved = 0.1;
    const auto now = std::chrono::steady_clock::now();
    const double seconds = std::chrono::duration<double>(now - last_).count();
    last_ = now;
    left_ = std::min(left_ + seconds * speed, speed * kMostSaved);
    return left_ > 0;
  }
  /// A piece may be larger than the bytes that are left. The next piece then has to wait longer.
  void Use(size_t bytes) {
    if (speed_ != 0) left_ -= static_cast<double>(bytes);
  }

 private:
  std::atomic<uint32_t> speed_ = 0;
  double left_ = 0;
  std::chrono::steady_clock::time_point last_ = std::chrono::steady_clock::now();
};

}  // namespace download
