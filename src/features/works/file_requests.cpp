#include "works/file_requests.h"

#include <numeric>
#include <utility>

namespace pelmo {

FileRequests::State FileRequests::GetState() {
  if (!closed_ || !waiting_.empty() || !running_.empty() || std::exchange(all_done_, true)) {
    return State::kOpen;
  }
  return State::kAllDone;
}

void FileRequests::Add(const std::string& request) {
  std::lock_guard lock(lock_);
  waiting_.insert(request);
}

FileRequests::State FileRequests::OnStarted(const std::string& request,
                                            std::optional<uint32_t> task) {
  std::lock_guard lock(lock_);
  if (abandoned_.erase(request) > 0) return task ? State::kAbandoned : State::kUnknown;
  if (waiting_.erase(request) == 0) return State::kUnknown;
  if (!task) return State::kFailed;
  const auto early = early_results_.extract(*task);
  if (!early) {
    running_[*task] = 0;
  } else if (!early.mapped()) {
    return State::kFailed;
  } else {
    finished_[*task] = *early.mapped();
  }
  return GetState();
}

bool FileRequests::OnProgress(uint32_t task, uint64_t bytes) {
  std::lock_guard lock(lock_);
  const auto found = running_.find(task);
  if (found == running_.end()) return false;
  found->second = bytes;
  return true;
}

FileRequests::State FileRequests::OnFinished(uint32_t task, std::optional<uint64_t> bytes) {
  std::lock_guard lock(lock_);
  const auto running = running_.extract(task);
  if (!running) {
    if (!waiting_.empty()) early_results_[task] = bytes;
    return State::kUnknown;
  }
  if (!bytes) {
    lost_bytes_ += running.mapped();
    return State::kFailed;
  }
  finished_[task] = *bytes;
  return GetState();
}

FileRequests::State FileRequests::Close() {
  std::lock_guard lock(lock_);
  closed_ = true;
  return GetState();
}

std::vector<uint32_t> FileRequests::TakeRunningTasks() {
  std::lock_guard lock(lock_);
  std::vector<uint32_t> tasks;
  for (const auto& [task, bytes] : std::exchange(running_, {})) {
    tasks.push_back(task);
    lost_bytes_ += bytes;
  }
  abandoned_.merge(waiting_);
  waiting_.clear();
  early_results_.clear();
  return tasks;
}

std::vector<uint32_t> FileRequests::GetRunningTasks() const {
  std::lock_guard lock(lock_);
  std::vector<uint32_t> tasks;
  for (const auto& [task, bytes] : running_) tasks.push_back(task);
  return tasks;
}

bool FileRequests::HasFinishedFiles() const {
  std::lock_guard lock(lock_);
  return !finished_.empty();
}

uint64_t FileRequests::ReceivedBytes() const {
  std::lock_guard lock(lock_);
  const auto add = [](uint64_t sum, const auto& entry) { return sum + entry.second; };
  return std::accumulate(running_.begin(), running_.end(),
                         std::accumulate(finished_.begin(), finished_.end(), lost_bytes_, add),
                         add);
}

}  // namespace pelmo
