// A cache for answers of the servers that are valid for some time.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include "platform/clock.h"

namespace pelmo {

template <class Key, class Value>
class TimedCache {
 public:
  /// Times are in milliseconds, as those of `platform::TickCount`.
  explicit TimedCache(uint64_t longest_age, uint64_t (*clock)() = platform::TickCount)
      : longest_age_(longest_age), clock_(clock) {}

  std::optional<Value> Get(const Key& key) {
    std::lock_guard lock(lock_);
    const auto found = entries_.find(key);
    if (found == entries_.end()) return std::nullopt;
    if (clock_() - found->second.time <= longest_age_) return found->second.value;
    entries_.erase(found);
    return std::nullopt;
  }

  void Set(const Key& key, Value value) {
    std::lock_guard lock(lock_);
    entries_.insert_or_assign(key, Entry{clock_(), std::move(value)});
  }

  void Remove(const Key& key) {
    std::lock_guard lock(lock_);
    entries_.erase(key);
  }

 private:
  struct Entry {
    uint64_t time;
    Value value;
  };

  const uint64_t longest_age_;
  uint64_t (*const clock_)();
  std::mutex lock_;
  std::map<Key, Entry> entries_;
};

}  // namespace pelmo
