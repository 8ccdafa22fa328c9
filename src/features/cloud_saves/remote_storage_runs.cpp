// What a synchroniser does on its worker, step by step.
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
#include "work_content/local_content.h"
#include "work_records/work_records.h"
#include "works/user_space.h"
#include "works/work_list.h"

namespace pelmo {
namespace {

// Carries out the runs on the worker: each method blocks until the library has answered and
// returns the event for the game. A check finds or makes the player's work, points the saves at
// its folder and compares both sides; a download, upload or revert then uses the work that the
// check left in `space_work_`. All content travels through `Transfer`, which waits for `answer_`
// and watches for reasons to end early. `work_lock_` is held only while the work is exchanged,
// never during a request. A run that was cancelled returns a null event.
constexpr const char* kWorkName = "orva_remote_storage_user_mod";

// Empty if the work can't tell its folder.
std::string LocalFolderOf(SpaceWork& work) {
  OrvaBaseString folder;
  return work.GetWorkLocalFolder(&folder) == kSuccess ? folder.text() : "";
}

/// Else the game has made or removed saves since.
bool HasUploadedDescription(const SpaceWorkLocalPaths& formal) {
  ContentDescription uploaded;
  ParseDescriptionJsonFile(formal.desc_file, &uploaded);
  // Leaves only the entry of the description itself, so that the saves aren't compared: one that
  // was merely rewritten makes no difference here.
  std::erase_if(uploaded.files,
                [](const auto& file) { return file.first != "files_description.json"; });
  return CheckLocalContent(uploaded.files, formal.content_dir);
}

std::string BackupOf(SpaceWork& work) { return GetContentBackupPath(work.GetPaths().formal); }

}  // namespace

// ---- The work ----------------------------------------------------------------------------------

uint32_t OrvaRemoteStorageImpl::FindWork() {
  // The search returns 0 on success, otherwise a number that ends up as the step in a quality
  // report. Success includes finding nothing, and `space_work_` then stays as it was, so a caller
  // that wants to tell the cases apart must have reset it.
  const uint32_t failed = first_time_ ? 11 : 12;
  if (HasPlayerLeft()) return failed;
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
  if (result != kSuccess) return failed;
  // Up to ten works may come back, but just the first is opened.
  return works.descriptors.empty() ? 0 : OpenWork(works.descriptors[0].id);
}

uint32_t OrvaRemoteStorageImpl::OpenWork(OrvaSpaceWorkID id) {
  UserSpaceRequiredDatas who;
  who.orva_id = game_info_.user_id;
  who.game_id = game_info_.game_id;
  who.userdata_path = saves_->storage_root();
  Work work(UserSpaceBaseHelperImpl::Instance().OpenSpaceWork(who, id, kOrvaSpaceWorkTypeGameSave));
  // Neither this failure nor the one below touches `space_work_`: a work is put there only with
  // fresh metadata.
  if (!work) return 6;
  // The fixed folder belongs to the object and not to the work on the server, so each newly made
  // object must be told again.
  if (saves_->is_fixed()) work->SetFixedContentDownloadPath(saves_->fixed_folder());
  // Another machine may have uploaded a moment ago.
  RemoveMetadataCache(game_info_.user_id, id);
  UpdateMetaInternalOptions options;
  options.with_detail = options.query_item = true;
  const OrvaResult result = work->UpdateMetadataTask(
      WorkCaller::Now(game_info_.user_id, game_info_.game_id), "", options, nullptr, nullptr);
  ReportQuality(14, static_cast<uint32_t>(result), 0);
  if (result != kSuccess) {
    return ORVA_FAIL(uint32_t{14},
                     "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::OnReceiveUpdateMetadataResult]"
                     " failed.result={}",
                     static_cast<uint32_t>(result));
  }
  // Taken only after the slow request, so that another thread that needs the work needn't wait for
  // the network.
  std::lock_guard lock(work_lock_);
  space_work_ = std::move(work);
  return 0;
}

// Makes a work that has no number yet; `ReopenWork` replaces such a work by another new one.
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

// Gives each transfer a fresh object for the same work. False only if no check has left a work,
// and then nothing is changed.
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
  // `OpenWork` asks the server for the metadata; here the copy from the old object is loaded
  // instead. Asking again would hide an upload that another machine made after the decision.
  work->LoadItem(item);
  std::lock_guard lock(work_lock_);
  space_work_ = std::move(work);
  return true;
}

