// Work that runs later: on a small pool of workers, or on the host's thread.
//
//   PostAsyncTask([self = shared_from_this()] { self->QueryPrice(); });
//
// Tasks of one serial queue run one at a time, in the order in which they were posted, and before
// tasks without a queue. An owner is kept while its task waits and runs; the pool's last reference
// to it is dropped on the host's thread. Whatever blocks in a task must end on `LibraryStop()`, and
// may take long only under `WaitsForOthers`.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <type_traits>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/thread.h"

namespace pelmo {

struct queued_info;

/// A callable that can only be moved, so that it may hold what has one owner.
class Task {
 public:
  Task(std::nullptr_t = nullptr) {}

  template <typename Function>
  requires(!std::is_same_v<std::decay_t<Function>, Task> &&
           std::is_invocable_v<std::decay_t<Function>&>) Task(Function&& function) {
    using Callable = std::decay_t<Function>;
    if constexpr (std::is_pointer_v<Callable> || std::is_same_v<Callable, std::function<void()>>) {
      if (!function) return;
    }
    node_ = std::make_unique<Holder<Callable>>(std::forward<Function>(function));
  }

  void operator()() { node_->Run(); }
  explicit operator bool() const { return node_ != nullptr; }

 private:
  friend class Async_task_mgr;
  friend struct queued_info;

  /// A task is its own place in a list, so that a post costs one allocation.
  struct Node {
    virtual ~Node() = default;
    virtual void Run() = 0;

    std::unique_ptr<Node> next;
    std::shared_ptr<void> owner;
    queued_info* queue = nullptr;
  };
  template <typename Callable>
  struct Holder final : Node {
    template <typename Function>
    explicit Holder(Function&& function) : callable(std::forward<Function>(function)) {}
    void Run() override { callable(); }
    Callable callable;
  };

  class List {
   public:
    bool empty() const { return !first_; }
    void Add(Task task) {
      Node* added = task.node_.get();
      end() = std::move(task.node_);
      last_ = added;
    }
    void Add(List& tasks) {
      if (tasks.empty()) return;
      end() = std::move(tasks.first_);
      last_ = tasks.last_;
    }
    Task Take() {
      Task task;
      task.node_ = std::move(first_);
      first_ = std::move(task.node_->next);
      return task;
    }

   private:
    std::unique_ptr<Node>& end() { return first_ ? last_->next : first_; }

    std::unique_ptr<Node> first_;
    Node* last_ = nullptr;
  };

  std::unique_ptr<Node> node_;
};

/// A serial queue.
struct queued_info {
  Task::List waiting;
  bool busy = false;  // a task of the queue runs, or is ready to
};

/// Runs `task` on a worker. Answers the task's number, never 0.
uint32_t PostAsyncTask(Task task, std::shared_ptr<void> owner = {});

/// Runs `task` on a worker, after the earlier tasks of the queue. An id that names no queue, such
/// as 0, makes a new one. Answers the queue's id, for the next post.
uint32_t PostQueuedAsyncTask(uint32_t queue_id, Task task, std::shared_ptr<void> owner = {});

/// Lets the pool put another worker in place of this one, for as long as the task has nothing to do
/// but wait for a server or another process. Does nothing on other threads.
///
///   WaitsForOthers mark;
///   answered_.wait(lock, LibraryStop(), has_answer);
class WaitsForOthers {
 public:
  WaitsForOthers();
  ~WaitsForOthers();
  WaitsForOthers(const WaitsForOthers&) = delete;
  WaitsForOthers& operator=(const WaitsForOthers&) = delete;

 private:
  const bool counts_;
};

class Async_task_mgr {
 public:
  static Async_task_mgr& Instance();

  /// Queues a call, and an owner to drop behind it, for the host's thread. Either may be empty;
  /// false when both are.
  bool PostMainThreadTask(Task task, std::shared_ptr<void> owner = {});

  /// A step of the event pump: due timers, then the calls that were queued before, then their
  /// owners. May be entered again from within.
  void RunMainThreadTasks();

  /// Gives the library's stop signal and waits for the workers, one second in all. A worker that is
  /// still busy by then is left behind. Tasks that have not begun never run.
  void StopAll();
  void Finalize();

 private:
  friend uint32_t PostAsyncTask(Task, std::shared_ptr<void>);
  friend uint32_t PostQueuedAsyncTask(uint32_t, Task, std::shared_ptr<void>);
  friend class WaitsForOthers;

  Async_task_mgr();
  uint32_t NextTaskId();
  uint32_t PostTask(Task task, const uint32_t* queue_id, std::shared_ptr<void> owner);
  uint32_t Enqueue(Task task, uint32_t task_id, uint32_t queue_id);
  void FinishTask(Task task);

  void AddThreadWhenNeeded();
  void AddThread();
  void RemoveThisThread();
  bool BeginWait();
  void EndWait();
  bool NeedsWorker();
  void StandBy(std::unique_lock<std::mutex>& lock);
  void ThreadPoolFunc();
  bool WaitForTask(std::unique_lock<std::mutex>& lock);
  Task ProcessQueueTask();
  void EndTaskOfQueue(queued_info& queue);
  Task TakeDueMainTask();

  bool has_tasks() const { return !keyed_tasks_.empty() || !plain_tasks_.empty(); }
  size_t present_workers() const { return workers_.size() - waiting_workers_; }

  std::mutex mutex_;
  Task::List keyed_tasks_;  // ready to run: at most one of each queue
  Task::List plain_tasks_;
  uint32_t last_task_id_ = 0;
  uint32_t idle_workers_ = 0;
  uint32_t waiting_workers_ = 0;  // inside `WaitsForOthers`
  uint32_t taken_since_wake_ = 0;
  bool waking_ = false;  // an idle worker has been woken, and has not taken a task yet
  bool stopping_ = false;
  std::vector<platform::Thread> workers_;
  std::unordered_map<uint32_t, queued_info> queues_;  // never shrinks: ids stay valid
  std::condition_variable work_;

  std::mutex main_mutex_;
  Task::List main_tasks_;
  std::vector<std::shared_ptr<void>> main_releases_;
  Task::List due_main_tasks_;  // taken over by the calls of `RunMainThreadTasks` that are under way
};

}  // namespace pelmo
