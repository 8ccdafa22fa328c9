// Calls somebody's stored callback when a scope ends, at most once.
//
//   ScopeGuard guard(on_result_, &result, ScopeGuardPolicy::kEveryExit);
#pragma once

#include <exception>
#include <functional>
#include <type_traits>
#include <utility>

#include "base/catch_all.h"

namespace pelmo {

enum class ScopeGuardPolicy { kNormalExit = 1, kException = 2, kEveryExit = 3 };

/// Refers to the callback, which must outlive the guard, and empties it before the call: so the
/// callback may store a new one.
template <typename Argument>
class ScopeGuard {
 public:
  ScopeGuard(std::function<void(Argument)>& callback, std::type_identity_t<Argument> argument,
             ScopeGuardPolicy policy)
      : callback_(callback), argument_(std::move(argument)), policy_(policy) {}
  ~ScopeGuard() {
    if (!PolicyFits()) return;
    if (auto callback = std::exchange(callback_, nullptr)) {
      CatchAll("[ScopeGuard]", [&] { callback(std::forward<Argument>(argument_)); });
    }
  }
  ScopeGuard(const ScopeGuard&) = delete;
  ScopeGuard& operator=(const ScopeGuard&) = delete;

 private:
  bool PolicyFits() const {
    const bool unwinding = std::uncaught_exceptions() > exceptions_;
    return policy_ == ScopeGuardPolicy::kEveryExit ||
           policy_ == (unwinding ? ScopeGuardPolicy::kException : ScopeGuardPolicy::kNormalExit);
  }

  std::function<void(Argument)>& callback_;
  Argument argument_;
  const ScopeGuardPolicy policy_;
  const int exceptions_ = std::uncaught_exceptions();
};

}  // namespace pelmo