/// From now on the game finds its saves in the work's folder.
void OrvaRemoteStorageImpl::UseWork() {
  // Needs a work. A fixed folder stays where the game expects it, and a work without a number has
  // no folder to move to.
  const OrvaSpaceWorkID id = space_work_->GetSpaceWorkID();
  if (saves_->is_fixed() || id == 0) return;
  saves_->UseWorkFolder(LocalFolderOf(*space_work_));
  KeepStorageID(id);
}

// ---- Is there something to do? -----------------------------------------------------------------

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::CheckStatus() {
  // A folder of nothing but blanks can't be searched, and must not pass for one without saves.
  if (saves_->is_fixed() && Common::Trim(saves_->fixed_folder()).empty()) {
    ReportQuality(18, 2, 0);
    return StatusCheckEvent(kSDKErrorSyncError);
  }
  // There are three ways on from here. A start forgets the last result and searches anew; an exit
  // with the work of an earlier check compares without a new search; an exit without one searches,
  // unless the fixed folder doesn't exist, when there is nothing to synchronise.
  if (first_time_) {
    last_result_ = 0;
  } else if (space_work_ && !is_only_listed_) {
    return StatusCheckEvent(IsGameElsewhere() ? uint32_t{kSDKErrorSyncError} : CheckAtExit());
  } else if (saves_->is_fixed() && !Common::DirectoryExists(saves_->fixed_folder())) {
    return StatusCheckEvent(0);
  }
  {
    std::lock_guard lock(work_lock_);
    // After a successful search, an empty pointer must mean that the server has no work. An old
    // object left here would be taken for a find.
    space_work_.reset();
  }
  is_only_listed_ = false;
  // Saves are moved only at the start and while the game isn't running, as it could have them
  // open.
  if (first_time_ && !IsGameRunning()) TakeSavesBack();
  ReportQuality(first_time_ ? 22 : 23, 0, game_info_.use_fixed_path);
  if (const uint32_t failed = FindWork(); failed != 0) {
    ReportQuality(18, failed, 0);
    // The check fails, but the game still gets the saves of this machine.
    if (first_time_) UseLocalWork();
    return StatusCheckEvent(kSDKErrorSyncError);
  }
  // Asked again after the search, which takes time in which the game may have been started.
  if (IsGameElsewhere()) {
    std::lock_guard lock(work_lock_);
    space_work_.reset();  // to be looked for again after the game
    return StatusCheckEvent(kSDKErrorSyncError);
  }
  return StatusCheckEvent(space_work_ ? DecideWithWork() : DecideWithoutWork());
}

// The way without a server: finds the work by its folder on the disk. If there is none, the number
// 0 is kept and the saves stay where they are.
void OrvaRemoteStorageImpl::UseLocalWork() {
  if (saves_->is_fixed() && !IsGameRunning()) TakeFixedFolder(false);
  const OrvaSpaceWorkID id = saves_->FindLocalWork();
  KeepStorageID(id);
  if (id == 0) return;
  const WorkPaths paths = GenerateLocalPath(saves_->storage_root(), id, "");
  // Comes before the folder is handed out, or the game could meet a half replaced one.
  FinishReplacementIfUnclaimed(id, paths);
  saves_->UseWorkFolder(paths.formal.content_dir);
  saves_->KeepUnsharedSaves(GetContentBackupPath(paths.formal), false);
}

