// The engine's tasks, and the one thread on which all transfers run and all reports are made.
#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "contract/download.h"
#include "curl.h"
#include "platform/thread.h"
#include "transfer.h"

namespace download {

class Downloader final : public Vandu::IDownloadObject {
 public:
  uint32_t Init(const Vandu::VanduDlInitBlock* block) override;
  void SetCallBack(Vandu::IDownloadCallBack* call_back) override { call_back_ = call_back; }
  void Uninit() override;
  void Release() override;

  uint32_t CreateTask(const char* url, const char* local_path) override;
  uint32_t StartTask(uint32_t task) override;
  uint32_t StopTask(uint32_t task) override;
  uint32_t DeleteTask(uint32_t task) override;

  uint32_t SetConcurrency(uint32_t most_tasks) override;
  uint32_t SetOption(uint32_t option, uint32_t value) override;
  uint32_t SetTaskSpeedLimit(uint32_t task, uint32_t bytes_a_second) override;

  // Behind the further functions that this engine exports.
  void SetProxy(Proxy proxy);
  void GetReportedSizes(uint64_t* downloaded, uint64_t* total) const;

  void Setting7(uint32_t) override {}
  void Setting15(uint32_t) override {}
  uint32_t Unused2() override { return 0; }
  uint32_t Unused9() override { return 0; }
  uint32_t Unused13() override { return 0; }
  uint32_t Unused14() override { return 0; }
  uint32_t Unused16() override { return 0; }
  uint32_t Unused17() override { return 0; }

 private:
  using Clock = std::chrono::steady_clock;

  enum class State { kNew, kWaiting, kRunning, kStopped, kEnded };
  struct Task {
    std::string url;
    std::string path;
    uint32_t speed_limit = 0;
    State state = State::kNew;
    std::shared_ptr<Transfer> transfer = {};  // set while the task runs
  };

  static void Stop(Task* task);
  Task* Find(uint32_t id);
  void Wake();

  // These run on the engine's own thread.
  void Run();
  void DropAbandoned();
  void RemoveGivenUp();
  void StartWaiting();
  std::shared_ptr<Transfer> NextTransfer();
  bool Attach(const std::shared_ptr<Transfer>& transfer);
  void EndRequests();
  void BeginNextRequests();
  void EndTransfer(const std::shared_ptr<Transfer>& transfer, uint32_t error);
  void ReportProgress();
  void Report(const Transfer& transfer, Vandu::DownloadStatus status, uint64_t total);
  Proxy GetProxy();
  /// Lets paused transfers go on that may. Answers how long the thread can sleep until the next one
  /// may.
  std::chrono::milliseconds EndPauses();

  CURLM* connections_ = nullptr;
  Vandu::IDownloadCallBack* call_back_ = nullptr;
  pelmo::platform::Thread thread_;
  std::vector<std::shared_ptr<Transfer>> transfers_;  // used only by the engine's thread
  uint64_t reported_size_ = 0, reported_total_ = 0;   // in the latest report
  Clock::time_point last_report_;
  Allowance allowance_;

  std::mutex lock_;  // guards the members below; never held during a report
  bool is_stopping_ = false;
  std::map<uint32_t, Task> tasks_;
  uint32_t last_task_ = 0;
  std::deque<uint32_t> waiting_;  // may still contain tasks that were stopped
  std::vector<Task> given_up_;
  size_t most_transfers_ = 10;
  Proxy proxy_;
};

}  // namespace download
