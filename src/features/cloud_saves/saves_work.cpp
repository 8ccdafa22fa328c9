/*
 * Opens the work with a player's saves and carries its uploads and downloads. Open builds a work
 * object, which Find, Make and Reopen put in place through Replace. Transfer blocks its caller in
 * Carry until OnOrvaEvent stores the result in `answer_` under `lock_`. Meanwhile Carry wakes
 * twice a second to report progress and to end a transfer that may not go on. Cancel and
 * EndDownload reach the same transfer from other threads. A work must be open before Transfer is
 * called.
 */
#include "cloud_saves/saves_work.h"

#include <chrono>
#include <utility>

#include "base/log.h"
#include "platform/clock.h"
#include "tasks/stop.h"
#include "tasks/task.h"
#include "work_records/work_records.h"
#include "works/user_space.h"
#include "works/work_events.h"
#include "works/work_list.h"

namespace pelmo {

SavesWork::SavesWork(const SyncSession& session) : session_(session) {
  CallbackMgr::Instance().AddCallback(kSWInternalRemoteStorageSyncResult, this);
}

SavesWork::~SavesWork() {
  CallbackMgr::Instance().RemoveCallback(kSWInternalRemoteStorageSyncResult, this);
}

// Must come before Find, Make or Reopen: Open reads both folders without the lock, and a work that
// is already open isn't told of new ones.
void SavesWork::SetFolders(std::string storage_root, std::string fixed_folder) {
  storage_root_ = std::move(storage_root);
  fixed_folder_ = std::move(fixed_folder);
}

// ---- Opening -----------------------------------------------------------------------------------

SavesWork::Work SavesWork::Open(OrvaSpaceWorkID id) const {
  UserSpaceRequiredDatas owner;
  owner.orva_id = session_.game.user_id;
  owner.game_id = session_.game.game_id;
  owner.userdata_path = storage_root_;
  UserSpaceBaseHelperImpl& works = UserSpaceBaseHelperImpl::Instance();
  Work work(
      id != 0 ? works.OpenSpaceWork(owner, id, kOrvaSpaceWorkTypeGameSave)
              : static_cast<SpaceWork*>(works.CreateSpaceWork(owner, kOrvaSpaceWorkTypeGameSave)));
  if (work && !fixed_folder_.empty()) work->SetFixedContentDownloadPath(fixed_folder_);
  return work;
}

void SavesWork::Replace(Work work) {
  std::lock_guard lock(lock_);
  std::swap(work_, work);  // the old work is released after the lock
}

void SavesWork::Make() { Replace(Open(0)); }

void SavesWork::Close() { Replace(nullptr); }

SyncPlace SavesWork::Find() {
  const SyncPlace failed =
      session_.first_time ? SyncPlace::kListWorksBeforeGame : SyncPlace::kListWorksAfterGame;
  if (session_.HasPlayerLeft()) return failed;
  const WorkCaller caller = WorkCaller::Now(session_.game.user_id, session_.game.game_id);
  WorkListQuery query{.caller = caller, .max_works = 10};
  query.filter.types.PushBack(kOrvaSpaceWorkTypeGameSave);
  query.filter.creator_ids.PushBack(session_.game.user_id);
  AsyncQuerySpaceWorksResult works;
  const OrvaResult listed = SyncQuerySpaceWorks(query, &works);
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::OnReceiveQuerySpaceWorksResult]result="
           "{}, size:{}",
           static_cast<uint32_t>(listed), works.descriptors.count());
  session_.ReportQuality(StorageReport::kWorksListed, static_cast<uint32_t>(listed));
  if (listed != kSuccess) return failed;
  if (works.descriptors.empty()) return SyncPlace::kNone;

  // Up to ten works are asked for, but the first one listed is taken. `work_` is exchanged at the
  // very end, so an empty list or a failure leaves it as it was.
  const OrvaSpaceWorkID id = works.descriptors[0].id;
  Work work = Open(id);
  if (!work) return SyncPlace::kOpenWork;
  RemoveMetadataCache(session_.game.user_id, id);  // another machine may have just uploaded
  UpdateMetaInternalOptions options;
  options.with_detail = options.query_item = true;
  const OrvaResult fetched = work->UpdateMetadataTask(caller, "", options, nullptr, nullptr);
  session_.ReportQuality(StorageReport::kRecordFetched, static_cast<uint32_t>(fetched));
  if (fetched != kSuccess) {
    return ORVA_FAIL(SyncPlace::kFetchRecord,
                     "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::OnReceiveUpdateMetadataResult]"
                     " failed.result={}",
                     static_cast<uint32_t>(fetched));
  }
  Replace(std::move(work));
  return SyncPlace::kNone;
}

