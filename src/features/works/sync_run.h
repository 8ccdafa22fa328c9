// One synchronisation of a work, from `StartSync` to its event. A work has at most one at a time,
// and a run keeps its work until it has ended.
//
// Runs end in `InnerComplete`, whoever comes there first: the worker, an answer of the download
// service, the game that cancels, or the release of the work. Once the library stops they end
// without an event.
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

/// What a run takes along from its start.
struct SyncStart {
  std::shared_ptr<SpaceWork> work;
  WorkCaller caller;
  std::string user_data;
  std::unique_ptr<WorkClaim> claim;  // null for a new work until it has its number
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

  /// On a worker. An exception ends the run as failed.
  void Execute();

  // While the run goes on, on any thread.
  virtual OrvaResult Cancel() = 0;
  virtual void Release() = 0;  // nobody wants the work any more
  virtual OrvaSpaceWorkSyncProgress GetProgress() const = 0;

 protected:
  virtual void Run() = 0;
  /// All that went over the network, also what no progress shows.
  virtual uint64_t GetTransferredBytes() const = 0;

  /// The one end of a run; later calls do nothing. In this order: the temp area is removed, the
  /// work is free for the next run, the quality is reported, and the event is fired. Not to be
  /// called under a lock.
  void InnerComplete(const SyncOutcome& outcome);
  /// The same without report and event, for a work that nobody wants any more.
  void EndSilently();
  /// What still runs for an ended run has to stop. Once the library stops, all have ended.
  bool HasEnded() const { return has_ended_ || IsStopping(); }

  const std::shared_ptr<SpaceWork> work_;
  const WorkCaller caller_;
  std::unique_ptr<WorkClaim> claim_;
  Guarded<SpaceWorkDownloadQos> qos_;  // whoever ends the run reports it

 private:
  /// Puts what an earlier run has left half replaced into its place, once: whoever ends this run
  /// early needs it as well, for it lies in the temp area.
  void FinishEarlierRun();
  /// False when somebody has ended the run already.
  bool End(const SyncOutcome& outcome);
  void FireResult(const SyncOutcome& outcome) const;

  const std::string user_data_;
  const int64_t start_;  // nanoseconds of the monotonic clock
  std::once_flag earlier_run_;
  std::atomic<bool> has_ended_ = false;
};

}  // namespace pelmo
