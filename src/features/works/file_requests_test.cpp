/*
 * Plays the download service by hand: the tests choose task numbers and the order of answers, and
 * check the state that each answer returns. No thread or network is involved. The cases cover
 * early results, refused and abandoned requests, the limit on fruitless signatures, and small
 * files that are taken back.
 */
#include "works/file_requests.h"

#include <gtest/gtest.h>

namespace pelmo {
namespace {

using State = FileRequests::State;

TEST(FileRequests, EndOnceWhateverTheOrderOfAnswers) {
  FileRequests requests;
  requests.Add("a", "one");
  requests.Add("b", "two");
  // Request `a` is answered with task 0 only afterwards, and then counts as complete at once, with
  // 10 bytes. With the 5 bytes of task 1 this makes the 15 below.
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
  // `late` gets no answer before the run ends, so its task has to be cancelled when it comes.
  for (const char* request : {"a", "b", "late"}) requests.Add(request, request);
  EXPECT_EQ(requests.OnStarted("a", 3), State::kOpen);
  EXPECT_TRUE(requests.OnProgress(3, 5));
  EXPECT_EQ(requests.OnStarted("b", std::nullopt), State::kFailed);
  EXPECT_EQ(requests.TakeRunningTasks(), std::vector<uint32_t>{3}) << "others' tasks go on";
  EXPECT_EQ(requests.ReceivedBytes(), 5u) << "they came, though in vain";
  EXPECT_EQ(requests.OnStarted("late", 4), State::kAbandoned);
}

TEST(FileRequests, AreMadeAgainWithNewSignaturesAsLongAsSomethingComes) {
  FileRequests requests;
  uint32_t tasks = 0;
  const auto ask = [&](const std::string& file) {
    requests.Add("for " + file, file);
    requests.OnStarted("for " + file, ++tasks);
    requests.FindMissing();  // as the worker does until no file is missing
    return tasks;
  };
  // Only valid while a file is missing, since the optional is dereferenced unchecked.
  const auto remedy = [&] { return requests.FindMissing()->remedy; };
  const uint32_t lake = ask("lake"), hill = ask("hill");
  requests.Close();
  EXPECT_EQ(requests.OnFinished(lake, std::nullopt), State::kMissing);
  EXPECT_EQ(requests.OnFinished(hill, std::nullopt), State::kOpen) << "somebody looks after them";
  // Missing files are sorted by name, so this is about `hill`. Its request used the current
  // signature, so asking again alone is no use.
  EXPECT_EQ(remedy(), FileRequests::Remedy::kNewSignature);
  requests.BeginSignature();
  EXPECT_EQ(remedy(), FileRequests::Remedy::kAskAgain);
  const uint32_t second_hill = ask("hill"), second_lake = ask("lake");
  EXPECT_FALSE(requests.FindMissing());

  EXPECT_EQ(requests.OnFinished(second_hill, 10), State::kOpen);
  EXPECT_EQ(requests.OnFinished(second_lake, std::nullopt), State::kMissing);
  // The 10 bytes of `hill` have set the count of fruitless signatures to 0. Each round raises it
  // by one, and at 3 the remedy becomes `kNone`.
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(remedy(), FileRequests::Remedy::kNewSignature);
    requests.BeginSignature();
    EXPECT_EQ(requests.OnFinished(ask("lake"), std::nullopt), State::kMissing);
  }
  EXPECT_EQ(remedy(), FileRequests::Remedy::kNone) << "nothing has come";

  requests.BeginSignature();
  const uint32_t half = ask("lake");
  // 5 bytes are more than `lake` has ever brought, so the count starts again at 0 although the
  // download fails.
  requests.OnProgress(half, 5);
  requests.OnFinished(half, std::nullopt);
  EXPECT_EQ(remedy(), FileRequests::Remedy::kNewSignature) << "the rest may come";
  EXPECT_EQ(requests.PresentBytes(), 10u);
  EXPECT_EQ(requests.OnFinished(ask("lake"), 20), State::kAllDone);
}

TEST(FileRequests, AreTakenBackWhenTheirSignatureMayHaveExpired) {
  FileRequests requests;
  uint32_t tasks = 0;
  for (const char* file : {"begun", "gone", "hill", "lake"}) {
    requests.Add(file, file);
    requests.OnStarted(file, ++tasks);
  }
  requests.Add("large", "large", false);
  requests.OnStarted("large", ++tasks);
  requests.Close();
  // `begun` has received bytes and `large` isn't small, so both keep their tasks. Only 3 and 4 are
  // taken back.
  requests.OnProgress(1, 5);
  std::vector<uint32_t> outdated;
  const auto ask_again = [&] {
    std::string asked;
    outdated = requests.BeginSignature();
    while (const auto missing = requests.FindMissing()) {
      asked += missing->file + ' ';
      requests.Add(missing->file, missing->file);
      requests.OnStarted(missing->file, ++tasks);
    }
    return asked;
  };
  EXPECT_EQ(requests.OnFinished(2, std::nullopt), State::kMissing);
  EXPECT_EQ(ask_again(), "gone hill lake ");
  EXPECT_EQ(outdated, (std::vector<uint32_t>{3, 4}));
  // Task 6 is the second request for `gone`. Since this file has failed before, `hill` and `lake`
  // keep their new tasks 7 and 8, though these have brought nothing either.
  EXPECT_EQ(requests.OnFinished(6, std::nullopt), State::kMissing);
  EXPECT_EQ(ask_again(), "gone ") << "another signature was no help for this file";
}

}  // namespace
}  // namespace pelmo
