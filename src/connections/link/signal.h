// A list of handlers that are called together.
#pragma once

#include <functional>
#include <utility>
#include <vector>

#include "base/guarded.h"

namespace pelmo {

/// Handlers are called in the order in which they were connected.
template <typename... Args>
class Signal {
 public:
  using Handler = std::function<void(Args...)>;

  void Connect(Handler handler) {
    handlers_.With([&](auto& handlers) { handlers.push_back(std::move(handler)); });
  }

  void Emit(Args... args) const {
    for (const Handler& handler : handlers_.Get()) handler(args...);
  }

 private:
  Guarded<std::vector<Handler>> handlers_;
};

}  // namespace pelmo
