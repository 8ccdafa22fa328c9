// A value that several threads use, with its lock.
//
//   Guarded<std::string> name_;
//   name_.Set(text);
//   name_.With([&](std::string& name) { name += text; });
#pragma once

#include <mutex>
#include <utility>

namespace pelmo {

template <typename T>
class Guarded {
 public:
  Guarded() = default;
  explicit Guarded(T value) : value_(std::move(value)) {}

  T Get() const {
    std::lock_guard lock(lock_);
    return value_;
  }

  /// The old value is destroyed without the lock.
  void Set(T value) {
    std::lock_guard lock(lock_);
    std::swap(value_, value);
  }

  /// Answers the old value.
  T Exchange(T value) {
    std::lock_guard lock(lock_);
    return std::exchange(value_, std::move(value));
  }

  /// Calls `use` with the value, under the lock. `use` must not call anything that may ask for this
  /// value again.
  template <typename Use>
  auto With(Use&& use) {
    std::lock_guard lock(lock_);
    return std::forward<Use>(use)(value_);
  }
  template <typename Use>
  auto With(Use&& use) const {
    std::lock_guard lock(lock_);
    return std::forward<Use>(use)(value_);
  }

 private:
  mutable std::mutex lock_;
  T value_{};
};

}  // namespace pelmo
