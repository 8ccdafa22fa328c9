// A chain of steps, such as those of a login, that may each finish later and on any thread.
//
//   auto promise = PromiseMakeShared();
//   promise->Then([=] { if (!QueryTicket()) return promise->Reject(); promise->Resolve(); });
//   promise->OnMainThread();
//   promise->Then([=] { ShowResult(); promise->Resolve(); });
//   promise->Fail([=] { ShowFailure(); });
//
// Every step ends with one `Resolve` or `Reject`. A step that lets an exception out is rejected.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>

#include "base/lock.h"
#include "tasks/task.h"

namespace pelmo {

class Promise : public std::enable_shared_from_this<Promise> {
 public:
  ~Promise();
  Promise(const Promise&) = delete;
  Promise& operator=(const Promise&) = delete;

  /// Adds a step, which runs on a worker once the steps before it are resolved. Steps that are
  /// added after a rejection wait until a handler has taken it, and start when one more step is
  /// added.
  void Then(Task step);
  /// The next step that is added runs on the host's thread.
  void OnMainThread();

  /// Sets the handler of a rejection, which also drops the steps behind the rejected one. When a
  /// step has been rejected already, the handler is called at once. A chain that reaches its end
  /// drops the handler. The handler runs under the chain's lock: it may add steps, but must not
  /// wait for another thread that adds some.
  void Fail(Task handler);

  /// Ends the running step. Ignored when none runs.
  void Resolve();
  void Reject();

 private:
  friend std::shared_ptr<Promise> PromiseMakeShared();
  struct Step {
    Task task;
    bool on_main_thread;
  };

  Promise();
  void RunNext();
  void RunStep(Task& step, uint64_t number);
  void HandleFailure();

  const uint64_t id_;
  CriticalSectionLock lock_;
  std::deque<Step> steps_;
  Task failure_handler_;
  bool next_on_main_thread_ = false;
  bool running_ = false;
  bool failed_ = false;
  uint64_t last_step_ = 0;  // number of the step that was posted last
  uint64_t open_step_ = 0;  // number of the step that has begun and is not resolved or rejected yet
};

std::shared_ptr<Promise> PromiseMakeShared();

}  // namespace pelmo
