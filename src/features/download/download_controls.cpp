// Operations on existing tasks: pause, resume, cancel and limits.
#include <algorithm>
#include <utility>

#include "base/log.h"
#include "codec/encoding.h"
#include "download/download_mgr.h"

namespace pelmo {

Download_task_desc DownloadMgrImpl::Place::Take() const {
  Download_task_desc taken = std::move(*task);
  list.erase(task);
  return taken;
}

template <typename Value>
std::optional<DownloadMgrImpl::Place> DownloadMgrImpl::FindBy(Value Download_task_desc::*member,
                                                              const Value& value) {
  for (Download_type_queue& queue : queues_) {
    for (TaskList* list : {&queue.waiting, &queue.running}) {
      const auto task = std::ranges::find(*list, value, member);
      if (task != list->end()) return Place{queue, *list, task};
    }
  }
  return std::nullopt;
}

std::optional<DownloadMgrImpl::Place> DownloadMgrImpl::Find(uint32_t task_id) {
  return FindBy(&Download_task_desc::task_id, task_id);
}

std::optional<DownloadMgrImpl::Place> DownloadMgrImpl::Find(EngineTask engine_task) {
  return FindBy(&Download_task_desc::engine_task, engine_task);
}

bool DownloadMgrImpl::IsRunning(uint32_t task_id) {
  std::lock_guard lock(lock_);
  const auto place = Find(task_id);
  return place && place->is_running();
}

IDownloadEngine& DownloadMgrImpl::EngineOf(EngineTask task) {
  if (task.type == DownloadType::kHttp) return http_;
  return library_;
}

bool DownloadMgrImpl::cancel(uint32_t task_id) {
  ORVA_LOG(kTrace, "Download_mgr::Pimpl cancel");
  std::lock_guard lock(lock_);
  if (auto place = Find(task_id)) {
    Download_task_desc task = place->Take();
    task.is_canceled = true;
    if (task.needs_create()) RemoveRest(task);
    if (task.needs_create() || StopOrDeleteTask(task)) return true;
  }
  return ORVA_FAIL(false, "Download_mgr::Pimpl cancel - cannot cancel download task");
}

/// Removes what an earlier start of the game has received for a task that has not begun. The engine
/// does that when it deletes the task. What another task is to continue stays.
void DownloadMgrImpl::RemoveRest(const Download_task_desc& task) {
  if (task.engine_task.type != DownloadType::kLibrary) return;  // only large files have such a rest
  const auto has_same_place = [&](const Download_task_desc& other) {
    return other.local_path == task.local_path;
  };
  for (const Download_type_queue& queue : queues_) {
    if (std::ranges::any_of(queue.waiting, has_same_place) ||
        std::ranges::any_of(queue.running, has_same_place)) {
      return;
    }
  }
  library_.DeleteTask(library_.CreateTask(task.url, task.local_path));
}

bool DownloadMgrImpl::StopOrDeleteTask(const Download_task_desc& task) {
  const uint32_t id = task.engine_task.id;
  const char* kind = task.engine_task.type == DownloadType::kHttp ? "http " : "";
  if (!EngineOf(task.engine_task).StopTask(id)) {
    Fail(task, kCannotStop);
    return ORVA_FAIL(false, "Download_mgr::Pimpl cancel - stop - cannot cancel {}download task",
                     kind);
  }
  if (!EngineOf(task.engine_task).DeleteTask(id)) {
    Fail(task, kCannotDelete);
    return ORVA_FAIL(false, "Download_mgr::Pimpl cancel - del - cannot cancel {}download task",
                     kind);
  }
  return true;
}

/// Pauses a task. One that runs in the download library goes back to its queue, in front of those
/// that have not begun.
bool DownloadMgrImpl::pause(uint32_t task_id) {
  ORVA_LOG(kTrace, "Download_mgr::Pimpl pause");
  std::lock_guard lock(lock_);
  auto place = Find(task_id);
  if (!place || (place->is_running() && place->task->engine_task.type != DownloadType::kLibrary)) {
    return ORVA_FAIL(false, "Download_mgr::Pimpl pause - cannot pause download task");
  }
  place->task->paused = true;
  if (!place->is_running()) return true;
  if (!library_.StopTask(place->task->engine_task.id)) {
    Fail(place->Take(), kCannotStop);
    return ORVA_FAIL(false, "Download_mgr::Pimpl pause - stop - cannot pause download task");
  }
  TaskList& waiting = place->queue.waiting;
  waiting.splice(std::ranges::find_if(waiting, &Download_task_desc::needs_create), place->list,
                 place->task);
  return true;
}

bool DownloadMgrImpl::resume(uint32_t task_id) {
  ORVA_LOG(kError, "Download_mgr::Pimpl resume");
  return Begin(task_id) ||
         ORVA_FAIL(false, "Download_mgr::Pimpl resume - cannot resume download task");
}

bool DownloadMgrImpl::Begin(uint32_t task_id) {
  std::lock_guard lock(lock_);
  const auto place = Find(task_id);
  if (!place || place->is_running()) return false;
  place->task->paused = false;
  return true;
}

bool DownloadMgrImpl::SetSpeedLimit(int32_t speed_limit) {
  ORVA_LOG(kTrace, "[Download_mgr]SetSpeedLimit, speed_limit:{}", speed_limit);
  std::lock_guard lock(lock_);
  if (stopped_ || !library_.SetSpeedLimit(static_cast<uint32_t>(speed_limit))) return false;
  StartTimer();  // which lets the library go again
  return true;
}

bool DownloadMgrImpl::SetTaskSpeedLimit(uint32_t task_id, uint32_t speed_limit) {
  std::lock_guard lock(lock_);
  const auto place = Find(task_id);
  const bool done = place && !place->task->needs_create() &&
                    place->task->engine_task.type == DownloadType::kLibrary &&
                    library_.SetTaskSpeedLimit(place->task->engine_task.id, speed_limit);
  ORVA_LOG(kTrace, "[Download_mgr]SetTaskSpeedLimit, task_id:{}, speed_limit:{}, ret={}", task_id,
           speed_limit, done ? "success" : "failed");
  return done;
}

void DownloadMgrImpl::SetVanduDlInitValue(int32_t value) {
  std::lock_guard lock(lock_);
  library_.SetInitValue(static_cast<uint32_t>(value));
}

void DownloadMgrImpl::SetVanduDlPath(const char16_t* path) {
  std::lock_guard lock(lock_);
  library_.SetVanduDlPath(path != nullptr ? WideToUtf8(path) : std::string());
}

// Peer upload

void DownloadMgrImpl::EnabledP2PUpload(bool on) {
  peer_upload_.Enable(on);
  library_.SetPeerUpload(on);
}

void DownloadMgrImpl::IncForceOpenFlag() {
  std::lock_guard lock(lock_);
  peer_upload_.IncForceOpenFlag();
}

uint32_t DownloadMgrImpl::DecForceOpenFlag() {
  std::lock_guard lock(lock_);
  return peer_upload_.DecForceOpenFlag();
}

uint32_t DownloadMgrImpl::GetP2POpenTime() {
  std::lock_guard lock(lock_);
  return static_cast<uint32_t>(peer_upload_.OpenTime());
}

bool DownloadMgrImpl::uninitialize() {
  ORVA_LOG(kTrace, "[Download_mgr]Pimpl::uninitialize");
  std::lock_guard lock(lock_);
  if (std::exchange(stopped_, true)) return false;
  listeners_.Set({});
  if (peer_upload_.is_on()) EnabledP2PUpload(false);
  for (Download_type_queue& queue : queues_) {
    queue.waiting.clear();
    queue.running.clear();
  }
  ended_.clear();
  library_.uninit();
  http_.Stop();
  return true;
}

}  // namespace pelmo
