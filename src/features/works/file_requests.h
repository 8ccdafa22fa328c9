// The files that a run has asked the download service for, and what has become of each. Answers may
// come in any order, also while the last files are still being asked for.
//
// A large work may take longer than the signature lives with which its files are asked for. So a
// file that has not come is asked for again, with a new signature. Files also fail for other
// reasons: when nothing comes with several signatures in a row, there is no other one.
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
    kMissing,    // a file has not come, the first one since `FindMissing` found none
    kOpen,
    kAllDone  // once, for the last of all
  };

  /// What may still bring a file that has not come.
  enum class Remedy { kAskAgain, kNewSignature, kNone };
  struct Missing {
    std::string file;
    Remedy remedy;
  };

  /// Before the request is sent: its answer may come at once. The run chooses the file's name.
  void Add(const std::string& request, const std::string& file);
  /// Without a task when it was refused.
  State OnStarted(const std::string& request, std::optional<uint32_t> task);
  /// False when the task is somebody else's.
  bool OnProgress(uint32_t task, uint64_t bytes);
  /// Without bytes when it has failed.
  State OnFinished(uint32_t task, std::optional<uint64_t> bytes);
  /// No more will be asked for. `kAllDone` when nothing is open.
  State Close();

  /// A file counts as missing until it is added again.
  std::optional<Missing> FindMissing() const;
  /// All files that are added from now on are asked for with it.
  void BeginSignature();

  /// Forgets everything, and answers the tasks that still run.
  std::vector<uint32_t> TakeRunningTasks();
  /// Whether files are on their way, or to be asked for again.
  bool AwaitsFiles() const;
  bool HasFinishedFiles() const;
  /// Of the files that have come or are coming.
  uint64_t PresentBytes() const;
  /// Also those that came in vain.
  uint64_t ReceivedBytes() const;

 private:
  struct File {
    std::string name;
    uint32_t signature = 0;  // the number of the one with which it was asked for
    uint64_t furthest = 0;   // bytes that had come when it failed
  };
  struct Task {
    File file;
    uint64_t bytes = 0;  // that have come
  };

  State GetState();
  uint64_t CountPresentBytes() const;
  /// Without bytes when it has failed.
  State OnEnd(uint32_t id, Task task, std::optional<uint64_t> bytes);

  mutable std::mutex lock_;
  bool closed_ = false;
  bool all_done_ = false;                // somebody has been told
  std::map<std::string, File> waiting_;  // by requests without an answer
  std::map<uint32_t, Task> running_;
  std::map<uint32_t, uint64_t> finished_;  // with all of their bytes
  std::set<std::string> abandoned_;        // requests without an answer, of an ended run
  // Results that came before their task was known.
  std::map<uint32_t, std::optional<uint64_t>> early_results_;
  uint64_t lost_bytes_ = 0;  // of tasks that failed or were cancelled
  std::map<std::string, File> missing_;
  uint32_t signature_ = 0;             // the number of the current one
  uint32_t fruitless_signatures_ = 0;  // in a row, since anything has come
};

}  // namespace pelmo
