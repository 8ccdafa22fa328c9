#include "base/exit_hook.h"

#include <openssl/crypto.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <mutex>
#include <utility>
#include <vector>

#include "base/catch_all.h"
#include "platform/process.h"

namespace pelmo {
namespace {

struct ExitActions {
  std::atomic<uint32_t> process = platform::CurrentProcessId();
  std::mutex mutex;
  std::array<std::vector<std::function<void()>>, 3> steps;
};

ExitActions& Actions() {
  static ExitActions& actions = *new ExitActions;
  return actions;
}

/// The next action to run at the exit; empty when none is left.
std::function<void()> TakeNext() {
  ExitActions& actions = Actions();
  std::lock_guard lock(actions.mutex);
  for (auto& step : actions.steps) {
    if (step.empty()) continue;
    auto next = std::move(step.back());
    step.pop_back();
    return next;
  }
  return {};
}

/// A copy of the process that `fork` made runs no actions: it has none of the library's threads,
/// and its log belongs to the original.
void RunExitActions() {
  if (platform::CurrentProcessId() != Actions().process) return;
  while (const auto action = TakeNext()) CatchAll("[AtLibraryExit]", action);
}

/// Exit handlers run in reverse order. This call makes OpenSSL register its clean-up first, so that
/// the library's workers are gone and its log is closed when that clean-up runs. OpenSSL registers
/// it only when it is asked to initialise something.
bool HookExit() {
  OPENSSL_init_crypto(OPENSSL_INIT_LOAD_CRYPTO_STRINGS, nullptr);
  return std::atexit(RunExitActions) == 0;
}

}  // namespace

void AtLibraryExit(ExitStep step, std::function<void()> action) {
  [[maybe_unused]] static const bool hooked = HookExit();
  ExitActions& actions = Actions();
  std::lock_guard lock(actions.mutex);
  actions.steps[static_cast<size_t>(step)].push_back(std::move(action));
}

void OwnLibraryExit() { Actions().process = platform::CurrentProcessId(); }

}  // namespace pelmo
