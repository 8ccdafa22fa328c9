#include "base/scope_guard.h"

#include <gtest/gtest.h>

namespace pelmo {
namespace {

TEST(ScopeGuard, CallsOnceWhenItsPolicyFits) {
  const struct {
    ScopeGuardPolicy policy;
    bool throws;
    int calls;
  } cases[] = {
      {ScopeGuardPolicy::kNormalExit, false, 1}, {ScopeGuardPolicy::kNormalExit, true, 0},
      {ScopeGuardPolicy::kException, false, 0},  {ScopeGuardPolicy::kException, true, 1},
      {ScopeGuardPolicy::kEveryExit, false, 1},  {ScopeGuardPolicy::kEveryExit, true, 1},
  };
  for (const auto& [policy, throws, wanted] : cases) {
    int calls = 0;
    std::function<void(int*)> callback = [](int* count) { ++*count; };
    try {
      ScopeGuard outer(callback, &calls, policy);
      ScopeGuard inner(callback, &calls, policy);
      if (throws) throw 1;
    } catch (int) {
    }
    EXPECT_EQ(calls, wanted) << static_cast<int>(policy) << throws;
  }
}

TEST(ScopeGuard, KeepsWhatTheCallbackStores) {
  int sum = 0;
  std::function<void(int)> callback = [&](int value) {
    sum += value;
    callback = [&](int next) { sum += 10 * next; };
  };
  { ScopeGuard guard(callback, 1, ScopeGuardPolicy::kEveryExit); }
  { ScopeGuard guard(callback, 2, ScopeGuardPolicy::kEveryExit); }
  EXPECT_EQ(sum, 21);
  EXPECT_FALSE(callback);
}

}  // namespace
}  // namespace pelmo
