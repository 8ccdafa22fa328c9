// A list of objects that want to be told of something. It doesn't keep them alive.
//
//   Listeners<INamedPipeListener> listeners_;
//   listeners_.Tell([=](INamedPipeListener& listener) { listener.Update(pipe_id); });
#pragma once

#include <algorithm>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace pelmo {

template <typename Listener>
class Listeners {
 public:
  /// Listeners are told in the order in which they were added. One that is added again goes to the
  /// end.
  void Add(const std::shared_ptr<Listener>& listener) {
    std::lock_guard lock(lock_);
    Forget(listener);
    if (listener) listeners_.push_back(listener);
  }

  void Remove(const std::shared_ptr<Listener>& listener) {
    std::lock_guard lock(lock_);
    Forget(listener);
  }

  /// Calls `call` with each listener. No lock is held meanwhile, so a listener may add and remove
  /// others.
  template <typename Call>
  void Tell(Call&& call) const {
    for (const std::shared_ptr<Listener>& listener : All()) call(*listener);
  }

 private:
  std::vector<std::shared_ptr<Listener>> All() const {
    std::lock_guard lock(lock_);
    std::vector<std::shared_ptr<Listener>> all;
    for (const std::weak_ptr<Listener>& known : listeners_) {
      if (std::shared_ptr<Listener> listener = known.lock()) all.push_back(std::move(listener));
    }
    return all;
  }

  void Forget(const std::shared_ptr<Listener>& listener) {
    std::erase_if(listeners_, [&](const std::weak_ptr<Listener>& known) {
      return known.expired() || known.lock() == listener;
    });
  }

  mutable std::mutex lock_;
  std::vector<std::weak_ptr<Listener>> listeners_;
};

}  // namespace pelmo
