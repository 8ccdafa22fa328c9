/*
 * Lets child processes exit in several ways and compares what their exit actions print to stderr.
 * The order of the words shows the order of the steps, and a single "log" shows that only one of
 * two forked processes ran its actions.
 */
#include "base/exit_hook.h"

#include <gtest/gtest.h>
#include <openssl/crypto.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <latch>

#include "tasks/stop.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

std::function<void()> Say(const char* text) {
  return [text] { std::fputs(text, stderr); };
}

/// False once OpenSSL's own exit handler has run.
bool UseOpenSsl() { return OPENSSL_init_crypto(OPENSSL_INIT_LOAD_CRYPTO_STRINGS, nullptr) == 1; }

// Registers the steps in the wrong order on purpose. "account" comes before "store" because it was
// added later, and its exception must not keep "store" from running.
void ExitWithoutFinalize() {
  AtLibraryExit(ExitStep::kCloseLog, Say("log"));
  AtLibraryExit(ExitStep::kCloseServices, Say("store "));
  AtLibraryExit(ExitStep::kCloseServices, [] {
    Say("account ")();
    throw 1;
  });
  UseOpenSsl();
  static std::latch started(1);
  PostAsyncTask([] {
    started.count_down();
    if (WaitForStop(std::chrono::hours(1)) && UseOpenSsl()) Say("task ")();
  });
  // Without this wait the exit could begin before the task runs, and "task" might be missing.
  started.wait();
  std::exit(0);
}

TEST(ExitHook, StopsTasksThenServicesThenTheLog) {
  EXPECT_EXIT(ExitWithoutFinalize(), testing::ExitedWithCode(0), "task account store log");
}

void ExitInACopyOfTheProcess() {
  AtLibraryExit(ExitStep::kCloseLog, Say("log"));
  const pid_t copy = fork();
  if (copy != 0) waitpid(copy, nullptr, 0);
  std::exit(0);
}

void GoIntoTheBackgroundAndStart() {
  AtLibraryExit(ExitStep::kCloseLog, Say("log"));
  const pid_t copy = fork();
  if (copy != 0) {
    waitpid(copy, nullptr, 0);
    // `_exit` skips the exit handlers, so the only "log" can come from the copy.
    _exit(0);
  }
  // The copy inherited the original's process id as the owner; without this call it would print
  // nothing.
  OwnLibraryExit();
  std::exit(0);
}

TEST(ExitHook, LeavesTheCopiesOfAProcessAloneUnlessTheyStartTheLibrary) {
  EXPECT_EXIT(ExitInACopyOfTheProcess(), testing::ExitedWithCode(0), "^log$");
  EXPECT_EXIT(GoIntoTheBackgroundAndStart(), testing::ExitedWithCode(0), "^log$");
}

}  // namespace
}  // namespace pelmo
