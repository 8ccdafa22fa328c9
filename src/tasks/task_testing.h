// For tests that wait for other threads.
#pragma once

#include <chrono>
#include <thread>

#include "tasks/task.h"

namespace pelmo {

/// Plays the host's event pump until `done()`. False when that takes longer than 30 seconds.
template <typename Condition>
bool PumpUntil(Condition done) {
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
  while (!done()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    Async_task_mgr::Instance().RunMainThreadTasks();
    std::this_thread::yield();
  }
  return true;
}

}  // namespace pelmo
