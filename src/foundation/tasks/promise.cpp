#include "tasks/promise.h"

#include <atomic>
#include <utility>

#include "base/catch_all.h"
#include "base/log.h"

namespace pelmo {
namespace {

std::atomic<uint64_t> next_id = 0;

}  // namespace

std::shared_ptr<Promise> PromiseMakeShared() { return std::shared_ptr<Promise>(new Promise); }

Promise::Promise() : id_(next_id++) { ORVA_LOG(kNotice, "[Promise]{} constructed", id_); }

Promise::~Promise() { ORVA_LOG(kNotice, "[Promise]{} desctructed", id_); }

void Promise::Then(Task step) {
  ScopedCriticalSection lock(lock_);
  steps_.push_back({std::move(step), std::exchange(next_on_main_thread_, false)});
  if (!running_) RunNext();
}

void Promise::OnMainThread() {
  ScopedCriticalSection lock(lock_);
  next_on_main_thread_ = true;
}

void Promise::RunNext() {
  running_ = true;
  Step step = std::move(steps_.front());
  steps_.pop_front();
  auto run = [self = shared_from_this(), task = std::move(step.task),
              number = ++last_step_]() mutable { self->RunStep(task, number); };
  if (step.on_main_thread) {
    Async_task_mgr::Instance().PostMainThreadTask(std::move(run));
  } else {
    PostAsyncTask(std::move(run));
  }
}

void Promise::RunStep(Task& step, uint64_t number) {
  {
    ScopedCriticalSection lock(lock_);
    open_step_ = number;
  }
  if (CatchAll("[Promise]", step)) return;
  ScopedCriticalSection lock(lock_);
  if (open_step_ == number) Reject();
}

// Dropped steps and handlers may own other chains, whose locks their destructors take. So `dropped`
// is declared before the lock, and destroyed after the lock has been released.

void Promise::Resolve() {
  Task dropped;
  ScopedCriticalSection lock(lock_);
  if (std::exchange(open_step_, 0) == 0) return;
  if (!steps_.empty()) return RunNext();
  running_ = false;
  dropped = std::move(failure_handler_);
}

void Promise::Reject() {
  std::deque<Step> dropped;
  ScopedCriticalSection lock(lock_);
  if (std::exchange(open_step_, 0) == 0) return;
  dropped.swap(steps_);
  failed_ = true;
  if (failure_handler_) HandleFailure();
}

void Promise::Fail(Task handler) {
  ScopedCriticalSection lock(lock_);
  std::swap(failure_handler_, handler);
  if (failed_ && failure_handler_) HandleFailure();
}

/// The chain is idle again before the handler runs, so that it may start a new one.
void Promise::HandleFailure() {
  running_ = failed_ = false;
  Task handler = std::move(failure_handler_);
  CatchAll("[Promise]Fail", handler);
}

}  // namespace pelmo
