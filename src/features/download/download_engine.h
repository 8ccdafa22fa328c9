// The interface of the two engines that make transfers: the separate download library, and this
// library itself for small files.
#pragma once

#include <compare>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "contract/download.h"
#include "download/http_download.h"

namespace pelmo {

using Vandu::kNoDownload;

/// The types of downloads, with the numbers that callers use.
enum class DownloadType : uint32_t { kLibrary = 0, kHttp = 1 };

/// A task's engine, and the task's number there.
struct EngineTask {
  DownloadType type = DownloadType::kLibrary;
  uint32_t id = kNoDownload;

  auto operator<=>(const EngineTask&) const = default;
};

/// Only one thread at a time may use an engine. No operation waits for a transfer.
class IDownloadEngine {
 public:
  virtual bool IsLoaded() = 0;
  virtual uint32_t CreateTask(const std::string& url, const std::string& local_path) = 0;
  virtual bool StartTask(uint32_t task) = 0;
  virtual bool StopTask(uint32_t task) = 0;
  virtual bool DeleteTask(uint32_t task) = 0;

 protected:
  ~IDownloadEngine() = default;
};

class HttpEngine final : public IDownloadEngine {
 public:
  explicit HttpEngine(std::weak_ptr<IDLEvent> sink)
      : tasks_(std::make_unique<OrvaHttpDownload>(std::move(sink))) {}

  bool IsLoaded() override { return tasks_ != nullptr; }
  uint32_t CreateTask(const std::string& url, const std::string& local_path) override {
    return tasks_->AddTask(url.c_str(), local_path.c_str());
  }
  bool StartTask(uint32_t task) override { return tasks_->StartTask(task); }
  bool StopTask(uint32_t task) override { return tasks_->StopTask(task); }
  bool DeleteTask(uint32_t task) override { return tasks_->DelTask(task); }

  /// Stops all tasks for good.
  void Stop() { tasks_.reset(); }

 private:
  std::unique_ptr<OrvaHttpDownload> tasks_;
};

}  // namespace pelmo