// Nothing if the saves aren't in a fixed folder. An owner of 0 means that no name is noted there,
// and without a work the content counts as changed.
std::optional<FixedFolder> OrvaRemoteStorageImpl::GetFixedFolder() const {
  if (!saves_->is_fixed()) return std::nullopt;
  return FixedFolder{
      .owner = GetFixedContentUser(saves_->fixed_folder(), game_info_.game_id).value_or(0),
      .player = game_info_.user_id,
      .is_unchanged = space_work_ && space_work_->IsLocalContentNotChanged()};
}

/// The owner's name changes while no saves are there: so they are never taken for somebody else's.
bool OrvaRemoteStorageImpl::TakeFixedFolder(bool with_saves) {
  // If the other player's saves can't be set aside, his name stays and the caller must give up.
  // Without a fixed folder there is nothing to take, which counts as success.
  const auto folder = GetFixedFolder();
  if (!folder) return true;
  if (folder->is_anothers() && !saves_->SetSavesAsideOf(folder->owner, with_saves)) return false;
  return SaveFixedContentUser(saves_->fixed_folder(), game_info_.game_id, game_info_.user_id);
}

void OrvaRemoteStorageImpl::TakeSavesBack() {
  const auto folder = GetFixedFolder();
  if (!folder) return;
  const bool has_saves_aside = saves_->HasSavesAsideOf(folder->player);
  // If a name is noted and this player has nothing aside, all stays as it is. Without a name he
  // becomes the owner. Say 7 is noted and 9 plays with saves aside: those of 7 are set aside, 9 is
  // noted, and his own come back.
  if (folder->owner != 0 && !has_saves_aside) return;
  // The folder must be his first, or his saves would be mixed with those of the other player.
  if (TakeFixedFolder(false) && has_saves_aside) saves_->TakeSavesBackOf(folder->player);
}

uint32_t OrvaRemoteStorageImpl::CheckFiles(uint64_t server_size) {
  const uint32_t status = saves_->CheckFilesStatusOfFolder(server_size);
  if (!saves_->is_fixed() && status == kSDKErrorSyncConflict) ReportQuality(19, 0, 0);
  return status;
}

uint32_t OrvaRemoteStorageImpl::CompareVersions(uint32_t folder_status) {
  OrvaBaseString local, server;
  space_work_->GetLocalVersion(&local);
  space_work_->GetVersion(&server);
  const SaveVersions versions{local.text(), server.text(), space_work_->GetWorkFileSize(),
                              folder_status};
  const uint32_t code = CompareVersion(versions, GetFixedFolder());
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::CompareVersion] local_version:{}, "
           "server_version:{}, file_size:{}error_code:{}, use_fixed_path:{}",
           versions.local, versions.server, versions.server_size, code, game_info_.use_fixed_path);
  if (code == kSDKErrorSyncConflict && versions.local != versions.server) {
    const bool has_changed = !versions.local.empty() && folder_status == kSDKErrorSyncNeedUpload;
    ReportQuality(27, !has_changed ? 30 : saves_->is_fixed() ? 29 : 28, has_changed ? 0 : code);
  }
  return code;
}

uint32_t OrvaRemoteStorageImpl::DecideWithWork() {
  // Its saves may lie under the number of a work that is gone.
  const OrvaSpaceWorkID local = AnalyzeSpaceworkIdFromPath(saves_->storage_root());
  // If the folder belongs to work 12 but the server names 15, the saves of 12 are brought back
  // before the folder of 15 comes into use.
  if (local != 0 && local != space_work_->GetSpaceWorkID() &&
      HasSaves(saves_->storage_root(), local)) {
    saves_->BringBackSavesOf(local);
  }
  // Before all that follows, so that the saves are looked for in the work's folder.
  UseWork();
  saves_->KeepUnsharedSaves(BackupOf(*space_work_), false);  // a download may have been cut off
  const uint64_t server_size = space_work_->GetWorkFileSize();
  if (server_size == 0) saves_->CutFilesFromStorageToSpaceWork();
  if (!saves_->IsReadable()) {
    ReportQuality(18, 13, 0);
    return kSDKErrorSyncError;
  }
  const uint32_t status = CheckFiles(server_size);
  if (server_size == 0) {  // his first upload broke off
    const auto folder = GetFixedFolder();
    if (folder && folder->is_anothers()) return kSDKErrorNotSamePlayer;
    // An empty work has nothing to download, so that answer becomes 0. Others stand.
    return status == kSDKErrorSyncNeedDownload ? 0 : status;
  }
  return CompareVersions(status);
}

