// Threads that can be waited for with a limit, and left behind.
//
// Nothing is ever killed. What a thread waits for also ends on a `std::stop_token`; a thread
// that is still not back after its limit is abandoned, and keeps alive what it captured.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>

namespace pelmo::platform {

/// The system's number of the calling thread.
uint32_t CurrentThreadId();

/// Keeps a broken connection from raising SIGPIPE on the calling thread: its signals belong to the
/// host, which may not expect that one.
class BlockPipeSignal {
 public:
  BlockPipeSignal();
  ~BlockPipeSignal();
  BlockPipeSignal(const BlockPipeSignal&) = delete;
  BlockPipeSignal& operator=(const BlockPipeSignal&) = delete;

 private:
  bool was_blocked_;
};

class Thread {
 public:
  Thread() = default;
  Thread(Thread&&) noexcept = default;
  Thread& operator=(Thread&& other) noexcept;
  ~Thread();  // abandons a thread that still runs

  /// Runs `work` at once. False when the system refuses a thread. All signals are blocked in it:
  /// they are the host's.
  bool Start(std::function<void()> work);

  /// Whether the thread has ended within the time. Never call it from the thread itself.
  bool JoinFor(std::chrono::milliseconds limit);
  void Join();

  bool is_running() const;
  uint32_t id() const;  // 0 when none was started

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace pelmo::platform
