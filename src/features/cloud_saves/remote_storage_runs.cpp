// What a synchroniser does on its worker, step by step.
#include <algorithm>
#include <utility>

#include "base/common.h"
#include "base/log.h"
#include "cloud_saves/identity_files.h"
#include "cloud_saves/remote_storage.h"
#include "cloud_saves/sync_decisions.h"
#include "platform/clock.h"
#include "storage/storage_helper.h"
#include "tasks/task.h"
#include "work_content/installed_content.h"
#include "work_records/work_records.h"
#include "works/user_space.h"
#include "works/work_list.h"

namespace pelmo {
namespace {

constexpr const char* kWorkName = "orva_remote_storage_user_mod";

std::string LocalFolderOf(SpaceWork& work) {
  OrvaBaseString folder;
  return work.GetWorkLocalFolder(&folder) == kSuccess ? folder.text() : "";
}

std::string BackupOf(SpaceWork& work) { return GetContentBackupPath(work.GetPaths().formal); }

}  // namespace

// ---- The work ----------------------------------------------------------------------------------

bool OrvaRemoteStorageImpl::FindWork() {
  if (HasPlayerLeft()) return false;
  WorkListQuery query{.caller = WorkCaller::Now(game_info_.user_id, game_info_.game_id),
                      .max_works = 10};
  query.filter.types.PushBack(kOrvaSpaceWorkTypeGameSave);
  query.filter.creator_ids.PushBack(game_info_.user_id);
  AsyncQuerySpaceWorksResult works;
  const OrvaResult result = SyncQuerySpaceWorks(query, &works);
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::OnReceiveQuerySpaceWorksResult]result="
           "{}, size:{}",
           static_cast<uint32_t>(result), works.descriptors.count());
  ReportQuality(12, static_cast<uint32_t>(result), 0);
  if (result != kSuccess) return false;
  return works.descriptors.empty() || OpenWork(works.descriptors[0].id);
}

bool OrvaRemoteStorageImpl::OpenWork(OrvaSpaceWorkID id) {
  UserSpaceRequiredDatas who;
  who.orva_id = game_info_.user_id;
  who.game_id = game_info_.game_id;
  who.userdata_path = saves_->storage_root();
  Work work(UserSpaceBaseHelperImpl::Instance().OpenSpaceWork(who, id, kOrvaSpaceWorkTypeGameSave));
  if (!work) return false;
  if (saves_->is_fixed()) work->SetFixedContentDownloadPath(saves_->fixed_folder());
  // Another machine may have uploaded a moment ago.
  RemoveMetadataCache(game_info_.user_id, id);
  UpdateMetaInternalOptions options;
  options.with_detail = options.query_item = true;
  const OrvaResult result = work->UpdateMetadataTask(
      WorkCaller::Now(game_info_.user_id, game_info_.game_id), "", options, nullptr, nullptr);
  ReportQuality(14, static_cast<uint32_t>(result), 0);
  if (result != kSuccess) {
    return ORVA_FAIL(false,
                     "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::OnReceiveUpdateMetadataResult]"
                     " failed.result={}",
                     static_cast<uint32_t>(result));
  }
  std::lock_guard lock(work_lock_);
  space_work_ = std::move(work);
  return true;
}

void OrvaRemoteStorageImpl::MakeWork() {
  UserSpaceRequiredDatas who;
  who.orva_id = game_info_.user_id;
  who.game_id = game_info_.game_id;
  who.userdata_path = saves_->storage_root();
  Work work(static_cast<SpaceWork*>(
      UserSpaceBaseHelperImpl::Instance().CreateSpaceWork(who, kOrvaSpaceWorkTypeGameSave)));
  if (saves_->is_fixed()) work->SetFixedContentDownloadPath(saves_->fixed_folder());
  std::lock_guard lock(work_lock_);
  space_work_ = std::move(work);
}

