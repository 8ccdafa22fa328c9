// One synchronisation of a work, from `StartSync` to its event. A work has at most one run at a
// time, and the run keeps the work alive.
//
// The first call of `InnerComplete` ends a run. It may come from the worker, from an answer of the
// download service, or from the game when it cancels the run or releases the work. When the library
// stops, runs end without an event.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "base/guarded.h"
#include "tasks/stop.h"
#include "work_content/installed_content.h"
#include "work_content/sync_qos.h"
#include "work_content/work_claim.h"
#include "work_records/work_caller.h"

namespace pelmo {

class SpaceWork;

/// The arguments of a new run.
struct SyncStart {
  std::shared_ptr<SpaceWork> work;
  WorkCaller caller;
  std::string user_data;
  std::unique_ptr<WorkClaim> claim;  // null for a new work until it has an ID
};

struct SyncOutcome {
  OrvaResult result = kSuccess;
  SpaceWorkProcessErrorCode step = kStepNone;
  RestoreStatus restore_status = kNoRestore;
};

class SyncRun : public std::enable_shared_from_this<SyncRun> {
 public:
  explicit SyncRun(SyncStart start);
  virtual ~SyncRun() = default;

  /// Runs all steps on a worker. An exception ends the run as failed.
  void Execute();

  // These may be called on any thread.
  virtual OrvaResult Cancel() = 0;
  virtual void Release() = 0;  // the game has released the work
  virtual OrvaSpaceWorkSyncProgress GetProgress() const = 0;

 protected:
  virtual void Run() = 0;
  /// Must be called when the run is about to end. From then on the next run is no longer refused,
  /// but waits for this end.
  void LetNextWait();
  /// Whether the run has not begun, since an earlier one is about to end.
  bool IsWaiting() const;
  /// `finished` may be larger than `total`, such as when files are transferred again.
  static OrvaSpaceWorkSyncProgress MakeProgress(EnumOrvaSpaceWorkSyncState state, uint64_t finished,
                                                uint64_t total);
  /// All bytes that were transferred, including those that the progress doesn't show.
  virtual uint64_t GetTransferredBytes() const = 0;

  /// Ends the run; later calls do nothing. Removes the temp area, frees the work for the next run,
  /// sends the quality report and fires the event, in this order. Must not be called under a lock.
  void InnerComplete(const SyncOutcome& outcome);
  /// Ends the run of a released work, without report and event.
  void EndSilently();
  /// Steps must stop when this returns true. All runs count as ended once the library stops.
  bool HasEnded() const { return has_ended_ || IsStopping(); }

  const std::shared_ptr<SpaceWork> work_;
  const WorkCaller caller_;
  Guarded<std::shared_ptr<WorkClaim>> claim_;
  Guarded<SpaceWorkDownloadQos> qos_;  // reported at the end

 private:
  /// Completes a replacement that an earlier run has left incomplete. Its files lie in the temp
  /// area, so this must also happen when the run ends before its first step.
  void FinishEarlierRun();
  /// False when the run has ended before.
  bool End(const SyncOutcome& outcome);
  void FireResult(const SyncOutcome& outcome) const;

  const std::string user_data_;
  const int64_t start_;  // in nanoseconds of the monotonic clock
  std::once_flag earlier_run_;
  std::atomic<bool> has_ended_ = false;
};

}  // namespace pelmo