uint32_t OrvaRemoteStorageImpl::DecideWithoutWork() {
  const OrvaSpaceWorkID local = AnalyzeSpaceworkIdFromPath(saves_->storage_root());
  if (local != 0 && HasSaves(saves_->storage_root(), local)) saves_->BringBackSavesOf(local);
  saves_->UseWorkFolder("");
  KeepStorageID(0);
  const uint32_t status = saves_->CheckFilesStatusOfFolder(0);
  // Made even if the player has to decide first: the download or upload that he then chooses fails
  // without a work.
  MakeWork();
  const auto folder = GetFixedFolder();
  if (folder && folder->is_anothers()) return kSDKErrorNotSamePlayer;
  // With saves to upload or a conflict the game is asked. Otherwise the work is put on the server
  // at once, within the check.
  const bool waits = status == kSDKErrorSyncNeedUpload || status == kSDKErrorSyncConflict;
  return waits ? status : FirstUpload();
}

uint32_t OrvaRemoteStorageImpl::FirstUpload() {
  // Taken before the transfer, so that `TakeOverUploaded` gets the files as they were when it
  // began.
  const LocalSaves::FileStates before = saves_->GetFileStates();
  if (!saves_->is_fixed()) Common::CreateDirectoryRecursively(saves_->storage_root());
  GiveContent();
  space_work_->SetVersion("1.0.0.1");
  const char* user_data =
      first_time_ ? "first_upload_remote_storage" : "first_upload_remote_storage_game_exit";
  // Without a direction there are no progress events, and a game that starts doesn't end the
  // transfer.
  const auto transferred = Transfer(Direction::kNone, user_data);
  // A cancelled transfer counts as a plain failure here, since the check still owes the game an
  // event.
  const OrvaResult result = transferred ? transferred->result : kFailure;
  if (transferred && !transferred->has_started) {
    ReportQuality(18, first_time_ ? 9 : 10, 0);
    return ORVA_FAIL(kSDKErrorSyncError,
                     "[OrvaRemoteStorageImpl::OnReceiveQuerySpaceWorksResult];StartSync Failed");
  }
  ReportQuality(first_time_ ? 13 : 17, static_cast<uint32_t>(result), 0);
  if (result != kSuccess) {
    ReportQuality(18, first_time_ ? 15 : 16, 0);
    return ORVA_FAIL(kSDKErrorSyncError,
                     "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::OnReceiveSyncSpaceWorkResult] "
                     "First Upload failed.result={}",
                     static_cast<uint32_t>(result));
  }
  // Remembered for the next check at exit, which uses it up.
  exit_remap_ = true;
  TakeOverUploaded(before);
  return 0;
}

uint32_t OrvaRemoteStorageImpl::CheckAtExit() {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::BeginSynchronizeWhenGameExit] Call");
  uint32_t check = CheckFiles(0);
  if (saves_->is_fixed()) check = CompareVersions(check);
  // Holds for one exit only. After a first upload at the start the server has nothing from
  // elsewhere, so a conflict is just the game's new saves and becomes a need to upload; a need to
  // download becomes 0.
  const bool is_new = std::exchange(exit_remap_, false);
  const bool is_cloud_empty = is_new || space_work_->GetWorkFileSize() == 0;
  if (is_new && check == kSDKErrorSyncConflict) check = kSDKErrorSyncNeedUpload;
  if (is_cloud_empty && check == kSDKErrorSyncNeedDownload) check = 0;
  // The code of this session's latest check or transfer takes part, so it must not have been
  // overwritten before.
  return DecideAtExit(check, last_result_);
}

