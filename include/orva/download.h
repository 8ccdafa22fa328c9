// Downloads of large files in the background, many at a time.
//
//   Download_mgr& downloads = Download_mgr::Instance();
//   downloads.RegisterEventHandler(listener);
//   std::uint32_t task = downloads.download(url, "/home/ada/maps/one.pak", game_id, 0, 0);
//
// Downloads are reported to listeners and not by events, inside the game's call of
// `OrvaFireEvents`. A download that fails over http is tried once more over https; where both fail,
// the first failure is reported, unless the second one is that of the disk. What is asked for over
// https never comes over http.
//
// `RegisterEventHandler` takes a `std::weak_ptr`, so a game that uses it must be built with
// libstdc++: clang's libc++ lays such pointers out differently, and the listener would never be
// called.
#pragma once

#include <cstdint>
#include <memory>

#include "orva/base_string.h"
#include "orva/export.h"
#include "orva/id.h"

namespace pelmo {

/// The answer of `download` when it refuses a task. All other numbers are tasks, also 0.
constexpr std::uint32_t kNoDownloadTask = 0xFFFFFFFF;

// Results of downloads that could not be written, mostly since the disk is full.
constexpr std::uint32_t kDownloadDiskFull = 10112;
constexpr std::uint32_t kSmallDownloadNotWritten = 23;  // of type 1

class IDownload_mgr_event {
 public:
  // Games implement this interface: it never gets another operation.

  virtual ~IDownload_mgr_event() = default;

  /// `total_bytes` is 0 until it is known. `speed` is in bytes a second; for small files, in bytes
  /// a millisecond.
  virtual void OnDownloadProgress(std::uint32_t /*task_id*/, OrvaGameID /*game_id*/,
                                  std::uint64_t /*downloaded_bytes*/, std::uint64_t /*total_bytes*/,
                                  std::uint32_t /*speed*/) {}
  /// Called once for each task that isn't cancelled. Result 0 is success; 2000 to 2008 are failures
  /// of the manager itself; other numbers come from the engine that made the transfer.
  virtual void OnDownloadResult(std::uint32_t /*task_id*/, OrvaGameID /*game_id*/,
                                const OrvaBaseString& /*url*/, const OrvaBaseString& /*local_path*/,
                                std::uint32_t /*result*/, bool /*is_canceled*/,
                                std::uint64_t /*downloaded_bytes*/, std::uint64_t /*total_bytes*/) {
  }
  /// The task has left its queue and runs.
  virtual void OnDownloadTaskRunning(std::uint32_t /*task_id*/, OrvaGameID /*game_id*/,
                                     std::uint32_t /*queue_type*/) {}
};

class IDownload_mgr {
 public:
  // Games call these operations by position: a new one comes last.

  virtual ~IDownload_mgr() = default;

  /// The listener is called as long as it exists, and for all tasks, also those that the library
  /// itself has begun. One that is registered twice is called twice.
  virtual void RegisterEventHandler(std::weak_ptr<IDownload_mgr_event> listener) = 0;

  /// Adds a download, and answers the task's number. A missing folder for the file is made. The
  /// queues 0 and 1 run six tasks at a time each, the queues 2 to 4 one each. Type 1 is for small
  /// files and type 0 for all others; only tasks of type 0 can be paused while they run.
  /// When two of these fetch the same file at a time, also in two processes, one fails with 10032.
  virtual std::uint32_t download(const char* url, const char* local_path, OrvaGameID game_id,
                                 std::uint32_t queue_type, std::uint32_t download_type) = 0;
  /// Listeners are not called for the task any more, unless it can't be stopped.
  virtual bool cancel(std::uint32_t task_id) = 0;
  virtual bool pause(std::uint32_t task_id) = 0;
  virtual bool resume(std::uint32_t task_id) = 0;
  virtual bool task_stub(std::uint32_t task_id) = 0;  // does nothing

  // Limits are in bytes a second; 0 means none. They don't apply to small files (type 1).
  virtual bool SetSpeedLimit(std::int32_t speed_limit) = 0;
  /// False unless the task runs: call it after `OnDownloadTaskRunning`.
  virtual bool SetTaskSpeedLimit(std::uint32_t task_id, std::uint32_t speed_limit) = 0;

  /// Passed to the download engine when it starts the next time.
  virtual void SetVanduDlInitValue(std::int32_t value) = 0;

  // For download engines that let other machines fetch parts of finished downloads from this one.
  // The engine that comes with the library doesn't do that. While the counter is above 0, such
  // uploads are permitted even when the machine is in use.
  virtual void IncForceOpenFlag() = 0;
  virtual std::uint32_t DecForceOpenFlag() = 0;
  virtual std::uint32_t GetP2POpenTime() = 0;  // permitted for so many ms in all

  /// The library calls this itself. Further calls do no harm; within 30 milliseconds they do
  /// nothing.
  virtual void OnTick() = 0;

  /// Ends all tasks without calling the listeners, and takes no new ones from then on.
  virtual bool uninitialize() = 0;

  /// The path from which the download engine is loaded when it starts the next time.
  virtual void SetVanduDlPath(const char16_t* path) = 0;
};

class Download_mgr : public IDownload_mgr {
 public:
  ORVA_API static Download_mgr& Instance();
};

}  // namespace pelmo
