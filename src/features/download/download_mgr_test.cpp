/*
 * Checks the download manager from outside: each test queues downloads, pumps the waiting work
 * until the fake engine has logged a call such as "start 1", and then plays the engine's part
 * through its call_back or Finish. What reaches the listener is kept as text and compared with the
 * expected lines. Task numbers come from the manager, while the numbers in engine calls are the
 * engine's own, so the two often differ. The last test needs none of this and feeds times directly
 * to the rules for peer upload.
 */
#include "download/download_mgr.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <thread>

#include "download/download_testing.h"

namespace pelmo {
namespace {

using ::testing::ElementsAre;

// Writes each result as one line, so that a test compares a whole outcome at once: "7 for 7: 0, 10
// of 10" is task 7 for game 7 with result 0 and all 10 bytes.
struct Listener final : IDownload_mgr_event {
  void OnDownloadProgress(uint32_t task, OrvaGameID, uint64_t bytes, uint64_t total,
                          uint32_t) override {
    ++progress_count;
    last_progress = fmt::format("{}: {} of {}", task, bytes, total);
  }
  void OnDownloadResult(uint32_t task, OrvaGameID game, const OrvaBaseString& url,
                        const OrvaBaseString&, uint32_t result, bool is_canceled, uint64_t bytes,
                        uint64_t total) override {
    last_url = url.text();
    results.push_back(fmt::format("{} for {}: {}{}, {} of {}", task, game, result,
                                  is_canceled ? " canceled" : "", bytes, total));
    // Runs after the result is stored, so a hook already finds it in results.
    if (on_result) on_result();
  }
  void OnDownloadTaskRunning(uint32_t task, OrvaGameID, uint32_t) override {
    running.push_back(task);
  }

  int progress_count = 0;
  std::string last_progress, last_url;
  std::vector<std::string> results;
  std::vector<uint32_t> running;
  std::function<void()> on_result;
};

class DownloadMgrTest : public DownloadTest {
 protected:
  // The manager takes a weak pointer, so listener_ has to hold the listener for as long as the
  // test runs.
  DownloadMgrTest() { downloads_.RegisterEventHandler(listener_); }

  // The game is 7 for every task, hence the " for 7" in the expected results. Tasks share one
  // local path unless a test chooses its own.
  uint32_t Download(const std::string& url, uint32_t queue = 0) {
    return downloads_.download(url.c_str(), (folder_ + "/file").c_str(), 7, queue, 0);
  }
  bool WaitForResults(size_t count) {
    return PumpUntil([&] { return listener_->results.size() >= count; });
  }

