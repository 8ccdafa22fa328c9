#include "download/download_mgr.h"

#include <curl/curl.h>

#include <algorithm>
#include <atomic>
#include <utility>

#include "base/common.h"
#include "base/exit_hook.h"
#include "base/log.h"
#include "base/redact.h"
#include "core/settings.h"
#include "platform/clock.h"
#include "platform/error.h"
#include "tasks/stop.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

constexpr uint64_t kTickPeriod = 30;  // milliseconds
constexpr uint64_t kTimerStep = 10;   // a timer may be late by this much
constexpr uint64_t kHousekeepingPeriod = 10'000;

std::atomic<DownloadMgrImpl*> manager_in_use = nullptr;

// The numbers that "orva/download.h" names are those of the engines.
static_assert(kDownloadDiskFull == Vandu::kFileErrors + platform::kDiskFull);
static_assert(kSmallDownloadNotWritten == CURLE_WRITE_ERROR);

/// Whether the file could not be written, which the other scheme wouldn't change.
bool IsFileFailure(uint32_t result) {
  return result == kSmallDownloadNotWritten ||
         (result >= Vandu::kFileErrors && result < 2 * Vandu::kFileErrors);
}

bool IsFinal(uint32_t result) { return result == 0 || (result >= 2000 && result <= kNoEngine); }

bool MakeFolderOf(const std::string& path) {
  const std::string folder = Common::GetFolderOfPath(path);
  return folder.empty() || Common::CreateDirectoryRecursively(folder);
}

}  // namespace

Download_mgr& Download_mgr::Instance() { return DownloadMgrImpl::Instance(); }

DownloadMgrImpl& DownloadMgrImpl::Instance() {
  static DownloadMgrImpl& manager = *new DownloadMgrImpl;
  return manager;
}

void DownloadMgrImpl::StopIfUsed() {
  if (DownloadMgrImpl* manager = manager_in_use) manager->uninitialize();
}

DownloadMgrImpl::DownloadMgrImpl()
    : event_handler_(std::make_shared<Download_event_handler>(*this)),
      library_(event_handler_),
      http_(event_handler_),
      peer_upload_(SettingInt(Setting::kPeerUpload) != 0) {
  ORVA_LOG(kTrace, "Download_mgr::Pimpl init");
  Async_task_mgr::Instance();  // it stops behind this one
  AtLibraryExit(ExitStep::kStopTasks, StopIfUsed);
  manager_in_use = this;
}

// New tasks

uint32_t DownloadMgrImpl::download(const char* url, const char* local_path, OrvaGameID game_id,
                                   uint32_t queue_type, uint32_t download_type) {
  if (url == nullptr || local_path == nullptr) {
    ORVA_LOG(kTrace, "Download_mgr::download, url or local_path is NULL");
    return kNoDownloadTask;
  }
  return Add({.url = url,
              .local_path = local_path,
              .game_id = game_id,
              .queue_type = queue_type,
              .engine_task = {download_type == 1 ? DownloadType::kHttp : DownloadType::kLibrary}});
}

uint32_t DownloadMgrImpl::Add(Download_task_desc task) {
  if (task.url.empty() || task.local_path.empty()) {
    return ORVA_FAIL(kNoDownloadTask, "Download_mgr::Pimpl download, url or local_path is empty");
  }
  if (task.queue_type >= queues_.size()) {
    return ORVA_FAIL(kNoDownloadTask, "Download_mgr::Pimpl download, no such queue: {}",
                     task.queue_type);
  }
  if (!MakeFolderOf(task.local_path)) {
    return ORVA_FAIL(kNoDownloadTask, "Download_mgr::Pimpl download, create parent dir failed, {}",
                     platform::LastError());
  }
  std::lock_guard lock(lock_);
  if (stopped_ || IsStopping()) {
    return ORVA_FAIL(kNoDownloadTask, "Download_mgr::Pimpl download, it has ended");
  }
  const uint32_t task_id = task.task_id = next_task_id_++;
  queues_[task.queue_type].waiting.push_back(std::move(task));
  StartTimer();
  return task_id;
}

// The timer

void DownloadMgrImpl::StartTimer() {
  if (std::exchange(is_ticking_, true)) return;
  Async_task_mgr::Instance().PostMainThreadTask([this] {
    timer_.Start(kTickPeriod - kTimerStep, base_timer::kForever, [this] { OnTimer(); });
  });
}

