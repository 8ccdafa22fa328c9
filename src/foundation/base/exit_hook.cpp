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
  std::array<std::vector<std::function<void()>>, 4> steps;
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

/// Initialises OpenSSL, and keeps it from cleaning up when the process exits: a thread that still
/// runs then may be using it. False once OpenSSL has cleaned up all the same.
///
/// It does so where the game has used OpenSSL before. But then its exit handler was registered
/// before those of this library, and such handlers run in reverse order.
bool UseOpenSsl() {
  return OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT | OPENSSL_INIT_LOAD_CRYPTO_STRINGS, nullptr) ==
         1;
}

bool HookExit() {
  UseOpenSsl();
  return std::atexit(RunExitActions) == 0;
}

}  // namespace

void AtLibraryExit(ExitStep step, std::function<void()> action) {
  [[maybe_unused]] static const bool hooked = HookExit();
  ExitActions& actions = Actions();
  std::lock_guard lock(actions.mutex);
  actions.steps[static_cast<size_t>(step)].push_back(std::move(action));
}

/// While the process exits, the handler that was registered last is the next one to run: so from
/// the first call on, OpenSSL can't clean up.
bool HoldExit(void (*action)()) { return std::atexit(action) == 0 && UseOpenSsl(); }

void OwnLibraryExit() { Actions().process = platform::CurrentProcessId(); }

}  // namespace pelmo
