#include "download/event_handler.h"

#include "base/log.h"
#include "tasks/task.h"

namespace pelmo {

void Download_event_handler::OnDownloadTaskProgress(uint32_t task, uint32_t status,
                                                    const Vandu::DownloadProgress* progress) {
  EngineProgress now;
  if (progress != nullptr) now = {progress->downloaded, progress->total, progress->speed};
  if (get_sizes_ != nullptr) get_sizes_(engine_, &now.downloaded, &now.total);
  ORVA_LOG(kTrace,
           "[Download_mgr]download progress event from vandu dl: task ({}), status ({}), download "
           "size ({}), total ({}), speed ({})",
           task, status, now.downloaded, now.total, now.speed);
  const EngineTask engine_task{DownloadType::kLibrary, task};
  if (status == Vandu::kDownloadRunning) {
    PostProgress(engine_task, now);
  } else if (status == Vandu::kDownloadFinished) {
    PostResult(engine_task, 0, now.total);
  }
  ORVA_LOG(kTrace, "[Download_mgr]OnDownloadTaskProgress event from vanduu end");
}

void Download_event_handler::OnDownloadFail(uint32_t task, uint32_t error) {
  ORVA_LOG(kError, "[Download_mgr]download fail event from vandu dl: task ({}), err ({})", task,
           error);
  PostResult({DownloadType::kLibrary, task}, error, 0);
}

void Download_event_handler::OnDownloadSwitch(uint32_t) {
  ORVA_LOG(kTrace, "[Download_mgr]download switch event from vandu dl");
}

void Download_event_handler::OnProgress(uint32_t task, uint64_t downloaded, uint64_t total,
                                        uint32_t speed) {
  PostProgress({DownloadType::kHttp, task}, {downloaded, total, speed});
}

void Download_event_handler::OnResult(uint32_t task, int32_t result, uint64_t bytes) {
  PostResult({DownloadType::kHttp, task}, static_cast<uint32_t>(result), bytes);
}

void Download_event_handler::PostProgress(EngineTask task, const EngineProgress& progress) {
  const bool is_posted = unhandled_.With(
      [&](auto& latest) { return !latest.insert_or_assign(task, progress).second; });
  if (is_posted) return;
  Async_task_mgr::Instance().PostMainThreadTask([self = shared_from_this(), task] {
    const auto latest = self->unhandled_.With([&](auto& all) { return all.extract(task); });
    self->reports_.OnEngineProgress(task, latest.mapped());
  });
}

void Download_event_handler::PostResult(EngineTask task, uint32_t result, uint64_t total) {
  Async_task_mgr::Instance().PostMainThreadTask([self = shared_from_this(), task, result, total] {
    self->reports_.OnEngineResult(task, result, total);
  });
}

}  // namespace pelmo