void DownloadMgrImpl::OnTimer() {
  std::lock_guard lock(lock_);
  const uint64_t now = platform::TickCount();
  if (now - last_tick_ >= kTickPeriod - kTimerStep) Tick(now);
  if (!IsIdle()) return;
  is_ticking_ = false;
  timer_.Stop();
}

void DownloadMgrImpl::OnTick() {
  std::lock_guard lock(lock_);
  const uint64_t now = platform::TickCount();
  if (now - last_tick_ >= kTickPeriod) Tick(now);
}

void DownloadMgrImpl::Tick(uint64_t now) {
  if (stopped_) return;  // else the peer upload would load the library once more
  last_tick_ = now;
  library_.UpdateProxy();
  for (Download_type_queue& queue : queues_) Admit(queue);
  if (last_housekeeping_ == 0) last_housekeeping_ = now;
  if (now - last_housekeeping_ > kHousekeepingPeriod) {
    last_housekeeping_ = now;
    Housekeeping();
  }
  peer_upload_.Update(now);
  if (peer_upload_.ShouldEnable() != peer_upload_.is_on()) EnabledP2PUpload(!peer_upload_.is_on());
}

/// Starts the next task of a queue, at most one in each tick.
void DownloadMgrImpl::Admit(Download_type_queue& queue) {
  if (queue.running.size() >= queue.concurrency) return;
  const auto task = std::ranges::find(queue.waiting, false, &Download_task_desc::paused);
  if (task == queue.waiting.end()) return;

  // The notice that the task has begun is posted before the task starts: a small file may be
  // complete at once, and its result must come after the notice.
  Async_task_mgr::Instance().PostMainThreadTask(
      [this, task_id = task->task_id, game_id = task->game_id, queue_type = task->queue_type] {
        if (!IsRunning(task_id)) return;  // the start failed, or the task was paused or ended
        TellListeners([&](IDownload_mgr_event& listener) {
          listener.OnDownloadTaskRunning(task_id, game_id, queue_type);
        });
      });
  if (const uint32_t error = Start(*task); error != 0) {
    return Fail(Place{queue, queue.waiting, task}.Take(), error);
  }
  ORVA_LOG(kTrace, "Download_mgr::Pimpl schedule - {} from wa to ra", task->engine_task.id);
  queue.running.splice(queue.running.end(), queue.waiting, task);
}

/// Starts a task on its engine. Answers 0 or a `DownloadError`.
uint32_t DownloadMgrImpl::Start(Download_task_desc& task) {
  IDownloadEngine& engine = EngineOf(task.engine_task);
  const char* kind = task.engine_task.type == DownloadType::kHttp ? "http " : "";
  if (!engine.IsLoaded()) {
    return ORVA_FAIL(kNoEngine, "Download_mgr::Pimpl schedule - cannot load dl");
  }
  if (task.needs_create()) {
    task.engine_task.id = engine.CreateTask(task.url, task.local_path);
    ORVA_LOG(kTrace,
             "Download_mgr::Pimpl schedule - create a new {}download task : {}, from {}, to {}",
             kind, task.engine_task.id, Redact(task.url), task.local_path);
    if (task.needs_create()) {
      return ORVA_FAIL(kCannotCreate, "Download_mgr::Pimpl schedule - cannot create download task");
    }
  }
  if (engine.StartTask(task.engine_task.id)) return 0;
  return ORVA_FAIL(kCannotStart,
                   "Download_mgr::Pimpl update - start - cannot start {}download task", kind);
}

void DownloadMgrImpl::Housekeeping() {
  for (EngineTask task : std::exchange(ended_, {})) {
    ORVA_LOG(kTrace, "Download_mgr::Pimpl {}DelTask:{}",
             task.type == DownloadType::kHttp ? "Curl " : "", task.id);
    EngineOf(task).DeleteTask(task.id);
  }
  if (HasTasks() || !peer_upload_.CanRelease()) return;
  if (peer_upload_.is_on()) EnabledP2PUpload(false);
  library_.uninit();
}

bool DownloadMgrImpl::HasTasks() const {
  return std::ranges::any_of(queues_, [](const Download_type_queue& queue) {
    return !queue.waiting.empty() || !queue.running.empty();
  });
}

