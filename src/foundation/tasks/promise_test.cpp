#include "tasks/promise.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "tasks/task_testing.h"

namespace pelmo {
namespace {

class Promises : public testing::Test {
 protected:
  /// A step that writes `c`, in upper case when it runs on the host's thread, and ends with `end`.
  Task Step(char c, void (Promise::*end)()) {
    return [this, c, end, promise = promise_] {
      Write(c);
      (promise.get()->*end)();
    };
  }
  void Write(char c) {
    const bool host = std::this_thread::get_id() == host_;
    std::lock_guard lock(mutex_);
    order_ += host ? static_cast<char>(std::toupper(c)) : c;
  }
  std::string order() {
    std::lock_guard lock(mutex_);
    return order_;
  }
  bool Reaches(std::string_view order_wanted) {
    return PumpUntil([&] { return order() == order_wanted; });
  }

  std::shared_ptr<Promise> promise_ = PromiseMakeShared();

 private:
  const std::thread::id host_ = std::this_thread::get_id();
  std::mutex mutex_;
  std::string order_;
};

TEST_F(Promises, RunStepByStepOnTheThreadThatWasChosen) {
  promise_->Resolve();  // nothing runs yet
  promise_->Then(Step('a', &Promise::Resolve));
  promise_->OnMainThread();
  promise_->Then(Step('b', &Promise::Resolve));
  promise_->Then(Step('c', &Promise::Resolve));
  promise_->Fail([this] { Write('!'); });
  EXPECT_TRUE(Reaches("aBc")) << order();

  promise_->Then(Step('d', &Promise::Resolve));  // a chain that has ended starts again
  EXPECT_TRUE(Reaches("aBcd")) << order();

  std::weak_ptr<Promise> ended = promise_;
  promise_.reset();
  EXPECT_TRUE(PumpUntil([&] { return ended.expired(); }));
}

TEST_F(Promises, RejectionDropsTheRestAndCallsTheHandlerOnce) {
  promise_->OnMainThread();
  promise_->Then(Step('a', &Promise::Reject));
  promise_->Then(Step('b', &Promise::Resolve));
  promise_->Fail([this] {
    Write('f');
    promise_->OnMainThread();
    promise_->Then(Step('c', &Promise::Resolve));  // the handler may start anew
  });
  EXPECT_TRUE(Reaches("AFC")) << order();
}

TEST_F(Promises, HandlerThatComesTooLateIsCalledAtOnce) {
  promise_->OnMainThread();
  promise_->Then(Step('a', &Promise::Reject));
  ASSERT_TRUE(Reaches("A"));
  promise_->OnMainThread();
  promise_->Then(Step('b', &Promise::Resolve));  // waits for the next start
  promise_->Fail([this] { Write('f'); });
  Async_task_mgr::Instance().RunMainThreadTasks();
  EXPECT_EQ(order(), "AF");
  promise_->Then(Step('c', &Promise::Resolve));
  EXPECT_TRUE(Reaches("AFBc")) << order();
}

TEST_F(Promises, SecondEndOfAStepIsIgnored) {
  promise_->OnMainThread();
  promise_->Then([this] {
    Write('a');
    promise_->Resolve();
    promise_->Resolve();
    promise_->Reject();
  });
  promise_->OnMainThread();
  promise_->Then([this] { Write('b'); });  // resolved below, from another thread
  promise_->OnMainThread();
  promise_->Then(Step('c', &Promise::Resolve));
  promise_->Fail([this] { Write('f'); });
  ASSERT_TRUE(Reaches("AB")) << order();
  std::jthread([this] { promise_->Resolve(); });
  EXPECT_TRUE(Reaches("ABC")) << order();
}

TEST_F(Promises, ExceptionRejects) {
  promise_->OnMainThread();  // so that it does not begin before the chain is complete
  promise_->Then([] { throw 1; });
  promise_->Then(Step('b', &Promise::Resolve));
  promise_->Fail([this] { Write('!'); });
  EXPECT_TRUE(Reaches("!")) << order();
}

}  // namespace
}  // namespace pelmo