bool OrvaRemoteStorageImpl::ReopenWork() {
  if (!space_work_) return false;
  const OrvaSpaceWorkID id = space_work_->GetSpaceWorkID();
  if (id == 0) {
    MakeWork();
    return true;
  }
  // What was known when the player decided still counts: an upload looks whether it is so.
  ::orva::SpaceWorkItem item = space_work_->GetItem();
  item.set_type(::orva::SPACE_WORK_TYPE_GAME_SAVE);  // a first upload that broke off leaves none
  item.set_version_id(item.version_id());
  UserSpaceRequiredDatas who;
  who.orva_id = game_info_.user_id;
  who.game_id = game_info_.game_id;
  who.userdata_path = saves_->storage_root();
  Work work(UserSpaceBaseHelperImpl::Instance().OpenSpaceWork(who, id, kOrvaSpaceWorkTypeGameSave));
  if (saves_->is_fixed()) work->SetFixedContentDownloadPath(saves_->fixed_folder());
  work->LoadItem(item);
  std::lock_guard lock(work_lock_);
  space_work_ = std::move(work);
  return true;
}

/// From now on the game finds its saves in the work's folder.
void OrvaRemoteStorageImpl::UseWork() {
  const OrvaSpaceWorkID id = space_work_->GetSpaceWorkID();
  if (saves_->is_fixed() || id == 0) return;
  saves_->UseWorkFolder(LocalFolderOf(*space_work_));
  KeepStorageID(id);
}

// ---- Is there something to do? -----------------------------------------------------------------

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::CheckStatus() {
  if (saves_->is_fixed() && Common::Trim(saves_->fixed_folder()).empty()) {
    return StatusCheckEvent(kSDKErrorSyncError);
  }
  if (!first_time_) {
    if (space_work_) {
      return StatusCheckEvent(IsGameElsewhere() ? uint32_t{kSDKErrorSyncError} : CheckAtExit());
    }
    if (saves_->is_fixed() && !Common::DirectoryExists(saves_->fixed_folder())) {
      return StatusCheckEvent(0);
    }
  } else {
    last_result_ = 0;
    std::lock_guard lock(work_lock_);
    space_work_.reset();
  }
  if (first_time_ && !IsGameRunning()) TakeSavesBack();
  ReportQuality(first_time_ ? 22 : 23, 0, game_info_.use_fixed_path);
  if (!FindWork()) {
    if (first_time_) UseLocalWork();
    return StatusCheckEvent(kSDKErrorSyncError);
  }
  if (IsGameElsewhere()) {
    std::lock_guard lock(work_lock_);
    space_work_.reset();  // to be looked for again after the game
    return StatusCheckEvent(kSDKErrorSyncError);
  }
  return StatusCheckEvent(space_work_ ? DecideWithWork() : DecideWithoutWork());
}

void OrvaRemoteStorageImpl::UseLocalWork() {
  if (saves_->is_fixed() && !IsGameRunning()) TakeFixedFolder(false);
  const OrvaSpaceWorkID id = saves_->FindLocalWork();
  KeepStorageID(id);
  if (id == 0) return;
  const WorkPaths paths = GenerateLocalPath(saves_->storage_root(), id, "");
  FinishReplacementIfUnclaimed(id, paths);
  saves_->UseWorkFolder(paths.formal.content_dir);
  saves_->KeepUnsharedSaves(GetContentBackupPath(paths.formal), false);
}

std::optional<FixedFolder> OrvaRemoteStorageImpl::GetFixedFolder() const {
  if (!saves_->is_fixed()) return std::nullopt;
  return FixedFolder{
      .owner = GetFixedContentUser(saves_->fixed_folder(), game_info_.game_id).value_or(0),
      .player = game_info_.user_id,
      .is_unchanged = space_work_ && space_work_->IsLocalContentNotChanged()};
}

/// The owner's name changes while no saves are there: so they are never taken for somebody else's.
bool OrvaRemoteStorageImpl::TakeFixedFolder(bool with_saves) {
  const auto folder = GetFixedFolder();
  if (!folder) return true;
  if (folder->is_anothers() && !saves_->SetSavesAsideOf(folder->owner, with_saves)) return false;
  return SaveFixedContentUser(saves_->fixed_folder(), game_info_.game_id, game_info_.user_id);
}

void OrvaRemoteStorageImpl::TakeSavesBack() {
  const auto folder = GetFixedFolder();
  if (!folder) return;
  const bool has_saves_aside = saves_->HasSavesAsideOf(folder->player);
  if (folder->owner != 0 && !has_saves_aside) return;
  if (TakeFixedFolder(false) && has_saves_aside) saves_->TakeSavesBackOf(folder->player);
}