// ---- Transfers ---------------------------------------------------------------------------------

std::optional<OrvaRemoteStorageImpl::Transferred> OrvaRemoteStorageImpl::Transfer(
    Direction direction, const char* user_data) {
  {
    std::lock_guard lock(answer_lock_);
    // Must come before `StartSync`: the answer may arrive at any time after it, and a later reset
    // would lose it and leave the loop waiting.
    answer_.reset();
  }
  direction_ = direction;
  if (MustEnd(direction)) return Transferred();
  const OrvaResult started = space_work_->StartSync(user_data);
  if (started != kSuccess) return Transferred{.result = started, .has_started = false};
  // Catches a player who left or a game that started between the look above and the start of the
  // transfer.
  if (MustEnd(direction)) space_work_->CancelSync();
  const WaitsForOthers mark;
  LeftTime left_time;
  std::unique_lock lock(answer_lock_);
  // Wakes twice a second without an answer, to look for reasons to end and to tell the progress.
  // Ending early only asks for a cancel; the loop still waits for the answer.
  while (!answered_.wait_for(lock, LibraryStop(), std::chrono::milliseconds(500),
                             [this] { return answer_.has_value(); })) {
    if (IsStopping()) return std::nullopt;
    // Whoever brings the answer needs this lock, so it isn't held while the library or the game is
    // called.
    lock.unlock();
    if (MustEnd(direction)) space_work_->CancelSync();
    if (direction != Direction::kNone) FireEstimate(&left_time);
    lock.lock();
  }
  const Transferred transferred = *answer_;
  lock.unlock();
  direction_ = Direction::kNone;
  {
    std::lock_guard work(work_lock_);  // who cancels too late takes it back
    // Success wins over a cancel that came too late, and the saves are then taken over as usual.
    // Only a failure uses up the mark.
    if (transferred.result != kSuccess && is_canceled_.exchange(false)) return std::nullopt;
  }
  if (transferred.result == kSuccess && direction != Direction::kNone) FireSyncProgress(100, 0);
  return transferred;
}

// Only a download replaces files that the running game may use, so an upload goes on beside it.
bool OrvaRemoteStorageImpl::MustEnd(Direction direction) const {
  return HasPlayerLeft() || (direction == Direction::kDownload && IsGameRunning());
}

