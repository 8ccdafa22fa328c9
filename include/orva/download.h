// Downloads of large files in the background, many at a time.
//
//   Download_mgr& downloads = Download_mgr::Instance();
//   downloads.RegisterEventHandler(listener);
//   std::uint32_t task = downloads.download(url, "/home/ada/maps/one.pak", game_id, 0, 0);
//
// No events tell of them, but listeners, inside the game's call of `OrvaFireEvents`. A download
// that fails is tried once more with http in place of https, or the other way round.
#pragma once

#include <cstdint>
#include <memory>

#include "orva/base_string.h"
#include "orva/export.h"
#include "orva/id.h"

namespace pelmo {

/// What `download` answers when it takes no task. Every other number is one, also 0.
constexpr std::uint32_t kNoDownloadTask = 0xFFFFFFFF;

class IDownload_mgr_event {
 public:
  virtual ~IDownload_mgr_event() = default;

  /// `total_bytes` is 0 until it is known. `speed` is in bytes a second; for small files, in bytes
  /// a millisecond.
  virtual void OnDownloadProgress(std::uint32_t /*task_id*/, OrvaGameID /*game_id*/,
                                  std::uint64_t /*downloaded_bytes*/, std::uint64_t /*total_bytes*/,
                                  std::uint32_t /*speed*/) {}
  /// Once for each task that `download` has taken and nobody has canceled. Result 0 is success;
  /// 2000 to 2008 are the manager's own failures, all else comes from whatever made the transfer.
  virtual void OnDownloadResult(std::uint32_t /*task_id*/, OrvaGameID /*game_id*/,
                                const OrvaBaseString& /*url*/, const OrvaBaseString& /*local_path*/,
                                std::uint32_t /*result*/, bool /*is_canceled*/,
                                std::uint64_t /*downloaded_bytes*/, std::uint64_t /*total_bytes*/) {
  }
  /// It has left its queue.
  virtual void OnDownloadTaskRunning(std::uint32_t /*task_id*/, OrvaGameID /*game_id*/,
                                     std::uint32_t /*queue_type*/) {}
};

class IDownload_mgr {
 public:
  virtual ~IDownload_mgr() = default;

  /// The listener is told as long as it lives, of all tasks: the library has some of its own. Who
  /// registers twice hears everything twice.
  virtual void RegisterEventHandler(std::weak_ptr<IDownload_mgr_event> listener) = 0;

  /// Answers the task's number. Makes the file's folder when it is missing. Of the queues 0 and 1,
  /// six tasks each run at a time; of the queues 2 to 4, one. Type 1 is for small files, 0 for all
  /// others: only these can be paused while they run.
  virtual std::uint32_t download(const char* url, const char* local_path, OrvaGameID game_id,
                                 std::uint32_t queue_type, std::uint32_t download_type) = 0;
  /// Listeners hear no more of the task, unless it cannot be stopped.
  virtual bool cancel(std::uint32_t task_id) = 0;
  virtual bool pause(std::uint32_t task_id) = 0;
  virtual bool resume(std::uint32_t task_id) = 0;
  virtual bool task_stub(std::uint32_t task_id) = 0;  // does nothing

  // In bytes a second; 0 is no limit. Small files have none.
  virtual bool SetSpeedLimit(std::int32_t speed_limit) = 0;
  virtual bool SetTaskSpeedLimit(std::uint32_t task_id, std::uint32_t speed_limit) = 0;

  /// For the download engine, when it starts the next time.
  virtual void SetVanduDlInitValue(std::int32_t value) = 0;

  // Whether others may fetch parts of finished downloads from here: while the counter is above 0,
  // nobody waits for the machine to be idle.
  virtual void IncForceOpenFlag() = 0;
  virtual std::uint32_t DecForceOpenFlag() = 0;
  virtual std::uint32_t GetP2POpenTime() = 0;  // milliseconds, in all

  /// The library calls it. A further call does no harm, and does nothing within 30 milliseconds.
  virtual void OnTick() = 0;

  /// Ends all tasks, for good: nobody hears of them, and there are no new ones.
  virtual bool uninitialize() = 0;

  /// Where the download engine is, when it starts the next time.
  virtual void SetVanduDlPath(const char16_t* path) = 0;
};

class Download_mgr : public IDownload_mgr {
 public:
  ORVA_API static Download_mgr& Instance();
};

}  // namespace pelmo
