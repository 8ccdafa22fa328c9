// One transfer of the library's own downloads: an address into a file.
//
// A complete new file replaces an older one; until then the old file stays.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "download/http_download.h"
#include "http/transfer.h"
#include "platform/replacement.h"

namespace pelmo {

class OrvaHttpTask final : public std::enable_shared_from_this<OrvaHttpTask>, private FileReceiver {
 public:
  OrvaHttpTask(uint32_t task_id, const char* url, const char* save_path,
               std::weak_ptr<IDLEvent> sink);

  /// False once the task is stopped.
  bool Start();
  /// Stops the task. When this returns, nothing more is written.
  void Stop();

 private:
  enum State : uint32_t { kNew = 0, kTransferring = 1, kStopped = 2, kFinished = 4 };

  /// The new file, until it takes its place.
  struct NewFile {
    explicit NewFile(const platform::PathText& place) : replacement(place) {}
    platform::Replacement replacement;
    platform::File file;
  };

  void Execute();
  int32_t Download();
  TransferResult Attempt();
  int32_t FinishFile();
  void NotifyRlt(int32_t result);

  bool OnBytes(std::string_view bytes) override { return SaveData(bytes); }
  bool OnReceived(uint64_t received, uint64_t total) override;
  bool SaveData(std::string_view bytes);
  bool CheckFile();
  void CheckSaveDir() const;

  uint64_t UsedTime() const;  // milliseconds

  const uint32_t task_id_;
  const std::string url_;
  const std::string save_path_;
  const std::weak_ptr<IDLEvent> sink_;
  std::atomic<uint64_t> start_tick_ = 0;
  std::stop_source stop_;

  std::mutex lock_;  // guards the members below; held while bytes are written, but not synced
  State state_ = kNew;
  bool is_started_ = false;
  std::optional<NewFile> file_;
  uint64_t bytes_written_ = 0;
};

}  // namespace pelmo