void OrvaRemoteStorageImpl::FireEstimate(LeftTime* left_time) {
  OrvaSpaceWorkSyncProgress progress;
  if (space_work_->GetSyncProgress(&progress) != kSuccess) return;
  const auto seconds = left_time->Estimate(progress, space_work_->GetLastProgressTick(),
                                           static_cast<uint32_t>(platform::TickCount()));
  // The library counts from 0 to 1 and the game in whole percent, so 0.427 is told as 42. Without
  // an estimate no event is fired.
  if (seconds) FireSyncProgress(static_cast<uint32_t>(progress.progress * 100), *seconds);
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::Download() {
  const auto folder = GetFixedFolder();
  // Must be found out before `TakeFixedFolder`, after which the folder is this player's own.
  const bool makes_room = folder && folder->is_anothers();
  if (!ReopenWork() || !TakeFixedFolder(false) ||
      (space_work_->GetSpaceWorkID() == 0 && !makes_room)) {
    ReportQuality(18, 18, 0);
    return ORVA_FAIL(DownFileEvent(kSDKErrorDownloadFailed),
                     "[OrvaRemoteStorageImpl::SynClientFromSvr] Failedspace_work_ == NULL");
  }
  // If the folder was another player's and the server has nothing for this one, setting those
  // saves aside was the whole task: the run ends with 0 and no transfer.
  const bool has_saves =
      space_work_->GetSpaceWorkID() != 0 && (!makes_room || space_work_->GetWorkFileSize() != 0);
  if (!has_saves) return DownFileEvent(0);
  UseWork();
  ReportQuality(20, 0, 0);
  const auto transferred = Transfer(Direction::kDownload, "download_remote_storage");
  if (!transferred) return nullptr;
  if (!transferred->has_started) {
    ReportQuality(18, 19, 0);
    return ORVA_FAIL(DownFileEvent(kSDKErrorDownloadFailed),
                     "[OrvaRemoteStorageImpl::SynClientFromSvr] StartSyncfailed");
  }
  ReportQuality(16, static_cast<uint32_t>(transferred->result), 0);
  // The saves kept in the backup and in the storage folder are looked through before the storage
  // files are set aside. The states of the files are read last, when none of these steps moves
  // them any more.
  if (transferred->result == kSuccess) {
    saves_->RemoveOtherSpellings();
    saves_->KeepUnsharedSaves(BackupOf(*space_work_), true);
    saves_->KeepUnsharedSaves(saves_->storage_root() + '\\', true);
    saves_->SetStorageFilesAside();
    saves_->ForgetSavesOfOthers();
    saves_->SetFilesToNormal(saves_->GetFileStates(), 0, true);
    return DownFileEvent(0);
  }
  ReportQuality(18, 21, transferred->restore_status);
  ORVA_LOG(kError,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::OnReceiveSyncSpaceWorkResult] Download "
           "failed.result={}",
           static_cast<uint32_t>(transferred->result));
  // From this status on, the failure is told as one of the content, and the event then also names
  // the backup.
  const bool is_content_error = transferred->restore_status >= kBackupNotTested;
  return DownFileEvent(is_content_error ? kSDKErrorDownloadContentError : kSDKErrorDownloadFailed);
}

// Must follow any move of the saves, as it lists the files where they lie now. A fixed folder is
// given as a whole, else the chosen files with their root.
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
  // Looked at before anything is changed. Saves of exactly the quota still pass.
  if (saves_->GetNeedUploadFilesSize() > game_info_.total_quota) {
    return ORVA_FAIL(UploadFileEvent(kSDKErrorUploadTooBig),
                     "[OrvaRemoteStorageImpl::SynSvrFromClient]SynSvrFromClient;upload filesbigger "
                     "than quota");
  }
  if (!ReopenWork() || IsGameElsewhere()) {
    ReportQuality(18, 23, 0);
    return ORVA_FAIL(UploadFileEvent(kSDKErrorUploadFailed),
                     "[OrvaRemoteStorageImpl::SynSvrFromClient] space_work_ == NULL");
  }
  if (!Common::DirectoryExists(saves_->ContentRoot())) {
    // There are no saves, or they lie behind a link to a disk that is not plugged in.
    const bool is_link = platform::GetFileInfo(saves_->ContentRoot()).has_value();
    // Without saves there is nothing to do, which is a success. With an unreachable disk a success
    // would tell the player that his saves are on the server.
    return UploadFileEvent(is_link ? uint32_t{kSDKErrorUploadFailed} : 0);
  }
  if (!TakeFixedFolder(true)) return UploadFileEvent(kSDKErrorUploadFailed);
  UseWork();
  // Before the files are listed, or saves still in the storage folder would be missing from the
  // upload.
  saves_->CutFilesFromStorageToSpaceWork();
  // The player has decided for these saves, so the next check must not tell the same crash.
  platform::DeleteFile(GameCrashIdentifyPath(saves_->storage_root(), game_info_.game_id));

  const LocalSaves::FileStates before = saves_->GetFileStates();
  GiveContent();
  OrvaBaseString version;
  space_work_->GetVersion(&version);
  // Set on the new object before the transfer, so that the content goes up with a higher version
  // than the one last known.
  space_work_->SetVersion(RaiseVersion(version.text()));
  ReportQuality(21, 0, 0);
  const auto transferred = Transfer(Direction::kUpload, "upload_remote_storage");
  if (!transferred) return nullptr;
  if (!transferred->has_started) {
    ReportQuality(18, 26, 0);
    return ORVA_FAIL(UploadFileEvent(kSDKErrorUploadFailed),
                     "[OrvaRemoteStorageImpl::UploadRemoteStorage];StartSync Failed");
  }
  const auto result = static_cast<uint32_t>(transferred->result);
  ReportQuality(15, result, 0);
  if (result != 0) {
    ReportQuality(18, 27, result);
    return ORVA_FAIL(UploadFileEvent(kSDKErrorUploadFailed),
                     "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::OnReceiveSyncSpaceWorkResult] "
                     "Upload failed.result={}",
                     result);
  }
  TakeOverUploaded(before);
  return UploadFileEvent(0);
}

