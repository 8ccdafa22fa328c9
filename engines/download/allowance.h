// A limit of speed: bytes that may come, more of them with time.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>

namespace download {

class Allowance {
 public:
  /// From any thread. 0 is no limit.
  void SetSpeed(uint32_t bytes_a_second) { speed_ = bytes_a_second; }

  bool HasLeft() {
    const double speed = speed_;
    if (speed == 0) return true;
    constexpr double kMostSaved = 0.1;  // seconds: what was not used does not make a flood later
    const auto now = std::chrono::steady_clock::now();
    const double seconds = std::chrono::duration<double>(now - last_).count();
    last_ = now;
    left_ = std::min(left_ + seconds * speed, speed * kMostSaved);
    return left_ > 0;
  }
  /// A piece may be larger than what is left; the next one waits for longer then.
  void Use(size_t bytes) {
    if (speed_ != 0) left_ -= static_cast<double>(bytes);
  }

 private:
  std::atomic<uint32_t> speed_ = 0;
  double left_ = 0;
  std::chrono::steady_clock::time_point last_ = std::chrono::steady_clock::now();
};

}  // namespace download
