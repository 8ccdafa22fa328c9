/*
 * Runs work on a thread that may outlive its `Thread` object, since both hold the same `State`
 * through a shared pointer. The mutex guards the state's fields, and `changed` announces first the
 * id and then the end. Joining waits for `ended` before it joins, whereas destroying the object
 * detaches the thread. `BlockPipeSignal` separately holds back SIGPIPE for the thread that creates
 * it.
 */
#include "platform/thread.h"

#include <unistd.h>

#include <condition_variable>
#include <csignal>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>

namespace pelmo::platform {

uint32_t CurrentThreadId() {
  thread_local const uint32_t id = static_cast<uint32_t>(gettid());
  return id;
}

struct Thread::State {
  /// Joins the thread, whose work has ended. Of several callers the first one joins it.
  void Clear(std::unique_lock<std::mutex> lock) {
    // Moved out under the lock, so only one caller gets a joinable handle. The lock must go before
    // `join`, because the ending thread may still need the mutex or hold it.
    std::thread ending = std::move(thread);
    lock.unlock();
    if (ending.joinable()) ending.join();
  }
  void Abandon() {
    std::lock_guard lock(mutex);
    // Destroying a `std::thread` that is still joinable would end the program.
    if (thread.joinable()) thread.detach();
  }

  std::mutex mutex;
  std::condition_variable changed;
  std::thread thread;
  uint32_t id = 0;  // 0 until the thread runs
  bool ended = false;
};

namespace {

/// A new thread takes over the signals that are blocked where it is made.
class BlockSignals {
 public:
  BlockSignals() {
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before_);
  }
  ~BlockSignals() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

 private:
  sigset_t before_;
};

sigset_t PipeSignal() {
  sigset_t pipe;
  sigemptyset(&pipe);
  sigaddset(&pipe, SIGPIPE);
  return pipe;
}

}  // namespace

BlockPipeSignal::BlockPipeSignal() {
  sigset_t pipe = PipeSignal();
  sigset_t before;
  pthread_sigmask(SIG_BLOCK, &pipe, &before);
  was_blocked_ = sigismember(&before, SIGPIPE) == 1;
}

BlockPipeSignal::~BlockPipeSignal() {
  // If the signal was blocked before, a pending one is left to the outer code. Otherwise it is
  // taken out below, as unblocking would deliver it.
  if (was_blocked_) return;
  sigset_t pipe = PipeSignal();
  constexpr timespec kNow{};
  while (sigtimedwait(&pipe, nullptr, &kNow) == SIGPIPE) {
  }
  pthread_sigmask(SIG_UNBLOCK, &pipe, nullptr);
}

Thread& Thread::operator=(Thread&& other) noexcept {
  std::swap(state_, other.state_);
  return *this;
}

Thread::~Thread() {
  if (state_) state_->Abandon();
}

bool Thread::Start(std::function<void()> work) {
  auto state = std::make_shared<State>();
  // The new thread can't set its id before the wait below releases this lock, by which time
  // `state->thread` is assigned.
  std::unique_lock lock(state->mutex);
  try {
    BlockSignals block;
    state->thread = std::thread([state, work = std::move(work)]() mutable {
      {
        std::lock_guard started(state->mutex);
        state->id = CurrentThreadId();
      }
      state->changed.notify_all();
      work();
      // Destroys what the work has captured before the end is announced, so it is gone when a join
      // returns.
      work = nullptr;
      std::lock_guard ended(state->mutex);
      state->ended = true;
      state->changed.notify_all();
    });
  } catch (const std::system_error&) {
    // `state_` is untouched here, so an earlier thread stays attached when a new one can't be
    // made.
    return false;
  }

  state->changed.wait(lock, [&] { return state->id != 0; });
  lock.unlock();
  if (state_) state_->Abandon();
  state_ = std::move(state);
  return true;
}

bool Thread::JoinFor(std::chrono::milliseconds limit) {
  if (!state_) return true;
  std::unique_lock lock(state_->mutex);
  // After a timeout nothing has changed, and the caller may try again.
  if (!state_->changed.wait_for(lock, limit, [this] { return state_->ended; })) return false;
  state_->Clear(std::move(lock));
  return true;
}

void Thread::Join() {
  if (!state_) return;
  std::unique_lock lock(state_->mutex);
  state_->changed.wait(lock, [this] { return state_->ended; });
  state_->Clear(std::move(lock));
}

bool Thread::is_running() const {
  if (!state_) return false;
  std::lock_guard lock(state_->mutex);
  return !state_->ended;
}

uint32_t Thread::id() const {
  if (!state_) return 0;
  std::lock_guard lock(state_->mutex);
  return state_->id;
}

}  // namespace pelmo::platform
