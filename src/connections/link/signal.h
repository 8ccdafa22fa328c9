// A list of handlers that are called together.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace pelmo {

/// Handlers are called in the order in which they were connected. One pass calls those that were
/// there when it began, also when one of them disconnects all.
template <typename... Args>
class Signal {
 public:
  using Handler = std::function<void(Args...)>;

  void Connect(Handler handler) {
    std::lock_guard lock(mutex_);
    auto longer = std::make_shared<std::vector<Handler>>(*handlers_);
    longer->push_back(std::move(handler));
    handlers_ = std::move(longer);
  }

  void DisconnectAll() {
    std::lock_guard lock(mutex_);
    handlers_ = std::make_shared<const std::vector<Handler>>();
  }

  void Emit(Args... args) const {
    std::shared_ptr<const std::vector<Handler>> handlers;
    {
      std::lock_guard lock(mutex_);
      handlers = handlers_;
    }
    for (const Handler& handler : *handlers) handler(args...);
  }

 private:
  mutable std::mutex mutex_;
  std::shared_ptr<const std::vector<Handler>> handlers_ =
      std::make_shared<const std::vector<Handler>>();
};

}  // namespace pelmo
