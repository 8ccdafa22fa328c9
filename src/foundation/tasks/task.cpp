#include "tasks/task.h"

#include <algorithm>
#include <chrono>

#include "base/catch_all.h"
#include "base/exit_hook.h"
#include "base/log.h"
#include "tasks/stop.h"
#include "tasks/timer.h"

namespace pelmo {
namespace {

// Workers inside `WaitsForOthers` don't count towards the first two.
constexpr size_t kMostWorkers = 8;
constexpr size_t kEagerWorkers = 4;  // every post adds one until there are so many
constexpr size_t kMostWaiting = 128;
constexpr std::chrono::milliseconds kStopLimit(1000);

thread_local bool is_at_work = false;  // on a worker that does not wait for others

}  // namespace

uint32_t PostAsyncTask(Task task, std::shared_ptr<void> owner) {
  return Async_task_mgr::Instance().PostTask(std::move(task), nullptr, std::move(owner));
}

uint32_t PostQueuedAsyncTask(uint32_t queue_id, Task task, std::shared_ptr<void> owner) {
  return Async_task_mgr::Instance().PostTask(std::move(task), &queue_id, std::move(owner));
}

WaitsForOthers::WaitsForOthers() : counts_(is_at_work && Async_task_mgr::Instance().BeginWait()) {}

WaitsForOthers::~WaitsForOthers() {
  if (counts_) Async_task_mgr::Instance().EndWait();
}

Async_task_mgr& Async_task_mgr::Instance() {
  static Async_task_mgr& manager = *new Async_task_mgr;
  return manager;
}

Async_task_mgr::Async_task_mgr() {
  AtLibraryExit(ExitStep::kStopTasks, [this] { Finalize(); });
}

uint32_t Async_task_mgr::PostTask(Task task, const uint32_t* queue_id,
                                  std::shared_ptr<void> owner) {
  if (!task) task = [] {};
  task.node_->owner = std::move(owner);

  std::unique_lock lock(mutex_);
  const uint32_t id = NextTaskId();
  if (stopping_) {
    lock.unlock();
    FinishTask(std::move(task));
    return id;
  }
  AddThreadWhenNeeded();
  uint32_t answer = id;
  if (queue_id) {
    answer = Enqueue(std::move(task), id, *queue_id);
  } else {
    plain_tasks_.Add(std::move(task));
  }
  const bool wake = NeedsWorker();
  lock.unlock();
  if (wake) work_.notify_one();
  ORVA_LOG(kDebug, "[Async_task_mgr][PostTask]task handle {}", id);
  return answer;
}

uint32_t Async_task_mgr::NextTaskId() {
  if (++last_task_id_ == 0) ++last_task_id_;
  return last_task_id_;
}

uint32_t Async_task_mgr::Enqueue(Task task, uint32_t task_id, uint32_t queue_id) {
  ORVA_LOG(kDebug, "[Async_task_mgr][PostTask] queued id = {}", queue_id);
  auto found = queues_.find(queue_id);
  if (found != queues_.end()) {
    ORVA_LOG(kDebug, "[Async_task_mgr][PostTask] reuse queue id = {}, taskid = {}", queue_id,
             task_id);
  } else {
    ORVA_LOG(kDebug, "[Async_task_mgr][PostTask] make new queue id = {}", task_id);
    found = queues_.try_emplace(task_id).first;
  }
  auto& [id, queue] = *found;
  task.node_->queue = &queue;
  (queue.busy ? queue.waiting : keyed_tasks_).Add(std::move(task));
  queue.busy = true;
  return id;
}

/// Destroys the callable on this worker, and leaves its owner to the host's thread.
void Async_task_mgr::FinishTask(Task task) {
  auto owner = std::move(task.node_->owner);
  task = nullptr;
  if (owner) {
    ORVA_LOG(kDebug, "[Async_task_mgr][ThreadPoolFunc] delay remove caller");
    PostMainThreadTask({}, std::move(owner));
  }
}

void Async_task_mgr::AddThreadWhenNeeded() {
  const size_t present = present_workers();
  if (present < kEagerWorkers || (present < kMostWorkers && (has_tasks() || idle_workers_ == 0))) {
    AddThread();
  }
}

void Async_task_mgr::AddThread() {
  platform::Thread worker;
  if (!worker.Start([this] { ThreadPoolFunc(); })) {
    ORVA_LOG(kError, "[Async_task_mgr][AddThread]failed, {} threads run", workers_.size());
    return;
  }
  ORVA_LOG(kTrace, "[Async_task_mgr][AddThread]tid:{}", worker.id());
  workers_.push_back(std::move(worker));
}

void Async_task_mgr::ThreadPoolFunc() {
  ORVA_LOG(kTrace, "[Async_task_mgr][ThreadPoolFunc] tid = {}", platform::CurrentThreadId());
  is_at_work = true;
  std::unique_lock lock(mutex_);
  while (WaitForTask(lock)) {
    Task task = ProcessQueueTask();
    queued_info* const queue = task.node_->queue;
    const bool wake = NeedsWorker();
    lock.unlock();
    if (wake) work_.notify_one();
    CatchAll("[Async_task_mgr][ThreadPoolFunc]", task);
    FinishTask(std::move(task));
    lock.lock();
    if (queue) EndTaskOfQueue(*queue);
  }
  if (!stopping_) RemoveThisThread();
  const bool wake = NeedsWorker();
  lock.unlock();
  if (wake) work_.notify_one();
  ORVA_LOG(kTrace, "[Async_task_mgr][ThreadPoolFunc]return");
}

void Async_task_mgr::RemoveThisThread() {
  std::erase_if(workers_, [](const platform::Thread& worker) {
    return worker.id() == platform::CurrentThreadId();
  });
}

bool Async_task_mgr::BeginWait() {
  std::lock_guard lock(mutex_);
  if (stopping_ || waiting_workers_ == kMostWaiting) return false;
  is_at_work = false;
  ++waiting_workers_;
  if (has_tasks()) AddThreadWhenNeeded();
  return true;
}

void Async_task_mgr::EndWait() {
  std::lock_guard lock(mutex_);
  is_at_work = true;
  --waiting_workers_;
}

/// Workers are woken one by one: whoever takes a task wakes the next one when more are left.
bool Async_task_mgr::NeedsWorker() {
  if (waking_ || idle_workers_ == 0 || !has_tasks()) return false;
  waking_ = true;
  taken_since_wake_ = 0;
  return true;
}

/// False when the pool stops, or has one worker too many since others came back from a wait.
bool Async_task_mgr::WaitForTask(std::unique_lock<std::mutex>& lock) {
  const auto is_wanted = [this] { return !stopping_ && present_workers() <= kMostWorkers; };
  while (is_wanted() && !has_tasks()) {
    ++idle_workers_;
    work_.wait(lock);
    --idle_workers_;
    StandBy(lock);
    waking_ = false;
  }
  return is_wanted();
}

/// Holds this worker back while the others finish short tasks faster than it could join them: one
/// worker more would only compete for the lock.
void Async_task_mgr::StandBy(std::unique_lock<std::mutex>& lock) {
  const auto busy = [this] { return present_workers() - idle_workers_; };
  while (!stopping_ && has_tasks() && taken_since_wake_ > 8 * busy()) {
    taken_since_wake_ = 0;
    work_.wait_for(lock, std::chrono::microseconds(50));
  }
}

Task Async_task_mgr::ProcessQueueTask() {
  ++taken_since_wake_;
  return keyed_tasks_.empty() ? plain_tasks_.Take() : keyed_tasks_.Take();
}

void Async_task_mgr::EndTaskOfQueue(queued_info& queue) {
  queue.busy = !queue.waiting.empty();
  if (queue.busy) keyed_tasks_.Add(queue.waiting.Take());
}

bool Async_task_mgr::PostMainThreadTask(Task task, std::shared_ptr<void> owner) {
  if (!task && !owner) return false;
  std::lock_guard lock(main_mutex_);
  if (task) main_tasks_.Add(std::move(task));
  if (owner) main_releases_.push_back(std::move(owner));
  return true;
}

void Async_task_mgr::RunMainThreadTasks() {
  base_timer_mgr::Instance().Update();

  std::vector<std::shared_ptr<void>> releases;
  {
    std::lock_guard lock(main_mutex_);
    due_main_tasks_.Add(main_tasks_);
    releases.swap(main_releases_);
  }
  // A call that pumps again finds what is left of this pass before its own.
  while (Task task = TakeDueMainTask()) {
    CatchAll("[Async_task_mgr][RunMainThreadTasks]", task);
  }
}

Task Async_task_mgr::TakeDueMainTask() {
  std::lock_guard lock(main_mutex_);
  return due_main_tasks_.empty() ? Task() : due_main_tasks_.Take();
}

void Async_task_mgr::StopAll() {
  ORVA_LOG(kTrace, "[Async_task_mgr][StopAll]");
  std::vector<platform::Thread> workers;
  {
    std::lock_guard lock(mutex_);
    if (std::exchange(stopping_, true)) return;
    workers.swap(workers_);
  }
  RequestLibraryStop();
  work_.notify_all();

  const auto deadline = std::chrono::steady_clock::now() + kStopLimit;
  for (platform::Thread& worker : workers) {
    if (worker.id() == platform::CurrentThreadId()) continue;  // a task that ends the process
    const auto left =
        std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
    if (!worker.JoinFor(std::max(left, std::chrono::milliseconds(0)))) {
      ORVA_LOG(kWarning, "[Async_task_mgr][StopAll]left behind, tid:{}", worker.id());
    }
  }
}

void Async_task_mgr::Finalize() {
  ORVA_LOG(kTrace, "[Async_task_mgr][Finalize]");
  StopAll();
}

}  // namespace pelmo
