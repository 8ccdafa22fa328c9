#include "platform/thread.h"

#include <unistd.h>
#include <csignal>

#include <condition_variable>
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
  std::mutex mutex;
  std::condition_variable changed;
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
  if (was_blocked_) return;
  sigset_t pipe = PipeSignal();
  constexpr timespec kNow{};
  while (sigtimedwait(&pipe, nullptr, &kNow) == SIGPIPE) {
  }
  pthread_sigmask(SIG_UNBLOCK, &pipe, nullptr);
}

Thread& Thread::operator=(Thread&& other) noexcept {
  state_ = std::move(other.state_);
  return *this;
}

Thread::~Thread() = default;

bool Thread::Start(std::function<void()> work) {
  auto state = std::make_shared<State>();
  try {
    BlockSignals block;
    std::thread([state, work = std::move(work)]() mutable {
      {
        std::lock_guard lock(state->mutex);
        state->id = CurrentThreadId();
      }
      state->changed.notify_all();
      work();
      work = nullptr;
      std::lock_guard lock(state->mutex);
      state->ended = true;
      state->changed.notify_all();
    }).detach();
  } catch (const std::system_error&) {
    return false;
  }

  std::unique_lock lock(state->mutex);
  state->changed.wait(lock, [&] { return state->id != 0; });
  lock.unlock();
  state_ = std::move(state);
  return true;
}

bool Thread::JoinFor(std::chrono::milliseconds limit) {
  if (!state_) return true;
  std::unique_lock lock(state_->mutex);
  return state_->changed.wait_for(lock, limit, [this] { return state_->ended; });
}

void Thread::Join() {
  if (!state_) return;
  std::unique_lock lock(state_->mutex);
  state_->changed.wait(lock, [this] { return state_->ended; });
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