uint32_t OrvaRemoteStorageImpl::DecideWithWork() {
  // Its saves may lie under the number of a work that is gone.
  const OrvaSpaceWorkID local = AnalyzeSpaceworkIdFromPath(saves_->storage_root());
  if (local != 0 && local != space_work_->GetSpaceWorkID() &&
      HasSaves(saves_->storage_root(), local)) {
    saves_->BringBackSavesOf(local);
  }
  UseWork();
  saves_->KeepUnsharedSaves(BackupOf(*space_work_), false);  // a download may have been cut off
  const uint64_t server_size = space_work_->GetWorkFileSize();
  if (server_size == 0) saves_->CutFilesFromStorageToSpaceWork();
  if (!saves_->IsReadable()) return kSDKErrorSyncError;
  const uint32_t status = saves_->CheckFilesStatusOfFolder(server_size);
  if (server_size == 0) {  // his first upload broke off
    const auto folder = GetFixedFolder();
    if (folder && folder->is_anothers()) return kSDKErrorNotSamePlayer;
    return status == kSDKErrorSyncNeedDownload ? 0 : status;
  }
  OrvaBaseString local_version, server_version;
  space_work_->GetLocalVersion(&local_version);
  space_work_->GetVersion(&server_version);
  const uint32_t code = CompareVersion(
      {local_version.text(), server_version.text(), server_size, status}, GetFixedFolder());
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::CompareVersion] local_version:{}, "
           "server_version:{}, file_size:{}error_code:{}, use_fixed_path:{}",
           local_version.text(), server_version.text(), server_size, code,
           game_info_.use_fixed_path);
  ReportQuality(27, 0, code);
  return code;
}

uint32_t OrvaRemoteStorageImpl::DecideWithoutWork() {
  const OrvaSpaceWorkID local = AnalyzeSpaceworkIdFromPath(saves_->storage_root());
  if (local != 0 && HasSaves(saves_->storage_root(), local)) saves_->BringBackSavesOf(local);
  saves_->UseWorkFolder("");
  KeepStorageID(0);
  const uint32_t status = saves_->CheckFilesStatusOfFolder(0);
  MakeWork();
  const auto folder = GetFixedFolder();
  if (folder && folder->is_anothers()) return kSDKErrorNotSamePlayer;
  const bool waits = status == kSDKErrorSyncNeedUpload || status == kSDKErrorSyncConflict;
  return waits ? status : FirstUpload();
}

uint32_t OrvaRemoteStorageImpl::FirstUpload() {
  const LocalSaves::FileStates before = saves_->GetFileStates();
  if (saves_->is_fixed()) {
    space_work_->SetContentFromFolder(saves_->fixed_folder());
  } else {
    Common::CreateDirectoryRecursively(saves_->storage_root());
    GiveContent();
  }
  space_work_->SetVersion("1.0.0.1");
  const char* user_data =
      first_time_ ? "first_upload_remote_storage" : "first_upload_remote_storage_game_exit";
  const auto transferred = Transfer(Direction::kNone, user_data);
  const bool succeeded = transferred && transferred->result == kSuccess;
  ReportQuality(first_time_ ? 13 : 17,
                static_cast<uint32_t>(transferred ? transferred->result : kFailure), 0);
  if (!succeeded) return kSDKErrorSyncError;
  exit_remap_ = true;
  TakeOverUploaded(before);
  return 0;
}

uint32_t OrvaRemoteStorageImpl::CheckAtExit() {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::BeginSynchronizeWhenGameExit] Call");
  uint32_t check = saves_->CheckFilesStatusOfFolder(0);
  if (saves_->is_fixed()) {
    OrvaBaseString local_version, server_version;
    space_work_->GetLocalVersion(&local_version);
    space_work_->GetVersion(&server_version);
    check = CompareVersion(
        {local_version.text(), server_version.text(), space_work_->GetWorkFileSize(), check},
        GetFixedFolder());
  }
  const bool is_new = std::exchange(exit_remap_, false);
  const bool is_cloud_empty = is_new || space_work_->GetWorkFileSize() == 0;
  if (is_new && check == kSDKErrorSyncConflict) check = kSDKErrorSyncNeedUpload;
  if (is_cloud_empty && check == kSDKErrorSyncNeedDownload) check = 0;
  return DecideAtExit(check, last_result_);
}