  const std::shared_ptr<Listener> listener_ = std::make_shared<Listener>();
};

// Queue 0 runs six at a time, queues 2 and 3 one each. Of the first nine tasks 6 + 1 = 7 can run,
// and a task in queue 3 then starts at once because the full queues do not hold it up.
TEST_F(DownloadMgrTest, RunsAFewTasksOfEachQueueAtATime) {
  for (int i = 0; i < 7; ++i) Download("http://h/a", 0);
  for (int i = 0; i < 2; ++i) Download("http://h/b", 2);
  ASSERT_TRUE(PumpUntil([&] { return listener_->running.size() == 7; }));
  const uint32_t later = Download("http://h/c", 3);
  ASSERT_TRUE(PumpUntil([&] { return listener_->running.size() == 8; }));
  EXPECT_EQ(listener_->running.back(), later) << "all others have to wait";

  // The engine's number 2 belongs to the manager's task 7, as the result below shows. So the first
  // task of queue 2 was created before the second one of queue 0: one full queue is not served
  // before the next gets its turn.
  Finish(2, 10);  // the first of the second queue
  ASSERT_TRUE(PumpUntil([&] { return listener_->running.size() == 9; }));
  EXPECT_EQ(engine_.Count("create http://h/b"), 2);
  EXPECT_THAT(listener_->results, ElementsAre("7 for 7: 0, 10 of 10"));
}

TEST_F(DownloadMgrTest, TriesHttpsOnceInPlaceOfHttpWhereThatMayHelp) {
  constexpr uint32_t kNoTls = 35;
  const struct {
    std::string url, other_url;  // none: it is not tried again
    uint32_t error;
  } kCases[] = {{"http://h/1", "https://h/1", 404},
                {"http://h/2", "https://h/2", 0xFFFFFFFF},
                {"http://h/3", "", 2005},
                {"http://h/4", "", Vandu::kFileErrors + 112},  // the disk is full
                {"https://h/5?from=http://h/5", "", kNoTls},
                {"h/6", "", 7}};
  for (const auto& [url, other_url, error] : kCases) {
    listener_->results.clear();
    const uint32_t task = Download(url);
    ASSERT_TRUE(WaitForCall("create " + url + " " + folder_ + "/file")) << url;
    engine_.call_back->OnDownloadFail(engine_.last_task, error);
    if (!other_url.empty()) {
      ASSERT_TRUE(WaitForCall("create " + other_url + " " + folder_ + "/file")) << url;
      // The failure over http stays hidden while the second attempt is under way.
      EXPECT_TRUE(listener_->results.empty());
      engine_.call_back->OnDownloadFail(engine_.last_task, kNoTls);
    }
    ASSERT_TRUE(WaitForResults(1)) << url;
    EXPECT_EQ(listener_->last_url, url);
    EXPECT_THAT(listener_->results, ElementsAre(fmt::format("{} for 7: {}, 0 of 0", task, error)));
  }
}

// An exception to the rule that the first error is told: a full disk found by the second attempt
// replaces the 56 of the first, since it is what the user has to act on.
TEST_F(DownloadMgrTest, TellsOfAFullDiskThatOnlyTheAttemptOverHttpsHasFound) {
  Download("http://h/1");
  ASSERT_TRUE(WaitForCall("start 1"));
  engine_.call_back->OnDownloadFail(1, 56);
  ASSERT_TRUE(WaitForCall("start 2"));
  engine_.call_back->OnDownloadFail(2, kDownloadDiskFull);
  ASSERT_TRUE(WaitForResults(1));
  EXPECT_THAT(listener_->results[0], testing::HasSubstr(": 10112,"));
}

// Each refused engine call has its own result: no engine gives 2008, no task number 2004, a failed
// start 2002. The address is https, so no second attempt comes between.
TEST_F(DownloadMgrTest, TellsWhatTheEngineRefuses) {
  const std::pair<const char*, std::string> cases[] = {
      {"init", "2008, 0 of 0"}, {"number", "2004, 0 of 0"}, {"start", "2002, 0 of 0"}};
  for (const auto& [call, result] : cases) {
    engine_.refused = {call};
    listener_->results.clear();
    const uint32_t task = Download("https://h/a");
    ASSERT_TRUE(WaitForResults(1)) << call;
    EXPECT_THAT(listener_->results, ElementsAre(fmt::format("{} for 7: ", task) + result));
  }

  engine_.refused = {"stop"};
  const uint32_t task = Download("https://h/a");
  ASSERT_TRUE(PumpUntil([&] { return !listener_->running.empty(); }));
  // The call returns false as the engine would not stop, yet the task is over and ends with a
  // result of its own that is marked as canceled.
  EXPECT_FALSE(downloads_.cancel(task));
  // The 2002 from the last round of the loop is still in the list, so this task brings the second
  // result.
  ASSERT_TRUE(WaitForResults(2));
  EXPECT_EQ(listener_->results.back(), fmt::format("{} for 7: 2001 canceled, 0 of 0", task));

  EXPECT_EQ(downloads_.download("", "file", 7, 0, 0), kNoDownloadTask);
  EXPECT_EQ(downloads_.download("http://h/a", nullptr, 7, 0, 0), kNoDownloadTask);
  // There are five queues, numbered 0 to 4, so 5 is the first number out of range.
  EXPECT_EQ(Download("http://h/a", 5), kNoDownloadTask) << "there is no such queue";
}

// Queue 2 has a single place, which makes the order visible: whoever is paused or canceled must
// give the place up before another task can start.
TEST_F(DownloadMgrTest, PausesResumesAndCancels) {
  const uint32_t first = Download("http://h/1", 2), second = Download("http://h/2", 2),
                 third = Download("http://h/3", 2);
  EXPECT_TRUE(downloads_.pause(first));
  ASSERT_TRUE(PumpUntil([&] { return !listener_->running.empty(); }));
  EXPECT_EQ(listener_->running.back(), second) << "the first one is passed over";
  EXPECT_FALSE(downloads_.resume(second)) << "it runs";

  EXPECT_TRUE(downloads_.cancel(third));
  EXPECT_FALSE(downloads_.cancel(third));
  EXPECT_TRUE(downloads_.resume(first));
  // Pausing the running task frees the only place, and the resumed first task takes it.
  EXPECT_TRUE(downloads_.pause(second));
  ASSERT_TRUE(PumpUntil([&] { return listener_->running.size() == 2; }));
  EXPECT_EQ(listener_->running.back(), first);

  EXPECT_TRUE(downloads_.resume(second));
  EXPECT_TRUE(downloads_.cancel(first));
  ASSERT_TRUE(PumpUntil([&] { return listener_->running.size() == 3; }));
  // The second task was the first to reach the engine, so it is number 1 there. After the pause
  // that same number is started again instead of a new one being created.
  EXPECT_EQ(engine_.Count("start 1"), 2) << "it goes on where it was";
  Finish(1, 5);
  ASSERT_TRUE(WaitForResults(1));
  // Tasks canceled with success bring no result, so only the second one is heard of.
  EXPECT_THAT(listener_->results, ElementsAre(fmt::format("{} for 7: 0, 5 of 5", second)));
}

// Both engine reports are in before the pauses, but nothing has been pumped yet. The pause
// outweighs the failure, so that task can be resumed, while a complete file is told all the same.
TEST_F(DownloadMgrTest, TellsOfACompleteFileAlsoWhenItIsPausedMeanwhile) {
  const uint32_t failed = Download("https://h/1"), complete = Download("https://h/2");
  ASSERT_TRUE(WaitForCall("start 2"));
  engine_.call_back->OnDownloadFail(1, 56);
  Finish(2, 5);
  EXPECT_TRUE(downloads_.pause(failed) && downloads_.pause(complete));
  ASSERT_TRUE(WaitForResults(1));
  EXPECT_THAT(listener_->results, ElementsAre(fmt::format("{} for 7: 0, 5 of 5", complete)));
  EXPECT_TRUE(downloads_.resume(failed));
  EXPECT_TRUE(PumpUntil([&] { return engine_.Count("start 1") == 2; })) << "it goes on";
}

// Two waiting tasks share an address and a path. Canceling one must leave the partial file to the
// other. When the last one goes, the engine has to create the task just to be able to delete what
// an earlier run left.
TEST_F(DownloadMgrTest, RemovesTheRestOfATaskThatIsCanceledBeforeItBegins) {
  const std::string place = folder_ + "/rest";
  const auto add = [&] { return downloads_.download("http://h/1", place.c_str(), 7, 0, 0); };
  const uint32_t first = add(), second = add();
  EXPECT_TRUE(downloads_.cancel(first));
  EXPECT_EQ(engine_.Count("create"), 0) << "the other one is to continue it";
  EXPECT_TRUE(downloads_.cancel(second));
  EXPECT_TRUE(engine_.Was("create http://h/1 " + place) && engine_.Was("delete 1"));
}

TEST_F(DownloadMgrTest, TellsTheEngineWhichProxyToUse) {
  Download("http://h/1");
  ASSERT_TRUE(WaitForCall("start 1"));
  EXPECT_EQ(engine_.Count("proxy"), 0);
  SetProxyInfo(ProxyInfo{"http", "gate", "3128", "ada", "secret"});
  EXPECT_TRUE(WaitForCall("proxy http://gate:3128 ada secret"));
  SetProxyInfo(std::nullopt);
  // Three empty values joined by spaces: dropping the proxy must reach the engine too.
  EXPECT_TRUE(WaitForCall("proxy   "));
  // One call for each change, not one for each tick.
  EXPECT_EQ(engine_.Count("proxy"), 2);
}

// 5,000,000,000 does not fit in 32 bits, which end at 4,294,967,295. Finish is given that limit,
// and the result must carry the size known to the engine instead.
TEST_F(DownloadMgrTest, TellsSizesAboveFourGigabytes) {
  engine_.size = 5'000'000'000;
  const uint32_t task = Download("http://h/1");
  ASSERT_TRUE(WaitForCall("start 1"));
  Finish(1, UINT32_MAX);
  ASSERT_TRUE(WaitForResults(1));
  EXPECT_THAT(listener_->results,
              ElementsAre(fmt::format("{} for 7: 0, 5000000000 of 5000000000", task)));
}

TEST_F(DownloadMgrTest, SaysOfNoTaskThatItRunsOnceItHasEnded) {
  // Ticks by hand without pumping, so that notices of a start can still be waiting when the task
  // is finished, paused or canceled.
  const auto start = [&](const std::string& engine_task, int times) {
    while (engine_.Count("start " + engine_task) < times) downloads_.OnTick();
  };
  const uint32_t finished = Download("http://h/1");
  start("1", 1);
  Finish(1, 5);
  EXPECT_TRUE(downloads_.pause(finished));
  EXPECT_TRUE(downloads_.resume(finished));
  start("1", 2);
  const uint32_t canceled = Download("http://h/2");
  start("2", 1);
  EXPECT_TRUE(downloads_.cancel(canceled));
  // Empties the list at the result, so whatever is in it afterwards was told too late.
  listener_->on_result = [&] { listener_->running.clear(); };
  ASSERT_TRUE(WaitForResults(1));
  PumpTasks();
  EXPECT_THAT(listener_->running, ElementsAre());

  // The other side of the rule: even if the engine is done at once, the start is told before the
  // result.
  engine_.is_quick = true;
  const uint32_t small = Download("http://h/3");
  listener_->on_result = [&] { EXPECT_THAT(listener_->running, ElementsAre(small)); };
  EXPECT_TRUE(WaitForResults(2));
}

// The thread is joined before anything is pumped, so all 1000 reports are in by then. They have to
// melt into one notice with the latest numbers.
TEST_F(DownloadMgrTest, BringsTheLatestProgressOnceForAFrame) {
  const uint32_t task = Download("http://h/1");
  ASSERT_TRUE(PumpUntil([&] { return !listener_->running.empty(); }));
  std::thread([&] {
    for (uint32_t i = 1; i <= 1000; ++i) {
      const Vandu::DownloadProgress progress{i, 1000, 1};
      engine_.call_back->OnDownloadTaskProgress(1, Vandu::kDownloadRunning, &progress);
    }
    Finish(1, 1000);
  }).join();
  ASSERT_TRUE(WaitForResults(1));
  EXPECT_EQ(listener_->progress_count, 1);
  EXPECT_EQ(listener_->last_progress, fmt::format("{}: 1000 of 1000", task));
}

// A listener that is gone is passed over, and one that is registered twice hears twice. The hook
// calls back into the manager, whose std::mutex is not recursive, so this would hang if listeners
// were told under the lock.
TEST_F(DownloadMgrTest, LetsListenersUseIt) {
  auto gone = std::make_shared<Listener>();
  downloads_.RegisterEventHandler(gone);
  gone.reset();
  downloads_.RegisterEventHandler(listener_);  // now it hears everything twice
  listener_->on_result = [&] {
    listener_->on_result = nullptr;
    EXPECT_TRUE(downloads_.cancel(Download("http://h/2")));
    downloads_.RegisterEventHandler(std::make_shared<Listener>());
  };
  Download("http://h/1");
  ASSERT_TRUE(PumpUntil([&] { return !listener_->running.empty(); }));
  Finish(1, 5);
  ASSERT_TRUE(WaitForResults(2));
  EXPECT_EQ(listener_->results[0], listener_->results[1]);
}

// The limit for all tasks can be set at any time, but that of one task needs a number in the
// engine, which a waiting task does not have.
TEST_F(DownloadMgrTest, LimitsTheSpeed) {
  const uint32_t task = Download("http://h/1");
  EXPECT_FALSE(downloads_.SetTaskSpeedLimit(task, 100)) << "it has not begun";
  EXPECT_TRUE(downloads_.SetSpeedLimit(1000));
  ASSERT_TRUE(PumpUntil([&] { return !listener_->running.empty(); }));
  EXPECT_TRUE(downloads_.SetTaskSpeedLimit(task, 100));
  EXPECT_TRUE(engine_.Was("limit 1000") && engine_.Was("task limit 1"));
}

TEST_F(DownloadMgrTest, LetsTheEngineGoWhenThereIsNothingToDoAndTakesItBack) {
  downloads_.SetVanduDlInitValue(3);
  EXPECT_TRUE(downloads_.SetSpeedLimit(1000));
  Download("http://h/1");
  ASSERT_TRUE(WaitForCall("start 1"));
  Finish(1, 5);
  ASSERT_TRUE(WaitForCall("release 0")) << "after ten seconds";
  EXPECT_TRUE(engine_.Was("delete 1"));
  Download("http://h/2");
  ASSERT_TRUE(WaitForCall("start 2"));
  // A new engine starts from nothing, so the init value and the speed limit have to be given to it
  // again.
  EXPECT_EQ(engine_.Count("init 3"), 2);
  EXPECT_EQ(engine_.Count("limit 1000"), 2) << "the limit stays";
}

// The result is already on its way when the manager stops, and it must not arrive any more. Only
// the first call to stop returns true.
TEST_F(DownloadMgrTest, EndsForGood) {
  Download("http://h/1");
  ASSERT_TRUE(PumpUntil([&] { return !listener_->running.empty(); }));
  Finish(1, 5);  // too late
  EXPECT_TRUE(downloads_.uninitialize());
  EXPECT_FALSE(downloads_.uninitialize());
  EXPECT_TRUE(engine_.Was("release 0"));
  EXPECT_EQ(Download("http://h/2"), kNoDownloadTask);
  PumpTasks();
  EXPECT_TRUE(listener_->results.empty());
}

TEST(PeerUpload, NeedsASettingAndAnIdleMachineAndEndsAfterThreeHours) {
  constexpr uint64_t kMinute = 60'000;
  PeerUploadPolicy off(false), on(true);
  for (PeerUploadPolicy* policy : {&off, &on}) {
    policy->Update(1);
    EXPECT_FALSE(policy->ShouldEnable());
    policy->IncForceOpenFlag();
    EXPECT_EQ(policy->ShouldEnable(), policy == &on) << "nobody waits for the machine";
    EXPECT_EQ(policy->DecForceOpenFlag(), 0u);
    // The count stays at zero when it is lowered once too often.
    EXPECT_EQ(policy->DecForceOpenFlag(), 0u);
    // The first Update came at 1 ms, so a little over ten minutes have passed here, enough to
    // count as idle without the flag.
    policy->Update(2 + 10 * kMinute);
    EXPECT_EQ(policy->ShouldEnable(), policy == &on);
    EXPECT_EQ(policy->CanRelease(), policy == &off);
  }
  // Counts from the last Update, 10 minutes and 2 ms. Three hours later is 190 minutes and 2 ms:
  // one millisecond earlier upload is still on, and at that moment it ends.
  on.Enable(true);
  on.Update(1 + 190 * kMinute);
  EXPECT_TRUE(on.ShouldEnable());
  on.Update(2 + 190 * kMinute);
  EXPECT_FALSE(on.ShouldEnable());
  EXPECT_TRUE(on.CanRelease());
  on.Enable(false);
  on.Update(500 * kMinute);
  // Time after Enable(false) does not count, so the sum stays at 180 minutes although the clock
  // goes on to 500.
  EXPECT_EQ(on.OpenTime(), 180 * kMinute);
}

}  // namespace
}  // namespace pelmo