void OrvaRemoteStorageImpl::TakeOverUploaded(const LocalSaves::FileStates& before) {
  // It has started meanwhile. Its saves move after it, before the next transfer.
  if (IsGameElsewhere()) return saves_->SetFilesToNormal(before, 0, false);
  // Must be asked before `UseWork`, which moves the content root from the storage folder to that
  // of the work.
  const bool was_new = saves_->ContentRoot() == saves_->storage_root() + '\\';
  UseWork();
  if (was_new) saves_->CutFilesFromStorageToSpaceWork();
  // While it is still known what the game has removed: else that would come back from an older one.
  const OrvaResult result = space_work_->BuckupContent();
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl::FireUploadFileEvent]BackupLocalContentFiles, game_id:{}, "
           "result:{}",
           game_info_.game_id, static_cast<uint32_t>(result));
  // Read after the backup. Without a description the time is 0.
  const auto description = platform::GetFileInfo(space_work_->GetPaths().formal.desc_file);
  saves_->SetFilesToNormal(before, description ? description->write_time : 0,
                           HasUploadedDescription(space_work_->GetPaths().formal));
}

// ---- Older versions ----------------------------------------------------------------------------

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::ListVersions() {
  if (!space_work_ || space_work_->GetSpaceWorkID() == 0) {
    // This work was found without a comparison of the saves. The mark makes the next check search
    // again, where it would otherwise take the short way of an exit.
    is_only_listed_ = true;
    if (FindWork() != 0) return ListRecentVersionResult(kFailure, {});
  }
  std::vector<SpaceWorkVersionInfo> versions;
  // The search succeeded but there is no work, so the list is empty and not a failure.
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
  // The folder is taken first: if that fails, no older version is set on the work.
  if (!TakeFixedFolder(false) || !space_work_->SetDownloadHistoryVersion(version)) {
    return SyncSpecifiedVersionResult(version.version_id, kFailure);
  }
  const auto transferred =
      Transfer(Direction::kDownload, "remote_storage_query_user_space_for_specified_version");
  // Before any way out, also after a cancel, or the next download with this object would fetch the
  // old version again.
  space_work_->ResetDownloadHistoryVersion();
  if (!transferred) return nullptr;
  if (transferred->has_started) ReportQuality(16, static_cast<uint32_t>(transferred->result), 0);
  // Else the next start would bring the newest version back unasked.
  if (transferred->result == kSuccess) {
    saves_->RemoveOtherSpellings();
    saves_->KeepUnsharedSaves(BackupOf(*space_work_), true);
    saves_->ForgetSavesOfOthers();
    saves_->SetFilesModified();
  }
  // The game learns only success or failure; the library's own code goes to the report above.
  return SyncSpecifiedVersionResult(version.version_id,
                                    transferred->result == kSuccess ? kSuccess : kFailure);
}

}  // namespace pelmo
