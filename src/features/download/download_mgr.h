// The download manager. It keeps tasks in queues, starts a few at a time on an engine, and tells
// its listeners how they go.
#pragma once

#include <array>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "download/event_handler.h"
#include "download/peer_upload.h"
#include "download/vandudl_module.h"
#include "orva/download.h"
#include "tasks/timer.h"

namespace pelmo {

struct Download_task_desc {
  std::string url;
  std::string local_path;
  OrvaGameID game_id = 0;
  uint32_t queue_type = 0;
  EngineTask engine_task;  // its number is set when the task is created in the engine
  bool paused = false;
  uint32_t task_id = kNoDownloadTask;
  uint64_t downloaded_bytes = 0;
  bool is_canceled = false;
  uint32_t http_error = 0;  // of the attempt over http; this is the second one, over https

  bool needs_create() const { return engine_task.id == kNoDownload; }
};

/// Results with which the manager itself ends a task. After these and after 0 a task is never tried
/// again over https.
enum DownloadError : uint32_t {
  kCannotStop = 2001,
  kCannotStart = 2002,
  kCannotDelete = 2003,
  kCannotCreate = 2004,
  kNoEngine = 2008,
};

class DownloadMgrImpl final : public Download_mgr, public IEngineReports {
 public:
  static DownloadMgrImpl& Instance();
  /// Called when the library stops. Does nothing when the manager was never used.
  static void StopIfUsed();

  void RegisterEventHandler(std::weak_ptr<IDownload_mgr_event> listener) override;
  uint32_t download(const char* url, const char* local_path, OrvaGameID game_id,
                    uint32_t queue_type, uint32_t download_type) override;
  bool cancel(uint32_t task_id) override;
  bool pause(uint32_t task_id) override;
  bool resume(uint32_t task_id) override;
  bool task_stub(uint32_t) override { return false; }
  bool SetSpeedLimit(int32_t speed_limit) override;
  bool SetTaskSpeedLimit(uint32_t task_id, uint32_t speed_limit) override;
  void SetVanduDlInitValue(int32_t value) override;
  void IncForceOpenFlag() override;
  uint32_t DecForceOpenFlag() override;
  uint32_t GetP2POpenTime() override;
  void OnTick() override;
  bool uninitialize() override;
  void SetVanduDlPath(const char16_t* path) override;

  /// Adds a task; `kNoDownloadTask` when it is refused. A task that is added as paused waits for
  /// `Begin`, so that the caller can tell others its number before any event comes.
  uint32_t Add(Download_task_desc task);
  bool Begin(uint32_t task_id);

  void OnEngineProgress(EngineTask engine_task, const EngineProgress& progress) override;
  void OnEngineResult(EngineTask engine_task, uint32_t result, uint64_t total) override;

 private:
  using TaskList = std::list<Download_task_desc>;
  struct Download_type_queue {
    const size_t concurrency;
    TaskList waiting = {};
    TaskList running = {};
  };
  struct Place {
    Download_type_queue& queue;
    TaskList& list;
    TaskList::iterator task;

    bool is_running() const { return &list == &queue.running; }
    Download_task_desc Take() const;
  };

  DownloadMgrImpl();

  template <typename Call>
  void TellListeners(Call&& call);
  void TellResult(const Download_task_desc& task, uint32_t result, uint64_t total);

  void OnTimer();
  bool IsRunning(uint32_t task_id);

  // The operations below are called under the lock.
  void StartTimer();
  void Tick(uint64_t now);
  void Admit(Download_type_queue& queue);
  uint32_t Start(Download_task_desc& task);
  bool SwitchUrlScheme(const Download_task_desc& failed, uint32_t result);
  void Housekeeping();
  void EnabledP2PUpload(bool on);
  bool HasTasks() const;
  bool IsIdle() const;

  IDownloadEngine& EngineOf(EngineTask task);
  bool StopOrDeleteTask(const Download_task_desc& task);
  void RemoveRest(const Download_task_desc& task);
  void Fail(Download_task_desc task, uint32_t error);
  std::optional<Place> Find(uint32_t task_id);
  std::optional<Place> Find(EngineTask engine_task);
  template <typename Value>
  std::optional<Place> FindBy(Value Download_task_desc::*member, const Value& value);

  std::mutex lock_;
  std::array<Download_type_queue, 5> queues_ = {{{6}, {6}, {1}, {1}, {1}}};
  uint32_t next_task_id_ = 0;
  std::vector<EngineTask> ended_;  // still to be removed from their engines
  const std::shared_ptr<Download_event_handler> event_handler_;
  Vandudl_module library_;
  HttpEngine http_;
  PeerUploadPolicy peer_upload_;
  uint64_t last_tick_ = 0;
  uint64_t last_housekeeping_ = 0;
  bool is_ticking_ = false;
  bool stopped_ = false;
  base_timer timer_;

  Guarded<std::vector<std::weak_ptr<IDownload_mgr_event>>> listeners_;
};

}  // namespace pelmo
