// Starts the runs of a work, and reports their state.
#include <algorithm>
#include <array>
#include <deque>
#include <utility>

#include "base/guarded.h"
#include "base/log.h"
#include "core/sdk_global.h"
#include "tasks/task.h"
#include "work_records/work_records.h"
#include "works/download_run.h"
#include "works/platform_client.h"
#include "works/space_work.h"
#include "works/upload_run.h"

namespace pelmo {
namespace {

/// Posts an upload. An upload occupies a worker until its end. So that workers are left for other
/// tasks, only two uploads of works and one of saves run at the same time.
void PostUpload(bool is_save, Task task) {
  // Made once, at the first upload. Posting an empty task to 0 returns the number under which
  // later tasks are posted. The first two queues serve works, the third serves saves.
  static const std::array<uint32_t, 3> queues = {
      PostQueuedAsyncTask(0, [] {}), PostQueuedAsyncTask(0, [] {}), PostQueuedAsyncTask(0, [] {})};
  // Never destroyed, so a worker that is still busy while the process exits can use it.
  static auto& waiting = *new Guarded<std::deque<Task>>;
  if (is_save) {
    PostQueuedAsyncTask(queues[2], std::move(task));
    return;
  }
  waiting.With([&](std::deque<Task>& tasks) { tasks.push_back(std::move(task)); });
  for (uint32_t queue : {queues[0], queues[1]}) {  // the first free queue takes the upload
    // Each upload posts one such task to both queues, but only one of them finds it. With uploads
    // A and B there are four tasks: the first on each queue takes A or B, and the other two find
    // the list empty and do nothing.
    PostQueuedAsyncTask(queue, [] {
      Task next = waiting.With([](std::deque<Task>& tasks) {
        Task first;
        if (!tasks.empty()) {
          first = std::move(tasks.front());
          tasks.pop_front();
        }
        return first;
      });
      // Runs after the access to the list has ended; otherwise the next `PostUpload` would block
      // until this upload is over.
      if (next) next();
    });
  }
}

// Logs and reports a refusal, and hands the result back so that callers can return it directly.
// The returns for an offline platform or a missing ID don't pass through here.
OrvaResult Refuse(OrvaResult result, const char* reason) {
  ORVA_LOG(kError, "[SpaceWork][StartSync]{}", reason);
  ReportRefusedSync(result);
  return result;
}

}  // namespace

// Pending changes decide the direction: after `SetName` this uploads, and once that upload has
// succeeded the next call downloads.
OrvaResult SpaceWork::StartSync(const OrvaBaseString& user_data) {
  ORVA_LOG(kTrace, "[SpaceWork][StartSync]called");
  WorkCaller caller = WorkCaller::Now(orva_id_, game_id_);
  if (IsStopping() || !caller.IsSignedIn()) return kFailure;
  // `BeginRun` checks for a current run and stores the new one in separate accesses. Without this
  // lock, two threads could both pass the check.
  std::lock_guard lock(start_lock_);
  return !GetChanges().empty() ? StartUpload(std::move(caller), user_data)
                               : StartDownload(std::move(caller), user_data);
}

// Joins the marks that no run has taken yet with those in `sent_`. Changes of a failed upload thus
// still count, and the next `StartSync` uploads again.
std::set<ChangeMark> SpaceWork::GetChanges() const {
  const auto marks_of = [](const SpaceWorkEdits& edits) { return edits.marks; };
  std::set<ChangeMark> marks = edits_.With(marks_of);
  marks.merge(sent_.With(marks_of));
  return marks;
}

// Empties `edits_` and joins what it held with the edits of an upload that didn't succeed. If a
// description failed to upload and the name is set afterwards, the next run gets the two together.
// The joined edits become the new `sent_`, ready for another failure.
SpaceWorkEdits SpaceWork::TakeEdits() {
  SpaceWorkEdits taken = edits_.With([](SpaceWorkEdits& edits) { return edits.Take(); });
  // Looked up before `sent_` is accessed, so that its lock isn't held during the search.
  const SpaceWorkMetaPtr listed =
      GetMetadataCache({.with_detail = false}, orva_id_, GetSpaceWorkID());
  sent_.With([&](SpaceWorkEdits& sent) {
    taken.AddMissing(sent);
    sent = taken;
    if (sent.known_version) return;
    // A review may refuse its version, and the next one gets the same number.
    sent.known_version =
        record_.With([](const SpaceWorkRecord& record) { return record.accepted_version; });
    // The game may have listed the work without refreshing it.
    if (!sent.known_version && listed) sent.known_version = listed->accepted_version;
  });
  return taken;
}

// The flag belongs to the sent edits and goes with them when `OnSyncEnded` clears `sent_`.
void SpaceWork::NoteLostAnswer() {
  sent_.With([](SpaceWorkEdits& sent) { sent.may_be_stored = true; });
}

// Overwrites the version, whereas `TakeEdits` fills it in only when there is none.
void SpaceWork::NoteKnownVersion(uint32_t version) {
  sent_.With([version](SpaceWorkEdits& sent) { sent.known_version = version; });
}

bool SpaceWork::IsSyncing() const {
  return sync_.With([](const SyncStatus& status) { return status.run != nullptr; });
}

// Returns false when this work has a run, or when its claim can't be taken. `parts` are functions
// and not values: they are called only after these checks. If `TakeEdits` ran earlier, a refused
// start would already have emptied `edits_`. The caller must hold `start_lock_`.
template <class Run, class... Parts>
bool SpaceWork::BeginRun(WorkCaller caller, const OrvaBaseString& user_data, Parts&&... parts) {
  const OrvaSpaceWorkID id = GetSpaceWorkID();
  if (IsSyncing()) return false;
  user_data_path_.Set(GetUserDataPath());  // the run's folder must not change with the player
  SyncStart start{
      .work = shared_from_this(), .caller = std::move(caller), .user_data = std::string(user_data)};
  // A new work has no ID to claim yet, so its run starts with a null claim.
  if (id != 0) {
    const WorkPaths paths = GetPaths();
    start.claim = WorkClaim::Take(id, paths.folder);
    if (!start.claim) return false;
  }
  auto run = std::make_shared<Run>(std::move(start), std::forward<Parts>(parts)()...);
  // Must come before the run is posted. A fast worker could otherwise end the run first;
  // `OnSyncEnded` would ignore it as unknown, and the work would then count as syncing for good.
  sync_.With([&](SyncStatus& status) { status.run = run; });
  NoteProgress();
  if constexpr (std::is_same_v<Run, UploadRun>) {
    // The task holds its own reference, since `OnSyncEnded` drops that of the work while `Execute`
    // is still running.
    PostUpload(type_ == kOrvaSpaceWorkTypeGameSave, [run] { run->Execute(); });
  } else {
    PostAsyncTask([run] { run->Execute(); });
  }
  return true;
}

OrvaResult SpaceWork::StartUpload(WorkCaller caller, const OrvaBaseString& user_data) {
  if (OrvaSDKGlobal::Instance().IsPlatformOffline()) {
    ORVA_LOG(kTrace, "[SpaceWork][StartSync]upload in offline");
    return kErrorPlatformOffline;
  }
  const std::set<ChangeMark> changes = GetChanges();
  // A change of the name alone needs no version if the work has an ID. A new work, or one with
  // changed content, is refused without one.
  const bool needs_version = GetSpaceWorkID() == 0 || changes.contains(ChangeMark::kContent);
  if (needs_version && !changes.contains(ChangeMark::kVersion)) {
    return Refuse(kErrorUserSpaceNoVersionField, "No version set");
  }
  // Passed as a function so that the edits are taken only if the run really starts.
  return BeginRun<UploadRun>(std::move(caller), user_data, [this] { return TakeEdits(); })
             ? kSuccess
             : Refuse(kErrorUserSpaceSpaceWorkAlreadySyncing, "sync hasn't completed");
}

OrvaResult SpaceWork::StartDownload(WorkCaller caller, const OrvaBaseString& user_data) {
  // This check also counts for mods: a mod would be downloaded during its own upload.
  if (IsSyncing()) return Refuse(kErrorUserSpaceSpaceWorkAlreadySyncing, "sync hasn't completed");
  const OrvaSpaceWorkID id = GetSpaceWorkID();
  if (id == 0) return ORVA_FAIL(kErrorUserSpaceSpaceWorkIDInvalid, "[SpaceWork][StartSync]no id");
  // The type must be settled before the choice between mod and other works below. It comes from
  // the cached metadata, else from `GetWorkType`. If neither knows it, `type_` stays as it is, and
  // only a mod on an offline platform is turned away.
  if (!GetItem().has_sw_id()) {  // without a record, an earlier list may have told the type
    if (const SpaceWorkMetaPtr meta = GetMetadataCache({.with_detail = false}, orva_id_, id)) {
      LoadMeta(*meta);
    } else if (const auto type = GetWorkType(id)) {
      type_ = *type;
    } else if (type_ == kOrvaSpaceWorkTypeMod && OrvaSDKGlobal::Instance().IsPlatformOffline()) {
      ORVA_LOG(kTrace, "[SpaceWork][StartSync]offline, and nobody knows what the work is");
      return kErrorPlatformOffline;
    }
  }
  // Mods get no `DownloadRun`, so `sync_` holds no run for their downloads.
  if (type_ == kOrvaSpaceWorkTypeMod) return SyncForDownload(caller, id);
  return BeginRun<DownloadRun>(std::move(caller), user_data)
             ? kSuccess
             : Refuse(kErrorUserSpaceSpaceWorkAlreadySyncing, "sync hasn't completed");
}

OrvaResult SpaceWork::GetSyncProgress(OrvaSpaceWorkSyncProgress* progress) {
  ORVA_LOG(kTrace, "[SpaceWork][GetSyncProgress]called");
  if (progress == nullptr) {
    return ORVA_FAIL(kErrorInvalidParam, "[SpaceWork][GetSyncProgress]input is NULL");
  }
  // The copy shares ownership of the run, which therefore stays valid below even if it ends
  // meanwhile.
  const SyncStatus status = sync_.Get();
  if (status.run) {
    *progress = status.run->GetProgress();
  } else {
    // Without a run, the last result stands in for progress: for a file of 500 bytes, 500/500 and
    // 1.0 after a success, 0/500 and 0.0 after a failure.
    const uint64_t size = GetItem().file_size();
    *progress = {.finished_bytes = status.last_succeeded ? size : 0,
                 .total_bytes = size,
                 .progress = status.last_succeeded ? 1.0f : 0.0f};
  }
  ORVA_LOG(kTrace, "[SpaceWork][GetSyncProgress]{}/{}, state={}", progress->finished_bytes,
           progress->total_bytes, static_cast<int32_t>(progress->state));
  return kSuccess;
}

OrvaResult SpaceWork::CancelSync() {
  ORVA_LOG(kTrace, "[SpaceWork][CancelSync]called");
  // `Cancel` can end the run at once and so reach `OnSyncEnded`, which accesses `sync_` itself. It
  // must therefore be called on a copy, not inside `With`.
  const SyncStatus status = sync_.Get();
  return status.run
             ? status.run->Cancel()
             : ORVA_FAIL(kErrorUserSpaceNoSyncingNow, "[SpaceWork][CancelSync]no sync working now");
}

void SpaceWork::EndSync() {
  if (IsStopping()) return;  // runs end by themselves
  // Uses a copy for the same reason as `CancelSync`.
  if (const SyncStatus status = sync_.Get(); status.run) status.run->Release();
}

// Makes the work ready for the next run. On success the sent edits are forgotten; after a failure
// those of other works than saves stay, so that `GetChanges` still finds them.
void SpaceWork::OnSyncEnded(const SyncRun& run, bool succeeded) {
  std::shared_ptr<SyncRun> ended;  // destroyed without the lock
  // Accesses `sent_` while holding `sync_`. Code that holds `sent_` must therefore not access
  // `sync_`, or two threads could block each other.
  sync_.With([&](SyncStatus& status) {
    // A run that is no longer the current one must not clear its successor.
    if (status.run.get() != &run) return;
    // The cloud storage sets everything again for each upload of saves.
    if (succeeded || type_ == kOrvaSpaceWorkTypeGameSave) sent_.Set({});
    ended = std::move(status.run);
    status.run = nullptr;
    status.last_succeeded = succeeded;
  });
}

bool SpaceWork::SetDownloadHistoryVersion(const SpaceWorkVersionInfo& version) {
  ORVA_LOG(kTrace, "[SpaceWork][SetDownloadHistoryVersion]called");
  ORVA_LOG(kTrace,
           "[SpaceWork][SetDownloadHistoryVersion]uint64_t sw_id = {};version_id = {};version_str "
           "= {};file_size = {};last_update_time = {};bucket_name = {}computer_name = "
           "{}game_launched_time = {}",
           version.sw_id, version.version_id, version.version.text(), version.file_size,
           version.last_update_time, version.bucket_name.text(), version.computer_name.text(),
           version.game_launched_time);
  // Also keeps out a new work, whose own ID of 0 would pass the comparison below.
  if (version.sw_id == 0) {
    return ORVA_FAIL(false, "[SpaceWork][SetDownloadHistoryVersion]sw_id = 0");
  }
  if (version.sw_id != GetSpaceWorkID()) {
    return ORVA_FAIL(false, "[SpaceWork][SetDownloadHistoryVersion]sw_id != current spacework id");
  }
  // Stays chosen until it is replaced or `ResetDownloadHistoryVersion` is called.
  history_version_.Set(version);
  return true;
}

// Tells whether a version is chosen, also when `version` is null. Without a choice, `*version` is
// left untouched.
bool SpaceWork::GetDownloadHistoryVersion(SpaceWorkVersionInfo* version) const {
  const auto chosen = history_version_.Get();
  if (chosen && version != nullptr) *version = *chosen;
  return chosen.has_value();
}

void SpaceWork::ResetDownloadHistoryVersion() { history_version_.Set(std::nullopt); }

}  // namespace pelmo
