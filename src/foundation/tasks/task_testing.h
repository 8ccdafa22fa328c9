// For tests that wait for other threads and processes.
#pragma once

#include <chrono>
#include <thread>

#include "platform/window.h"
#include "tasks/task.h"

namespace pelmo {

inline void PumpTasks() {
  platform::DispatchWindowMessages();
  Async_task_mgr::Instance().RunMainThreadTasks();
}

/// Plays the host's event pump until `done()`. False when that takes far too long.
template <typename Condition>
bool PumpUntil(Condition done, void (*pump)() = PumpTasks) {
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(100);
  while (!done()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    pump();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

}  // namespace pelmo
