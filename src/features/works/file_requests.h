// The files that a run has asked the download service for, and what has become of each. Answers may
// come in any order, also while the last files are still being asked for.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace pelmo {

class FileRequests {
 public:
  enum class State {
    kUnknown,    // nothing that this run has asked for
    kAbandoned,  // of a run that has ended: the task is to be cancelled
    kFailed,     // nothing will come
    kOpen,
    kAllDone  // once, for the last of all
  };

  /// Before the request is sent: its answer may come at once.
  void Add(const std::string& request);
  /// Without a task when it was refused.
  State OnStarted(const std::string& request, std::optional<uint32_t> task);
  /// False when the task is somebody else's.
  bool OnProgress(uint32_t task, uint64_t bytes);
  /// Without bytes when it has failed.
  State OnFinished(uint32_t task, std::optional<uint64_t> bytes);
  /// No more will be asked for. `kAllDone` when nothing is open.
  State Close();

  /// Forgets everything, and answers the tasks that still run.
  std::vector<uint32_t> TakeRunningTasks();
  std::vector<uint32_t> GetRunningTasks() const;
  bool HasFinishedFiles() const;
  uint64_t ReceivedBytes() const;

 private:
  State GetState();

  mutable std::mutex lock_;
  bool closed_ = false;
  bool all_done_ = false;                  // somebody has been told
  std::set<std::string> waiting_;          // requests without an answer
  std::map<uint32_t, uint64_t> running_;   // tasks, with the bytes that have come
  std::map<uint32_t, uint64_t> finished_;  // with all of their bytes
  std::set<std::string> abandoned_;        // the same, of an ended run
  // Results that came before their task was known.
  std::map<uint32_t, std::optional<uint64_t>> early_results_;
  uint64_t lost_bytes_ = 0;  // of tasks that failed or were cancelled
};

}  // namespace pelmo
