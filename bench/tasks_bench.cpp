// Tasks through the pool, against a plain queue with a mutex, a condition variable and as many
// workers.
#include <fmt/core.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <latch>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "base/task.h"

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

/// Tasks a second: `posters` threads post what a component posts, a call with its object.
template <typename Post>
double Rate(int posters, Post post) {
  std::latch done(kTasks);
  const auto component = std::make_shared<int>();
  const auto start = std::chrono::steady_clock::now();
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
  return kTasks / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

/// The best of several runs of each, in turns, as one line of the table.
template <typename Library, typename Yardstick>
void Compare(const char* name, int posters, Library library, Yardstick yardstick) {
  double ours = 0, theirs = 0;
  for (int run = 0; run < 7; ++run) {
    ours = std::max(ours, Rate(posters, library));
    theirs = std::max(theirs, Rate(posters, yardstick));
  }
  fmt::print("{:<28}{:>13.0f}/s{:>13.0f}/s{:>8.2f}\n", name, ours, theirs, ours / theirs);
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

  fmt::print("{:<28}{:>15}{:>15}{:>8}\n", "tasks", "library", "plain queue", "ratio");
  Compare("posted by one thread", 1, pool, plain);
  Compare("posted by four threads", 4, pool, plain);
  Compare("into one serial queue", 1, serial, plain_serial);
}
