// The downloads that the library makes itself: small files, each transferred on a worker.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <utility>

namespace pelmo {

/// Is told how all transfers go, on their workers.
class IDLEvent {
 public:
  virtual void OnProgress(uint32_t task, uint64_t downloaded, uint64_t total, uint32_t speed) = 0;
  /// Once for each task that was started. 0 is success.
  virtual void OnResult(uint32_t task, int32_t result, uint64_t bytes) = 0;

 protected:
  ~IDLEvent() = default;
};

class OrvaHttpTask;

/// Only one thread at a time may use it.
class OrvaHttpDownload {
 public:
  explicit OrvaHttpDownload(std::weak_ptr<IDLEvent> sink) : sink_(std::move(sink)) {}
  ~OrvaHttpDownload();  // stops all tasks

  uint32_t AddTask(const char* url, const char* save_path);
  // False for a task that does not exist. Nothing is written to its file after `StopTask`.
  bool StartTask(uint32_t task);
  bool StopTask(uint32_t task);
  bool DelTask(uint32_t task);

 private:
  uint32_t next_task_ = 1;
  const std::weak_ptr<IDLEvent> sink_;
  std::map<uint32_t, std::shared_ptr<OrvaHttpTask>> tasks_;
};

}  // namespace pelmo