// ---- Transfers ---------------------------------------------------------------------------------

std::optional<OrvaRemoteStorageImpl::Transferred> OrvaRemoteStorageImpl::Transfer(
    Direction direction, const char* user_data) {
  {
    std::lock_guard lock(answer_lock_);
    answer_.reset();
  }
  direction_ = direction;
  transfer_start_tick_ = static_cast<uint32_t>(platform::TickCount());
  if (MustEnd(direction)) return Transferred();
  const OrvaResult started = space_work_->StartSync(user_data);
  if (started != kSuccess) return Transferred{started, 0};
  if (MustEnd(direction)) space_work_->CancelSync();
  const WaitsForOthers mark;
  uint64_t left_time = 0;
  std::unique_lock lock(answer_lock_);
  while (!answered_.wait_for(lock, LibraryStop(), std::chrono::milliseconds(500),
                             [this] { return answer_.has_value(); })) {
    if (IsStopping()) return std::nullopt;
    lock.unlock();
    if (MustEnd(direction)) space_work_->CancelSync();
    if (direction != Direction::kNone) FireEstimate(&left_time);
    lock.lock();
  }
  const Transferred transferred = *answer_;
  lock.unlock();
  direction_ = Direction::kNone;
  if (transferred.result != kSuccess && is_canceled_.exchange(false)) return std::nullopt;
  if (transferred.result == kSuccess && direction != Direction::kNone) FireSyncProgress(100, 0);
  return transferred;
}

bool OrvaRemoteStorageImpl::MustEnd(Direction direction) const {
  return HasPlayerLeft() || (direction == Direction::kDownload && IsGameRunning());
}

