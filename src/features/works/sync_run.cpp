/*
 * Carries a run from its worker to its single end. `Execute` first completes what an earlier run
 * left behind and then calls the steps of the derived class, which finish through `InnerComplete`.
 * Several threads may try to end the run, but `End` lets only the first one through to clean up
 * and detach it from the work. The claim is held until after the event, which keeps the events of
 * successive runs in order.
 */
#include "works/sync_run.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/catch_all.h"
#include "base/log.h"
#include "core/sdk_global.h"
#include "orva/callback_mgr.h"
#include "works/space_work.h"
#include "works/work_events.h"

namespace pelmo {
namespace {

// A steady clock, so the measured duration doesn't jump when the system time is changed.
int64_t Now() { return std::chrono::steady_clock::now().time_since_epoch().count(); }

}  // namespace

SyncRun::SyncRun(SyncStart start)
    : work_(std::move(start.work)),
      caller_(std::move(start.caller)),
      claim_(std::move(start.claim)),
      user_data_(std::move(start.user_data)),
      start_(Now()) {}

void SyncRun::Execute() {
  const bool is_over = CatchAll("[SpaceWork][SyncRun]", [this] {
    FinishEarlierRun();
    Run();
  });
  // Reached only after an exception. A normal return of `Run` doesn't end the run, since an answer
  // may still arrive later.
  if (!is_over) InnerComplete({.result = kFailure});
}

void SyncRun::LetNextWait() {
  if (const auto claim = claim_.Get()) claim->SetHolder(WorkClaim::Holder::kEndingRun);
}

bool SyncRun::IsWaiting() const {
  // Works on a copy of the pointer, as the end of the run may clear `claim_` at the same time.
  const auto claim = claim_.Get();
  return claim && claim->IsWaiting();
}

void SyncRun::FinishEarlierRun() {
  const auto claim = claim_.Get();
  if (!claim || !claim->Await()) return;
  // `Execute` and `End` may get here on different threads. The second waits for the first, so
  // `End` can't remove the temp area in the middle of a replacement. Exceptions are caught inside,
  // because one that left `call_once` would let the step run again.
  std::call_once(earlier_run_, [this] {
    CatchAll("[SpaceWork][FinishEarlierRun]", [this] { FinishReplacement(work_->GetPaths()); });
  });
}

bool SyncRun::End(const SyncOutcome& outcome) {
  // The exchange lets exactly one caller see false, even if a cancellation and an answer come at
  // the same moment.
  if (has_ended_.exchange(true)) {
    return ORVA_FAIL(false, "[SpaceWork][InnerComplete]Called when no sync now");
  }
  // Must precede the removal below, which would delete the files that the replacement still needs.
  FinishEarlierRun();
  const WorkPaths paths = work_->GetPaths();
  // After a failed replacement, and when the library stops, the next run needs the files there.
  if (outcome.result != kErrorUserSpaceReplaceOldFileFailed && !paths.temp.folder.empty() &&
      !IsStopping()) {
    RemoveDir(paths.temp.folder);
  }
  // The next run may be started from now on, but its event must come after that of this run.
  if (const auto claim = claim_.Get()) claim->SetHolder(WorkClaim::Holder::kShortTask);
  // The work drops its reference to this run here, so the caller has to hold another one.
  work_->OnSyncEnded(*this, outcome.result == kSuccess);
  return true;
}

void SyncRun::InnerComplete(const SyncOutcome& outcome) {
  if (IsStopping()) return EndSilently();
  if (!End(outcome)) return;
  const OrvaSpaceWorkID id = work_->GetSpaceWorkID();
  const bool succeeded = outcome.result == kSuccess;
  if (succeeded) {
    ORVA_LOG(kTrace, "[SpaceWork][InnerComplete]{} complete sync success", id);
  } else {
    ORVA_LOG(kError, "[SpaceWork][InnerComplete]{}, complete sync failed with {}", id,
             static_cast<uint32_t>(outcome.result));
  }
  const auto item = work_->GetItem();
  SpaceWorkDownloadQos qos = qos_.Get();
  qos.space_work_id = id;
  qos.succeeded = succeeded;
  qos.result = outcome.result;
  qos.step = outcome.step;
  // Nanoseconds to milliseconds: 2'500'000'000 gives 2500.
  qos.elapsed_ms = static_cast<uint32_t>((Now() - start_) / 1'000'000);
  qos.file_size = item.file_size();
  qos.transferred_bytes = GetTransferredBytes();
  qos.work_type =
      1 + static_cast<uint32_t>(id != 0 ? item.type() : static_cast<int>(work_->type()));
  qos.is_upload = GetProgress().state == kOrvaSpaceWorkSyncStateUploading;
  if (!OrvaSDKGlobal::Instance().IsPlatformOffline()) Qos::Instance().Report(qos.ToRecord());
  FireResult(outcome);
  // Comes last: a next run that waits for the claim can't fire its event before this one.
  claim_.Set(nullptr);
}

OrvaSpaceWorkSyncProgress SyncRun::MakeProgress(EnumOrvaSpaceWorkSyncState state, uint64_t finished,
                                                uint64_t total) {
  // Repeated transfers can exceed the total: 120 of 100 is shown as 100 of 100, and the part stays
  // at 1.
  finished = std::min(finished, total);
  // A total of 0 gives 0 instead of a division by zero.
  const double part = total == 0 ? 0 : static_cast<double>(finished) / static_cast<double>(total);
  return {.finished_bytes = finished,
          .total_bytes = total,
          .progress = static_cast<float>(part),
          .state = state};
}

void SyncRun::EndSilently() {
  // If another call has already ended the run, that call clears the claim once its event is out.
  if (End({.result = kFailure})) claim_.Set(nullptr);
}

void SyncRun::FireResult(const SyncOutcome& outcome) const {
  // Generic because the two kinds of event are different types with these members in common.
  const auto fire = [&](auto event) {
    event->player = work_->player();
    event->game = work_->game();
    event->user_data = user_data_;
    event->result = outcome.result;
    event->space_work_id = work_->GetSpaceWorkID();
    CallbackMgr::Instance().FireEvent(std::move(event));
  };
  if (work_->type() != kOrvaSpaceWorkTypeGameSave) {
    return fire(std::make_unique<SyncSpaceWorkResult>());
  }
  auto event = std::make_unique<SWInternalRemoteStorageSyncResult>();
  event->restore_status = outcome.restore_status;
  event->space_work = work_.get();
  fire(std::move(event));
}

}  // namespace pelmo