void SavesWork::Reopen() {
  // An id of 0 means that there is no record from the servers to carry over, so a new work will
  // do.
  if (id() == 0) return Make();
  // This keeps the record that the last check has used: the player's decision is based on it.
  ::orva::SpaceWorkItem item = work_->GetItem();
  item.set_type(::orva::SPACE_WORK_TYPE_GAME_SAVE);  // missing after a first upload that broke off
  // This marks the version as set, even if it is 0. Only then does an upload compare it with the
  // version on the servers (works/upload_run.cpp), and refuse to replace newer saves.
  item.set_version_id(item.version_id());
  Work work = Open(id());
  work->LoadItem(item);
  Replace(std::move(work));
}

// ---- Transfers ---------------------------------------------------------------------------------

std::optional<SavesWork::Transferred> SavesWork::Transfer(Direction direction,
                                                          const char* user_data) {
  {
    // An answer left from the last transfer would end the wait in Carry at once. It must go before
    // StartSync, since the new one may arrive before the wait begins.
    std::lock_guard lock(lock_);
    answer_.reset();
    is_canceled_ = false;
  }
  direction_ = direction;
  // A transfer that may not even begin yields the default outcome, kFailure with `has_started`
  // true. The caller sees a failure, not a cancellation.
  const auto transferred = MustEnd(direction) ? Transferred() : Carry(direction, user_data);
  direction_ = Direction::kNone;
  if (transferred && transferred->result == kSuccess && direction != Direction::kNone) {
    session_.FireSyncProgress(100, 0);
  }
  return transferred;
}

std::optional<SavesWork::Transferred> SavesWork::Carry(Direction direction, const char* user_data) {
  const OrvaResult started = work_->StartSync(user_data);
  if (started != kSuccess) return Transferred{.result = started, .has_started = false};
  // The player may have left, or the game started, between the check in Transfer and StartSync.
  if (MustEnd(direction)) work_->CancelSync();
  const WaitsForOthers mark;
  LeftTime left_time;
  std::unique_lock lock(lock_);
  while (!answered_.wait_for(lock, LibraryStop(), std::chrono::milliseconds(500),
                             [this] { return answer_.has_value(); })) {
    if (IsStopping()) return std::nullopt;
    // OnOrvaEvent and Cancel need this lock, so it is not held while the work is asked for its
    // progress.
    lock.unlock();
    if (MustEnd(direction)) work_->CancelSync();
    if (direction != Direction::kNone) FireEstimate(&left_time);
    lock.lock();
  }
  // A transfer that succeeded in spite of Cancel counts as done. One ended through MustEnd or
  // EndDownload leaves `is_canceled_` false, so its failure is returned as a result.
  if (is_canceled_ && answer_->result != kSuccess) return std::nullopt;
  return answer_;
}

// A running game stops downloads but not uploads; a player who has left stops both, and a first
// upload too.
bool SavesWork::MustEnd(Direction direction) const {
  return session_.HasPlayerLeft() ||
         (direction == Direction::kDownload && session_.IsGameRunning());
}

void SavesWork::FireEstimate(LeftTime* left_time) const {
  OrvaSpaceWorkSyncProgress progress;
  if (work_->GetSyncProgress(&progress) != kSuccess) return;
  const auto seconds = left_time->Estimate(progress, work_->GetLastProgressTick(),
                                           static_cast<uint32_t>(platform::TickCount()));
  if (seconds) {
    // The fraction is cut to whole percent: 0.999 becomes 99.
    session_.FireSyncProgress(static_cast<uint32_t>(progress.progress * 100), *seconds);
  }
}

void SavesWork::OnOrvaEvent(uint32_t /*event_id*/, EventBase* event) {
  const auto& result = static_cast<const SWInternalRemoteStorageSyncResult&>(*event);
  std::lock_guard lock(lock_);
  // Results of other work objects arrive here too, perhaps from one that Replace has since
  // exchanged. They must not end this wait.
  if (result.space_work != work_.get()) return;
  answer_ = {result.result, result.restore_status};
  answered_.notify_all();
}

// ---- Calls from other threads ------------------------------------------------------------------

bool SavesWork::IsOnServers() {
  std::lock_guard lock(lock_);
  return id() != 0;
}

// `on_canceled` runs with `lock_` held. Carry needs that lock to go on, which keeps the run from
// noticing first. The callback must therefore not call Cancel, EndDownload or IsOnServers, which
// would lock the same mutex again.
void SavesWork::Cancel(const std::function<void(Direction)>& on_canceled) {
  const Direction direction = direction_;
  std::lock_guard lock(lock_);
  if (!work_) {
    ORVA_LOG(kError, "[OrvaRemoteStorageImpl::CancelSync]space_work_ == NULL");
    return;
  }
  if (work_->CancelSync() != kSuccess) return;  // the transfer has ended, or is cancelled already
  is_canceled_ = true;
  on_canceled(direction);
}

// Cancels at once instead of leaving it to the next check in Carry, up to 500 ms later.
void SavesWork::EndDownload() {
  if (direction_ != Direction::kDownload) return;
  std::lock_guard lock(lock_);
  if (work_) work_->CancelSync();
}

}  // namespace pelmo
