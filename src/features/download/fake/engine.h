// A download library for tests: it keeps a record of what it is told, and transfers nothing.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "contract/download.h"

namespace pelmo {

/// There is one; all on the test's thread.
class FakeEngine final : public Vandu::IDownloadObject {
 public:
  std::vector<std::string> calls;    // "start 1"
  std::vector<std::string> refused;  // "start"
  Vandu::IDownloadCallBack* call_back = nullptr;
  std::uint32_t last_task = 0;
  bool is_quick = false;   // files are there as soon as they are asked for
  std::uint64_t size = 0;  // if set, that of every file, however large

  bool Was(const std::string& call) const {
    return std::find(calls.begin(), calls.end(), call) != calls.end();
  }
  void SetProxy(const std::string& proxy) { calls.push_back("proxy " + proxy); }
  /// How many calls begin like this.
  long Count(const std::string& beginning) const {
    return std::count_if(calls.begin(), calls.end(), [&](const std::string& call) {
      return call.compare(0, beginning.size(), beginning) == 0;
    });
  }

 private:
  std::uint32_t Note(const std::string& name, std::uint32_t value) {
    calls.push_back(name + " " + std::to_string(value));
    return std::find(refused.begin(), refused.end(), name) == refused.end() ? 1 : 0;
  }

  std::uint32_t Init(const Vandu::VanduDlInitBlock* block) override {
    return Note("init", block->init_value);
  }
  void SetCallBack(Vandu::IDownloadCallBack* target) override { call_back = target; }
  std::uint32_t CreateTask(const char* url, const char* path) override {
    calls.push_back("create " + std::string(url) + " " + path);
    return Note("number", last_task + 1) != 0 ? ++last_task : Vandu::kNoDownload;
  }
  std::uint32_t StartTask(std::uint32_t task) override {
    const Vandu::DownloadProgress whole{5, 5, 0};
    if (is_quick) call_back->OnDownloadTaskProgress(task, Vandu::kDownloadFinished, &whole);
    return Note("start", task);
  }
  std::uint32_t StopTask(std::uint32_t task) override { return Note("stop", task); }
  std::uint32_t DeleteTask(std::uint32_t task) override { return Note("delete", task); }
  std::uint32_t SetOption(std::uint32_t option, std::uint32_t value) override {
    return Note(option == Vandu::kTotalSpeedLimit ? "limit" : "upload", value);
  }
  std::uint32_t SetConcurrency(std::uint32_t most) override { return Note("concurrency", most); }
  std::uint32_t SetTaskSpeedLimit(std::uint32_t task, std::uint32_t) override {
    return Note("task limit", task);
  }
  void Uninit() override { Note("uninit", 0); }
  void Release() override { Note("release", 0); }

  void Setting7(std::uint32_t) override {}
  void Setting15(std::uint32_t) override {}
  std::uint32_t Unused2() override { return 0; }
  std::uint32_t Unused9() override { return 0; }
  std::uint32_t Unused13() override { return 0; }
  std::uint32_t Unused14() override { return 0; }
  std::uint32_t Unused16() override { return 0; }
  std::uint32_t Unused17() override { return 0; }
};

}  // namespace pelmo
