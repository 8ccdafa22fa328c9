#include "download/http_download.h"

#include "base/log.h"
#include "base/redact.h"
#include "download/http_task.h"

namespace pelmo {

OrvaHttpDownload::~OrvaHttpDownload() {
  for (const auto& [id, task] : tasks_) task->Stop();
}

uint32_t OrvaHttpDownload::AddTask(const char* url, const char* save_path) {
  constexpr uint32_t kNoTask = 0xFFFFFFFF;
  const uint32_t id = next_task_;
  tasks_[id] = std::make_shared<OrvaHttpTask>(id, url, save_path, sink_);
  if (++next_task_ == kNoTask) next_task_ = 1;
  ORVA_LOG(kTrace, "[OrvaHttpDownload][AddTask]URL: {}, file: {} ID: {}.",
           Redact(url == nullptr ? "" : url), save_path, id);
  return id;
}

bool OrvaHttpDownload::StartTask(uint32_t task) {
  ORVA_LOG(kTrace, "[OrvaHttpDownload][StartTask]task_id:{}.", task);
  const auto found = tasks_.find(task);
  if (found == tasks_.end()) return false;
  ORVA_LOG(kTrace, "[OrvaHttpDownload][StartTask]Start task, task_id:{}.", task);
  return found->second->Start();
}

bool OrvaHttpDownload::StopTask(uint32_t task) {
  ORVA_LOG(kTrace, "[OrvaHttpDownload][StopTask]Call, task_id:{}.", task);
  const auto found = tasks_.find(task);
  if (found == tasks_.end()) return false;
  ORVA_LOG(kTrace, "[OrvaHttpDownload][StopTask]Stop task, task_id:{}.", task);
  found->second->Stop();
  return true;
}

bool OrvaHttpDownload::DelTask(uint32_t task) {
  ORVA_LOG(kTrace, "[OrvaHttpDownload][DelTask]Call, task_id:{}.", task);
  const auto found = tasks_.find(task);
  if (found == tasks_.end()) return false;
  ORVA_LOG(kTrace, "[OrvaHttpDownload][DelTask]Delete task, task_id:{}.", task);
  found->second->Stop();
  tasks_.erase(found);
  return true;
}

}  // namespace pelmo
