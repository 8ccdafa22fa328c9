// Keeps track of the files that a run has requested from the download service. Answers may come in
// any order, even before the last file is requested.
//
// The download of a large work may take longer than its signature is valid. So failed files are
// requested again with a new signature. Files also fail for other reasons: when several signatures
// in a row were no help, there are no more.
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
    kUnknown,    // the run hasn't requested this
    kAbandoned,  // belongs to an ended run: cancel the task
    kFailed,     // the download can't succeed any more
    kMissing,    // a file has failed, the first one since `FindMissing` has returned none
    kOpen,
    kAllDone  // returned once, for the last file
  };

  /// What to do for a failed file.
  enum class Remedy { kAskAgain, kNewSignature, kNone };
  struct Missing {
    std::string file;
    Remedy remedy;
  };

  /// Must be called before the request is sent, since its answer may come at once. `file` is any
  /// name that the run uses for it.
  void Add(const std::string& request, const std::string& file, bool is_small = true);
  /// `task` is empty when the request was refused.
  State OnStarted(const std::string& request, std::optional<uint32_t> task);
  /// False when the task doesn't belong to this run.
  bool OnProgress(uint32_t task, uint64_t bytes);
  /// `bytes` is empty when the download has failed.
  State OnFinished(uint32_t task, std::optional<uint64_t> bytes);
  /// Must be called after the last request. Returns `kAllDone` when all answers have come.
  State Close();

  /// Returns a file that has failed and wasn't added again.
  std::optional<Missing> FindMissing();
  /// Must be called when there is a new signature. Files that are added later use it. When the old
  /// one may have expired, small files that have brought nothing yet count as missing, too: their
  /// tasks are returned, and must be cancelled. Not so large files, since the download service
  /// would remove what an earlier run has received.
  std::vector<uint32_t> BeginSignature();

  /// Forgets everything, and returns the tasks that are still running.
  std::vector<uint32_t> TakeRunningTasks();
  /// Whether files are being downloaded, or will be requested again.
  bool AwaitsFiles() const;
  bool HasFinishedFiles() const;
  /// The bytes of complete files and running downloads.
  uint64_t PresentBytes() const;
  /// The same with the bytes of failed downloads.
  uint64_t ReceivedBytes() const;

 private:
  struct File {
    std::string name;
    bool is_small = true;
    uint32_t signature = 0;  // the number of the signature of its last request
    uint64_t furthest = 0;   // the most bytes that a failed request has brought
    bool has_failed = false;
  };
  struct Task {
    File file;
    uint64_t bytes = 0;  // received so far
  };

  State GetState();
  uint64_t CountPresentBytes() const;
  /// `bytes` is empty when the download has failed.
  State OnEnd(uint32_t id, Task task, std::optional<uint64_t> bytes);

  mutable std::mutex lock_;
  bool closed_ = false;
  bool all_done_ = false;                // `kAllDone` was returned
  std::map<std::string, File> waiting_;  // requests without an answer
  std::map<uint32_t, Task> running_;
  std::map<uint32_t, uint64_t> finished_;  // sizes of complete files
  std::set<std::string> abandoned_;        // requests of an ended run without an answer
  // Results that have come before the request's answer with their task.
  std::map<uint32_t, std::optional<uint64_t>> early_results_;
  uint64_t lost_bytes_ = 0;  // of failed and cancelled tasks
  std::map<std::string, File> missing_;
  bool is_asking_again_ = false;       // a worker requests the missing files
  bool may_have_expired_ = false;      // a file has failed for the first time
  uint32_t signature_ = 0;             // the number of the current signature
  uint32_t fruitless_signatures_ = 0;  // the last ones in a row that have brought nothing
};

}  // namespace pelmo
