// The files that a run has asked the download service for, and what has become of each. Answers may
// come in any order, also while the last files are still being asked for.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

namespace pelmo {

class FileRequests {
 public:
  enum class State { kOpen, kAllDone };

  /// Before the request is sent: its answer may come at once.
  void Add(const std::string& request);
  /// False for a request that does not wait, or whose run has ended: the task is to be cancelled.
  bool OnStarted(const std::string& request, uint32_t task);
  void OnProgress(uint32_t task, uint64_t bytes);
  /// `kAllDone` once, for the last of them.
  State OnFinished(uint32_t task, uint64_t bytes);
  /// No more will be asked for. `kAllDone` when nothing is open.
  State Close();

  /// Forgets everything, and answers the tasks that still run.
  std::vector<uint32_t> TakeRunningTasks();
  bool HasFinishedFiles() const;
  uint64_t ReceivedBytes() const;

 private:
  mutable std::mutex lock_;
  bool closed_ = false;
  std::set<std::string> waiting_;               // requests without an answer
  std::map<uint32_t, uint64_t> running_;        // tasks, with the bytes that have come
  std::map<uint32_t, uint64_t> finished_;       // with all of their bytes
  std::map<uint32_t, uint64_t> early_results_;  // that came before their task was known
};

}  // namespace pelmo
