#include "works/file_requests.h"

#include <gtest/gtest.h>

namespace pelmo {
namespace {

using State = FileRequests::State;

TEST(FileRequests, EndOnceWhateverTheOrderOfAnswers) {
  FileRequests requests;
  requests.Add("a");
  requests.Add("b");
  EXPECT_EQ(requests.OnFinished(0, 10), State::kUnknown) << "before its task is known";
  EXPECT_EQ(requests.OnStarted("a", 0), State::kOpen);
  EXPECT_EQ(requests.OnStarted("b", 1), State::kOpen);
  EXPECT_TRUE(requests.OnProgress(1, 5));
  EXPECT_FALSE(requests.OnProgress(7, 5)) << "somebody else's";
  EXPECT_EQ(requests.ReceivedBytes(), 15u);
  EXPECT_EQ(requests.OnFinished(1, 20), State::kOpen) << "more may be asked for";
  EXPECT_EQ(requests.Close(), State::kAllDone);
  EXPECT_EQ(requests.Close(), State::kOpen);
}

TEST(FileRequests, HaveNoTaskWhenTheyAreRefused) {
  FileRequests requests;
  for (const char* request : {"a", "b", "late"}) requests.Add(request);
  EXPECT_EQ(requests.OnStarted("a", 3), State::kOpen);
  EXPECT_TRUE(requests.OnProgress(3, 5));
  EXPECT_EQ(requests.OnStarted("b", std::nullopt), State::kFailed);
  EXPECT_EQ(requests.TakeRunningTasks(), std::vector<uint32_t>{3}) << "others' tasks go on";
  EXPECT_EQ(requests.ReceivedBytes(), 5u) << "they came, though in vain";
  EXPECT_EQ(requests.OnStarted("late", 4), State::kAbandoned);
}

}  // namespace
}  // namespace pelmo
