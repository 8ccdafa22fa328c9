#include "download/http_download.h"

#include <curl/curl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <filesystem>
#include <fstream>
#include <latch>

#include "platform/process_testing.h"
#include "platform/replacement.h"
#include "service/sandbox_testing.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

using testing::Pair;

class Results final : public IDLEvent {
 public:
  void OnProgress(uint32_t task, uint64_t downloaded, uint64_t, uint32_t) override {
    std::lock_guard lock(mutex_);
    if (downloaded != 0) begun_ = task;
    changed_.notify_all();
  }
  void OnResult(uint32_t task, int32_t result, uint64_t bytes) override {
    std::lock_guard lock(mutex_);
    EXPECT_TRUE(results_.try_emplace(task, result, bytes).second) << "a second result";
    changed_.notify_all();
  }

  void WaitForBytes(uint32_t task) {
    WaitUntil([&] { return begun_ == task; });
  }
  std::pair<int32_t, uint64_t> Wait(uint32_t task) {
    WaitUntil([&] { return results_.contains(task); });
    std::lock_guard lock(mutex_);
    return results_[task];
  }

 private:
  template <typename Condition>
  void WaitUntil(Condition condition) {
    std::unique_lock lock(mutex_);
    ASSERT_TRUE(changed_.wait_for(lock, std::chrono::seconds(60), condition));
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  uint32_t begun_ = 0;
  std::map<uint32_t, std::pair<int32_t, uint64_t>> results_;
};

class HttpDownload : public platform::FolderTest {
 protected:
  ~HttpDownload() override { Async_task_mgr::Instance().StopAll(); }

  uint32_t Start(const std::string& url, const std::string& name) {
    const uint32_t task = engine_.AddTask(url.c_str(), Path(name).c_str());
    EXPECT_TRUE(engine_.StartTask(task));
    return task;
  }