void OrvaRemoteStorageImpl::FireEstimate(uint64_t* last_left_time) {
  constexpr float kLeast = 0.001f;
  OrvaSpaceWorkSyncProgress progress;
  if (space_work_->GetSyncProgress(&progress) != kSuccess || progress.finished_bytes == 0 ||
      progress.state == kOrvaSpaceWorkSyncStateIdle || progress.progress <= kLeast) {
    return;
  }
  const uint32_t elapsed = static_cast<uint32_t>(platform::TickCount()) - transfer_start_tick_;
  const uint64_t left = std::max<uint64_t>(1, (progress.total_bytes - progress.finished_bytes) *
                                                  elapsed / progress.finished_bytes / 1000);
  const uint64_t shown = *last_left_time == 0 ? left : (left + *last_left_time) / 2;
  *last_left_time = left;
  FireSyncProgress(static_cast<uint32_t>(progress.progress * 100), static_cast<uint32_t>(shown));
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::Download() {
  const auto folder = GetFixedFolder();
  const bool makes_room = folder && folder->is_anothers();
  if (!ReopenWork() || !TakeFixedFolder(false) ||
      (space_work_->GetSpaceWorkID() == 0 && !makes_room)) {
    ReportQuality(18, 18, 0);
    return DownFileEvent(kSDKErrorDownloadFailed);
  }
  const bool has_saves =
      space_work_->GetSpaceWorkID() != 0 && (!makes_room || space_work_->GetWorkFileSize() != 0);
  if (!has_saves) return DownFileEvent(0);
  UseWork();
  ReportQuality(20, 0, 0);
  const auto transferred = Transfer(Direction::kDownload, "download_remote_storage");
  if (!transferred) return nullptr;
  ReportQuality(16, static_cast<uint32_t>(transferred->result), 0);
  if (transferred->result == kSuccess) {
    saves_->SetStorageFilesAside();
    saves_->KeepUnsharedSaves(BackupOf(*space_work_), true);
    saves_->SetFilesToNormal(saves_->GetFileStates(), 0);
    return DownFileEvent(0);
  }
  ReportQuality(18, 21, transferred->restore_status);
  const bool is_content_error = transferred->restore_status >= kBackupNotTested;
  return DownFileEvent(is_content_error ? kSDKErrorDownloadContentError : kSDKErrorDownloadFailed);
}

void OrvaRemoteStorageImpl::GiveContent() {
  space_work_->SetName(kWorkName);
  space_work_->SetShareLevel(kOrvaSpaceWorkShareLevelPrivate);
  if (saves_->is_fixed()) {
    space_work_->SetContentFromFolder(saves_->fixed_folder());
    return;
  }
  OrvaArray<OrvaBaseString> paths;
  for (const std::string& path : saves_->FilesToUpload()) paths.PushBack(path);
  space_work_->SetContentFileList(saves_->ContentRoot(), paths);
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::Upload() {
  if (saves_->GetNeedUploadFilesSize() > game_info_.total_quota) {
    return UploadFileEvent(kSDKErrorUploadTooBig);
  }
  if (!ReopenWork() || IsGameElsewhere()) {
    ReportQuality(18, 23, 0);
    return UploadFileEvent(kSDKErrorUploadFailed);
  }
  if (!Common::DirectoryExists(saves_->ContentRoot())) return UploadFileEvent(0);
  if (!TakeFixedFolder(true)) return UploadFileEvent(kSDKErrorUploadFailed);
  UseWork();
  saves_->CutFilesFromStorageToSpaceWork();
  platform::DeleteFile(GameCrashIdentifyPath(saves_->storage_root(), game_info_.game_id));

  const LocalSaves::FileStates before = saves_->GetFileStates();
  GiveContent();
  OrvaBaseString version;
  space_work_->GetVersion(&version);
  space_work_->SetVersion(RaiseVersion(version.text()));
  ReportQuality(21, 0, 0);
  const auto transferred = Transfer(Direction::kUpload, "upload_remote_storage");
  if (!transferred) return nullptr;
  ReportQuality(15, static_cast<uint32_t>(transferred->result), 0);
  if (transferred->result != kSuccess) {
    ReportQuality(18, 27, static_cast<uint32_t>(transferred->result));
    return UploadFileEvent(kSDKErrorUploadFailed);
  }
  TakeOverUploaded(before);
  return UploadFileEvent(0);
}

void OrvaRemoteStorageImpl::TakeOverUploaded(const LocalSaves::FileStates& before) {
  // It has started meanwhile. Its saves move after it, before the next transfer.
  if (IsGameElsewhere()) return saves_->SetFilesToNormal(before, 0);
  const bool was_new = saves_->ContentRoot() == saves_->storage_root() + '\\';
  UseWork();
  if (was_new) saves_->CutFilesFromStorageToSpaceWork();
  const auto description = platform::GetFileInfo(space_work_->GetPaths().formal.desc_file);
  saves_->SetFilesToNormal(before, description ? description->write_time : 0);
}

// ---- Older versions ----------------------------------------------------------------------------

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::ListVersions() {
  if ((!space_work_ || space_work_->GetSpaceWorkID() == 0) && !FindWork()) {
    return ListRecentVersionResult(kFailure, {});
  }
  std::vector<SpaceWorkVersionInfo> versions;
  if (!space_work_ || space_work_->GetSpaceWorkID() == 0) {
    return ListRecentVersionResult(kSuccess, {});
  }
  const OrvaResult result =
      SyncQuerySpaceWorkVersions(WorkCaller::Now(game_info_.user_id, game_info_.game_id),
                                 space_work_->GetSpaceWorkID(), &versions);
  return ListRecentVersionResult(result, versions);
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::Revert(const SpaceWorkVersionInfo& version) {
  ReopenWork();
  UseWork();
  if (!TakeFixedFolder(false) || !space_work_->SetDownloadHistoryVersion(version)) {
    return SyncSpecifiedVersionResult(version.version_id, kFailure);
  }
  const auto transferred =
      Transfer(Direction::kDownload, "remote_storage_query_user_space_for_specified_version");
  space_work_->ResetDownloadHistoryVersion();
  if (!transferred) return nullptr;
  ReportQuality(16, static_cast<uint32_t>(transferred->result), 0);
  // Else the next start would bring the newest version back unasked.
  if (transferred->result == kSuccess) {
    saves_->KeepUnsharedSaves(BackupOf(*space_work_), true);
    saves_->SetFilesModified();
  }
  return SyncSpecifiedVersionResult(version.version_id,
                                    transferred->result == kSuccess ? kSuccess : kFailure);
}

}  // namespace pelmo
