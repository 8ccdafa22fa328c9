/*
 * Moves each requested file between maps under one lock: from `waiting_` to `running_` when its
 * task is known, then to `finished_` or `missing_`. A worker takes missing files from
 * `FindMissing`, calls `BeginSignature` if needed, and adds them again. The returned states tell
 * the caller what to do next, so this code itself never calls the service.
 */
#include "works/file_requests.h"

#include <algorithm>
#include <utility>

namespace pelmo {

// Needs `lock_`. `all_done_` is only set when nothing is open, so exactly one call gets `kAllDone`
// and later ones get `kOpen`.
FileRequests::State FileRequests::GetState() {
  const bool is_open = !closed_ || !waiting_.empty() || !running_.empty() || !missing_.empty();
  return is_open || std::exchange(all_done_, true) ? State::kOpen : State::kAllDone;
}

void FileRequests::Add(const std::string& request, const std::string& file, bool is_small) {
  std::lock_guard lock(lock_);
  // A file that is asked for again keeps its history, such as `furthest` and `has_failed`.
  // `is_small` then comes from its first request.
  const auto missing = missing_.extract(file);
  File asked = missing ? missing.mapped() : File{.name = file, .is_small = is_small};
  asked.signature = signature_;
  waiting_.emplace(request, std::move(asked));
}

FileRequests::State FileRequests::OnStarted(const std::string& request,
                                            std::optional<uint32_t> task) {
  std::lock_guard lock(lock_);
  if (abandoned_.erase(request) > 0) return task ? State::kAbandoned : State::kUnknown;
  const auto waiting = waiting_.extract(request);
  if (!waiting) return State::kUnknown;
  if (!task) return State::kFailed;
  Task started{.file = std::move(waiting.mapped())};
  // The result came before the task was known, so the file ends here without ever entering
  // `running_`.
  const auto early = early_results_.extract(*task);
  if (early) return OnEnd(*task, std::move(started), early.mapped());
  running_[*task] = std::move(started);
  return GetState();
}

bool FileRequests::OnProgress(uint32_t task, uint64_t bytes) {
  std::lock_guard lock(lock_);
  const auto found = running_.find(task);
  if (found == running_.end()) return false;
  found->second.bytes = bytes;
  return true;
}

FileRequests::State FileRequests::OnFinished(uint32_t task, std::optional<uint64_t> bytes) {
  std::lock_guard lock(lock_);
  const auto running = running_.extract(task);
  if (running) return OnEnd(task, std::move(running.mapped()), bytes);
  // While a request has no answer, an unknown task may turn out to be its own. With none waiting,
  // the result can't matter.
  if (!waiting_.empty()) early_results_[task] = bytes;
  return State::kUnknown;
}

FileRequests::State FileRequests::OnEnd(uint32_t id, Task task, std::optional<uint64_t> bytes) {
  File& file = task.file;
  // Only bytes beyond the file's earlier best count as a success of the signature: after a failure
  // at 5 bytes, another one at 5 changes nothing.
  if (bytes || task.bytes > file.furthest) fruitless_signatures_ = 0;
  if (bytes) {
    finished_[id] = *bytes;
    return GetState();
  }
  lost_bytes_ += task.bytes;
  file.furthest = std::max(file.furthest, task.bytes);
  // A file that fails a second time says little about expiry, so only first failures count.
  may_have_expired_ |= !std::exchange(file.has_failed, true);
  missing_[file.name] = std::move(file);
  return std::exchange(is_asking_again_, true) ? State::kOpen : State::kMissing;
}

FileRequests::State FileRequests::Close() {
  std::lock_guard lock(lock_);
  closed_ = true;
  return GetState();
}

std::optional<FileRequests::Missing> FileRequests::FindMissing() {
  std::lock_guard lock(lock_);
  is_asking_again_ = !missing_.empty();
  if (!is_asking_again_) return std::nullopt;
  const File& file = missing_.begin()->second;
  // The signature was renewed after this file's last request, so it is tried before yet another
  // one is fetched.
  if (file.signature < signature_) return Missing{file.name, Remedy::kAskAgain};
  constexpr uint32_t kMostFruitless = 3;
  const bool is_hopeless = fruitless_signatures_ >= kMostFruitless;
  return Missing{file.name, is_hopeless ? Remedy::kNone : Remedy::kNewSignature};
}

std::vector<uint32_t> FileRequests::BeginSignature() {
  std::lock_guard lock(lock_);
  ++signature_;
  ++fruitless_signatures_;
  std::vector<uint32_t> outdated;
  if (!std::exchange(may_have_expired_, false)) return outdated;
  // These files keep their old signature number, so `FindMissing` answers `kAskAgain` for them.
  // They have no bytes to add to `lost_bytes_`.
  std::erase_if(running_, [&](auto& entry) {
    auto& [id, task] = entry;
    if (task.bytes != 0 || !task.file.is_small) return false;
    outdated.push_back(id);
    missing_[task.file.name] = std::move(task.file);
    return true;
  });
  return outdated;
}

std::vector<uint32_t> FileRequests::TakeRunningTasks() {
  std::lock_guard lock(lock_);
  std::vector<uint32_t> tasks;
  for (const auto& [id, task] : std::exchange(running_, {})) {
    tasks.push_back(id);
    lost_bytes_ += task.bytes;
  }
  // The tasks of these requests aren't known yet. `OnStarted` reports them as `kAbandoned` when
  // they arrive.
  for (const auto& [request, file] : std::exchange(waiting_, {})) abandoned_.insert(request);
  missing_.clear();
  early_results_.clear();
  return tasks;
}

bool FileRequests::AwaitsFiles() const {
  std::lock_guard lock(lock_);
  return !running_.empty() || !missing_.empty();
}

bool FileRequests::HasFinishedFiles() const {
  std::lock_guard lock(lock_);
  return !finished_.empty();
}

// Needs `lock_`, which isn't recursive, so the public functions take it and this one doesn't.
uint64_t FileRequests::CountPresentBytes() const {
  uint64_t bytes = 0;
  for (const auto& [id, task] : running_) bytes += task.bytes;
  for (const auto& [id, size] : finished_) bytes += size;
  return bytes;
}

uint64_t FileRequests::PresentBytes() const {
  std::lock_guard lock(lock_);
  return CountPresentBytes();
}

uint64_t FileRequests::ReceivedBytes() const {
  std::lock_guard lock(lock_);
  return CountPresentBytes() + lost_bytes_;
}

}  // namespace pelmo