  const SandboxHost& site_ = SandboxHost::Instance();
  const std::shared_ptr<Results> results_ = std::make_shared<Results>();
  OrvaHttpDownload engine_{results_};
};

TEST_F(HttpDownload, BringsFiles) {
  const std::string host = site_.Url("").substr(std::string("http:").size());
  const struct {
    std::string url;
    size_t size;
  } cases[] = {
      {site_.Url("/files/300000/a"), 300'000},    {site_.Url("/files/5/a b\xC3\xA4"), 5},
      {host + "/files/6/no_scheme", 6},           {host.substr(2) + "/files/7/no_slashes", 7},
      {site_.Url("/web/leave?to=/files/8/a"), 8},
  };
  for (uint32_t id = 1; const auto& [url, size] : cases) {
    EXPECT_EQ(Start(url, "new/folder/file"), id);
    EXPECT_THAT(results_->Wait(id++), Pair(0, size)) << url;
    EXPECT_EQ(std::filesystem::file_size(Path("new/folder/file")), size) << url;
  }
  EXPECT_THAT(results_->Wait(Start(site_.Url("/files/0/a"), "empty")), Pair(0, 0));
  EXPECT_FALSE(std::filesystem::exists(Path("empty")));
}

TEST_F(HttpDownload, BeginsAnewAfterABrokenConnection) {
  site_.SetFaults(R"([{"do": "cut", "times": 2, "path": "/files/"}])");
  EXPECT_THAT(results_->Wait(Start(site_.Url("/files/1000/a"), "file")), Pair(0, 1000));
  EXPECT_EQ(std::filesystem::file_size(Path("file")), 1000U);
}

TEST_F(HttpDownload, KeepsTheOldFileWhenItFails) {
  std::ofstream(Path("file")) << "old";
  const std::pair<std::string, int> cases[] = {
      {site_.Url("/files/none"), CURLE_HTTP_RETURNED_ERROR},
      {site_.Url("/cut"), CURLE_PARTIAL_FILE},
      {"http://127.0.0.1:1/", CURLE_COULDNT_CONNECT},
      {site_.Url("/web/leave?to=file:///etc/hosts"), CURLE_UNSUPPORTED_PROTOCOL},
  };
  for (const auto& [url, code] : cases) {
    EXPECT_EQ(results_->Wait(Start(url, "file")).first, code) << url;
  }
  EXPECT_EQ(Common::ReadFileToString(Path("file")), "old");
  EXPECT_EQ(platform::ListFolder(folder_)->size(), 1U);
}

TEST_F(HttpDownload, GivesAFileTheNameThatWasAskedFor) {
  std::filesystem::create_directory(Path("Maps"));
  std::ofstream(Path("Maps/map.pak")) << "another";
  EXPECT_THAT(results_->Wait(Start(site_.Url("/files/5/a"), "maps/MAP.pak")), Pair(0, 5));
  EXPECT_EQ(std::filesystem::file_size(Path("Maps/MAP.pak")), 5U);
  EXPECT_EQ(Common::ReadFileToString(Path("Maps/map.pak")), "another");
}

TEST_F(HttpDownload, MakesADeletedFileWhereItsLinkLeads) {
  std::filesystem::create_directory(Path("disk"));
  std::filesystem::create_symlink("disk/file", Path("file"));
  EXPECT_THAT(results_->Wait(Start(site_.Url("/files/5/a"), "file")), Pair(0, 5));
  EXPECT_TRUE(std::filesystem::is_symlink(Path("file")));
  EXPECT_EQ(std::filesystem::file_size(Path("disk/file")), 5U);
}

TEST_F(HttpDownload, RemovesWhatAKilledGameHasLeftOfTheSameFile) {
  const auto new_file = [&](const char* name) {
    return platform::SystemPath(platform::Replacement(Path(name)).path());
  };
  const std::string of_other = new_file("other"), in_use = new_file("file");
  for (const std::string& path : {new_file("file"), of_other, in_use}) std::ofstream(path) << "x";
  const auto user = platform::File::Open(in_use, platform::Access::kWrite, platform::Share::kRead,
                                         platform::Disposition::kOpenExisting);
  EXPECT_THAT(results_->Wait(Start(site_.Url("/files/5/a"), "file")), Pair(0, 5));
  EXPECT_EQ(platform::ListFolder(folder_)->size(), 3U);
  EXPECT_TRUE(std::filesystem::exists(of_other) && std::filesystem::exists(in_use));
}

TEST_F(HttpDownload, WritesNothingOnceItIsStopped) {
  site_.SetFaults(R"([{"do": "slow", "speed": 1000000, "path": "/files/"}])");
  const uint32_t task = Start(site_.Url("/files/20000000/a"), "file");
  results_->WaitForBytes(task);
  EXPECT_TRUE(engine_.StopTask(task));
  EXPECT_TRUE(std::filesystem::is_empty(folder_));
  EXPECT_FALSE(engine_.StartTask(task));
  EXPECT_TRUE(engine_.DelTask(task));
  EXPECT_FALSE(engine_.StopTask(task));
  EXPECT_EQ(results_->Wait(task).first, CURLE_ABORTED_BY_CALLBACK);
  EXPECT_TRUE(std::filesystem::is_empty(folder_));
}

TEST_F(HttpDownload, AnswersForATaskThatWasStoppedBeforeItBegan) {
  constexpr int kMoreThanWorkers = 50;
  const auto go = std::make_shared<std::latch>(1);
  for (int i = 0; i < kMoreThanWorkers; ++i) PostAsyncTask([go] { go->wait(); });
  const uint32_t task = Start(site_.Url("/files/5/a"), "file");
  EXPECT_TRUE(engine_.StartTask(task)) << "it has started already";
  EXPECT_TRUE(engine_.StopTask(task));
  go->count_down();
  EXPECT_THAT(results_->Wait(task), Pair(-1, 0));
}

}  // namespace
}  // namespace pelmo
