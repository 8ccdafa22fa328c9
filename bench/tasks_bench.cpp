// Tasks through the pool, against a plain queue with a mutex, a condition variable and as many
// workers.
#include <condition_variable>
#include <deque>
#include <functional>
#include <latch>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "compare.h"
#include "tasks/task.h"

namespace {

class PlainQueue {
 public:
  explicit PlainQueue(int workers) {
    for (int i = 0; i < workers; ++i) workers_.emplace_back([this] { Work(); });
  }
  ~PlainQueue() {
    {
      std::lock_guard lock(mutex_);
      stopping_ = true;
    }
    work_.notify_all();
  }

  void Post(std::function<void()> task) {
    {
      std::lock_guard lock(mutex_);
      tasks_.push_back(std::move(task));
    }
    work_.notify_one();
  }

 private:
  void Work() {
    std::unique_lock lock(mutex_);
    while (true) {
      work_.wait(lock, [this] { return stopping_ || !tasks_.empty(); });
      if (stopping_) return;
      auto task = std::move(tasks_.front());
      tasks_.pop_front();
      lock.unlock();
      task();
      task = nullptr;
      lock.lock();
    }
  }

  std::mutex mutex_;
  std::condition_variable work_;
  std::deque<std::function<void()>> tasks_;
  bool stopping_ = false;
  std::vector<std::jthread> workers_;
};

constexpr int kTasks = 400'000;
constexpr int kWorkers = 8;

/// `posters` threads post what a component posts, a call with its object.
template <typename Post>
void RunTasks(int posters, Post post) {
  std::latch done(kTasks);
  const auto component = std::make_shared<int>();
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < posters; ++i) {
      threads.emplace_back([&] {
        for (int n = 0; n < kTasks / posters; ++n) {
          post([self = component, &done] { done.count_down(); });
        }
      });
    }
  }
  done.wait();
}

template <typename Library, typename Yardstick>
void CompareTasks(const char* name, int posters, Library library, Yardstick yardstick) {
  Compare(
      name, Unit::kPerSecond, kTasks, [&] { RunTasks(posters, library); },
      [&] { RunTasks(posters, yardstick); });
}

}  // namespace

int main() {
  const auto pool = [](auto task) { pelmo::PostAsyncTask(std::move(task)); };
  const auto serial = [queue = pelmo::PostQueuedAsyncTask(0, [] {})](auto task) {
    pelmo::PostQueuedAsyncTask(queue, std::move(task));
  };
  PlainQueue eight(kWorkers), one(1);
  const auto plain = [&](auto task) { eight.Post(std::move(task)); };
  const auto plain_serial = [&](auto task) { one.Post(std::move(task)); };

  PrintHead("tasks", "plain queue");
  CompareTasks("posted by one thread", 1, pool, plain);
  CompareTasks("posted by four threads", 4, pool, plain);
  CompareTasks("into one serial queue", 1, serial, plain_serial);
}