/// Whether the timer can rest until the next task is added.
bool DownloadMgrImpl::IsIdle() const {
  return stopped_ ||
         (!HasTasks() && ended_.empty() && !library_.is_running() && peer_upload_.CanRelease());
}

// What the engines report

void DownloadMgrImpl::OnEngineProgress(EngineTask engine_task, const EngineProgress& progress) {
  std::unique_lock lock(lock_);
  const auto place = Find(engine_task);
  if (!place || !place->is_running()) return;
  place->task->downloaded_bytes = progress.downloaded;
  const uint32_t task_id = place->task->task_id;
  const OrvaGameID game_id = place->task->game_id;
  lock.unlock();
  TellListeners([&](IDownload_mgr_event& listener) {
    listener.OnDownloadProgress(task_id, game_id, progress.downloaded, progress.total,
                                progress.speed);
  });
}

void DownloadMgrImpl::OnEngineResult(EngineTask engine_task, uint32_t result, uint64_t total) {
  std::unique_lock lock(lock_);
  const auto place = Find(engine_task);
  // A task that was paused meanwhile may be complete all the same. After a failure it goes on when
  // it is resumed.
  if (!place || (result != 0 && !place->is_running())) return;
  Download_task_desc task = place->Take();
  EngineOf(engine_task).StopTask(engine_task.id);
  ended_.push_back(engine_task);
  if (SwitchUrlScheme(task, result)) return;
  lock.unlock();
  if (result != 0 && task.http_error != 0) {
    // The first failure of the network says more: many servers have no https.
    if (!IsFileFailure(result)) result = task.http_error;
    Common::ReplaceFirst(&task.url, "https://", "http://");
  }
  if (result == 0) task.downloaded_bytes = total;
  TellResult(task, result, total);
}

/// Tries a task that has failed over http once more over https, under the same number. Never the
/// other way round: over http a server proves nothing, and whoever disturbs the connection could
/// send another file. False when the task isn't tried again.
bool DownloadMgrImpl::SwitchUrlScheme(const Download_task_desc& failed, uint32_t result) {
  if (!failed.url.starts_with("http://") || IsFinal(result) || IsFileFailure(result)) return false;
  std::string url = failed.url;
  Common::ReplaceFirst(&url, "http://", "https://");
  ORVA_LOG(kTrace, "[Download_mgr]Pimpl handle_result_eventretry taskid:{}, url:{}, localpath::{}",
           failed.task_id, Redact(failed.url), failed.local_path);
  queues_[failed.queue_type].waiting.push_back({.url = std::move(url),
                                                .local_path = failed.local_path,
                                                .game_id = failed.game_id,
                                                .queue_type = failed.queue_type,
                                                .engine_task = {failed.engine_task.type},
                                                .task_id = failed.task_id,
                                                .http_error = result});
  return true;
}

// Listeners

void DownloadMgrImpl::RegisterEventHandler(std::weak_ptr<IDownload_mgr_event> listener) {
  listeners_.With([&](auto& listeners) {
    std::erase_if(listeners, [](const auto& known) { return known.expired(); });
    listeners.push_back(std::move(listener));
  });
}

/// Calls the listeners. This runs on the host's thread without the lock, so that listeners may call
/// the manager.
template <typename Call>
void DownloadMgrImpl::TellListeners(Call&& call) {
  for (const std::weak_ptr<IDownload_mgr_event>& known : listeners_.Get()) {
    if (const std::shared_ptr<IDownload_mgr_event> listener = known.lock()) call(*listener);
  }
}

void DownloadMgrImpl::TellResult(const Download_task_desc& task, uint32_t result, uint64_t total) {
  const OrvaBaseString url = task.url, local_path = task.local_path;
  TellListeners([&](IDownload_mgr_event& listener) {
    listener.OnDownloadResult(task.task_id, task.game_id, url, local_path, result, task.is_canceled,
                              task.downloaded_bytes, total);
  });
}

void DownloadMgrImpl::Fail(Download_task_desc task, uint32_t error) {
  if (!task.needs_create()) ended_.push_back(task.engine_task);
  Async_task_mgr::Instance().PostMainThreadTask(
      [this, task = std::move(task), error] { TellResult(task, error, 0); });
}

}  // namespace pelmo
