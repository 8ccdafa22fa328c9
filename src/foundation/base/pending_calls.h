// Calls that have been sent to a server or another process and wait for their answer. A tag tells
// which answer belongs to which call.
//
//   PendingCalls<Callback> pending_;
//   pending_.Add(tag, std::move(callback));             // before the request leaves
//   if (auto callback = pending_.Take(tag)) (*callback)(answer);
//   for (Callback& callback : pending_.TakeAll()) callback(nullptr);  // the link has ended
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

namespace pelmo {

template <typename Call>
class PendingCalls {
 public:
  /// False when the tag waits already.
  bool Add(uint64_t tag, Call call) {
    std::lock_guard lock(lock_);
    return calls_.try_emplace(tag, std::move(call)).second;
  }

  /// Nothing for a tag that does not wait: each call is answered once.
  std::optional<Call> Take(uint64_t tag) {
    std::lock_guard lock(lock_);
    auto node = calls_.extract(tag);
    if (!node) return std::nullopt;
    return std::move(node.mapped());
  }

  /// Takes all calls that wait, in the order of their tags.
  std::vector<Call> TakeAll() {
    return TakeIf([](const Call&) { return true; });
  }
  template <typename Condition>
  std::vector<Call> TakeIf(Condition condition) {
    std::lock_guard lock(lock_);
    std::vector<Call> taken;
    std::erase_if(calls_, [&](auto& entry) {
      if (!condition(std::as_const(entry.second))) return false;
      taken.push_back(std::move(entry.second));
      return true;
    });
    return taken;
  }

 private:
  std::mutex lock_;
  std::map<uint64_t, Call> calls_;
};

}  // namespace pelmo
