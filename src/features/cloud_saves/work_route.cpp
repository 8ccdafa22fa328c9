// Downloads, uploads, and the return to older versions.
#include "cloud_saves/work_route.h"

#include <algorithm>
#include <utility>

#include "base/common.h"
#include "base/log.h"
#include "cloud_saves/identity_files.h"
#include "platform/text.h"
#include "storage/storage_helper.h"
#include "work_content/installed_content.h"
#include "work_content/local_content.h"
#include "works/user_space.h"

namespace pelmo {
namespace {

/// A file that exists from the beginning of a download into the game's own folder until the saves
/// that the player gives up are set aside.
std::string GivingUpMark(const WorkPaths& paths) { return paths.folder + "gives_up_saves"; }

std::string LocalFolderOf(SpaceWork& work) {
  OrvaBaseString folder;
  return work.GetWorkLocalFolder(&folder) == kSuccess ? folder.text() : "";
}

}  // namespace

void WorkRoute::SetSaves(std::shared_ptr<LocalSaves> saves) {
  saves_ = std::move(saves);
  work_.Close();
  work_.SetFolders(saves_->storage_root(), saves_->is_fixed() ? saves_->fixed_folder() : "");
}

/// Makes the work's folder the place of the saves, for this synchroniser and for the game.
void WorkRoute::UseWork() {
  if (saves_->is_fixed() || work_.id() == 0) return;
  saves_->UseWorkFolder(LocalFolderOf(*work_));
  KeepStorageID(work_.id());
}

/// Stores the ID of the work, by which the game finds its saves. 0 removes it.
void WorkRoute::KeepStorageID(OrvaSpaceWorkID id) const {
  session_.ActForPlayer([=, game = &session_.game] {
    StorageHvbHelperImpl::Instance().SetStorageID(game->game_id, game->user_id, id);
  });
}

/// Whether a running game uses another folder than the work's. The saves can't be moved then. A
/// game that carries its saves itself uses them while it has one open.
bool WorkRoute::IsGameOutside(OrvaSpaceWorkID work) const {
  StorageHvbHelperImpl& helper = StorageHvbHelperImpl::Instance();
  if (saves_->is_fixed() || !(session_.IsGameRunning() || helper.HasOpenFiles())) return false;
  OrvaSpaceWorkID used = helper.GetStorageID(session_.game.game_id, session_.game.user_id);
  // Before its first check, the game has found its saves on the disk, without an ID.
  if (used == 0 && !saves_->AreInBothFolders()) used = FindWorkWithSaves(saves_->storage_root());
  return work == 0 || used != work;
}

// ---- Download ----------------------------------------------------------------------------------

bool WorkRoute::Download(StorageDownloadResult* result) {
  // The mark may stand during the transfer: a game that starts ends it, unless the saves are being
  // replaced already.
  const MovesSaves mark(session_);
  const auto code =
      session_.IsGameRunning() || IsGameElsewhere() ? kSDKErrorDownloadFailed : FetchSaves();
  result->code = code.value_or(0);
  if (code == kSDKErrorDownloadContentError) work_->GetContentBackupPath(&result->backup_path);
  return code.has_value();
}

std::optional<uint32_t> WorkRoute::FetchSaves() {
  const auto folder = GetFixedFolder();
  const bool makes_room = folder && folder->is_anothers();
  const bool was_open = work_.is_open();
  if (was_open) work_.Reopen();
  if (!was_open || !TakeFixedFolder(false) || (work_.id() == 0 && !makes_room)) {
    session_.ReportFailure(SyncPlace::kPrepareDownload);
    return ORVA_FAIL(kSDKErrorDownloadFailed,
                     "[OrvaRemoteStorageImpl::SynClientFromSvr] Failedspace_work_ == NULL");
  }
  const bool has_saves = work_.id() != 0 && (!makes_room || work_->GetWorkFileSize() != 0);
  if (!has_saves) return 0;
  UseWork();
  const std::vector<TreeEntry> own_files = saves_->FilesOfFixedFolder();
  const std::string mark = GivingUpMark(work_->GetPaths());
  if (!own_files.empty() && Common::CreateParentFolder(mark)) platform::ReplaceFile(mark, "");
  session_.ReportQuality(StorageReport::kWorkDownloadStarts);
  const auto transferred =
      work_.Transfer(SavesWork::Direction::kDownload, "download_remote_storage");
  if (!transferred) return std::nullopt;
  if (!transferred->has_started) {
    session_.ReportFailure(SyncPlace::kStartDownload);
    return ORVA_FAIL(kSDKErrorDownloadFailed,
                     "[OrvaRemoteStorageImpl::SynClientFromSvr] StartSyncfailed");
  }
  const auto result = static_cast<uint32_t>(transferred->result);
  session_.ReportQuality(StorageReport::kWorkDownloaded, result);
  if (result != 0) {
    session_.ReportFailure(SyncPlace::kDownload, transferred->restore_status);
    ORVA_LOG(kError,
             "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::OnReceiveSyncSpaceWorkResult] "
             "Download failed.result={}",
             result);
    const bool is_content_error = transferred->restore_status >= kBackupNotTested;
    return is_content_error ? kSDKErrorDownloadContentError : kSDKErrorDownloadFailed;
  }
  found_no_saves_ = false;
  SetGivenUpSavesAside(work_->GetPaths(), own_files);
  platform::DeleteFile(mark);
  saves_->TakeOverDownloaded(GetContentBackupPath(work_->GetPaths().formal));
  saves_->SetFilesToNormal(saves_->GetFileStates(), 0, true);
  return 0;
}

/// Moves saves out of the game's own folder that the cloud's version doesn't have. The player has
/// decided for that version, and the next upload would include them again. `own_files` are those
/// before the download.
void WorkRoute::SetGivenUpSavesAside(const WorkPaths& paths,
                                     const std::vector<TreeEntry>& own_files) {
  ContentDescription installed, old;
  if (own_files.empty() || !ParseDescriptionJsonFile(paths.formal.desc_file, &installed)) return;
  ParseDescriptionJsonFile(GetDescBackupPath(paths.formal), &old);
  std::vector<std::string> given_up;
  for (const TreeEntry& own : own_files) {
    // Behind a link there may also be files that are no saves.
    if (!IsContentFilePath(own.path) || (own.is_linked && !old.files.contains(own.path))) continue;
    const auto now = platform::GetFileInfo(ContentPath(paths.formal.content_dir, own.path));
    const bool is_written_since =
        !now || now->size != own.info.size || now->write_time != own.info.write_time;
    // On a disk that ignores case, a file with another spelling is the downloaded one.
    const bool is_installed = std::ranges::any_of(installed.files, [&](const auto& file) {
      return platform::SameName(file.first, own.path);
    });
    if (!is_written_since && !is_installed) given_up.push_back(own.path);
  }
  saves_->SetFilesAsideOf(session_.game.user_id, given_up);
}

void WorkRoute::FinishDownload(OrvaSpaceWorkID id, const WorkPaths& paths) {
  FinishReplacementIfUnclaimed(id, paths);
  const auto began = platform::GetFileInfo(GivingUpMark(paths));
  if (!began || session_.IsGameRunning()) return;
  const auto installed = platform::GetFileInfo(paths.formal.desc_file);
  if (installed && installed->write_time > began->write_time) {
    std::vector<TreeEntry> own_files = saves_->FilesOfFixedFolder();
    std::erase_if(own_files, [&](const TreeEntry& file) {  // the game has written it since
      return file.info.write_time > began->write_time;
    });
    SetGivenUpSavesAside(paths, own_files);
  }
  platform::DeleteFile(GivingUpMark(paths));
}

// ---- Upload ------------------------------------------------------------------------------------

bool WorkRoute::Upload(StorageUploadResult* result) {
  const auto code = SendSaves();
  result->code = code.value_or(0);
  return code.has_value();
}

std::optional<uint32_t> WorkRoute::SendSaves() {
  if (saves_->GetNeedUploadFilesSize() > session_.game.total_quota) {
    return ORVA_FAIL(kSDKErrorUploadTooBig,
                     "[OrvaRemoteStorageImpl::SynSvrFromClient]SynSvrFromClient;upload filesbigger "
                     "than quota");
  }
  const bool may_replace = work_.is_open() && IsCloudStillEmpty();
  if (may_replace) work_.Reopen();
  std::optional<MovesSaves> mark(session_);
  if (!may_replace || IsGameElsewhere()) {
    session_.ReportFailure(SyncPlace::kPrepareUpload);
    return ORVA_FAIL(kSDKErrorUploadFailed,
                     "[OrvaRemoteStorageImpl::SynSvrFromClient] space_work_ == NULL");
  }
  if (!Common::DirectoryExists(saves_->ContentRoot())) {
    // There are no saves, or they lie behind a link to a disk that is not plugged in.
    const bool is_link = platform::GetFileInfo(saves_->ContentRoot()).has_value();
    return is_link ? uint32_t{kSDKErrorUploadFailed} : 0;
  }
  if (!TakeFixedFolder(true)) return kSDKErrorUploadFailed;
  // After a failed download the player keeps all saves.
  if (saves_->is_fixed()) platform::DeleteFile(GivingUpMark(work_->GetPaths()));
  UseWork();
  if (!saves_->CutFilesFromStorageToSpaceWork()) return kSDKErrorUploadFailed;
  mark.reset();
  platform::DeleteFile(GameCrashIdentifyPath(saves_->storage_root(), session_.game.game_id));
  // When an upload is killed at its end, everything looks as after a killed download. The records
  // of the last backup must not be taken for those from before that download.
  platform::DeleteFile(GetContentBackupPath(work_->GetPaths().formal).append(kDescriptionName));

  const LocalSaves::FileStates before = saves_->GetFileStates();
  GiveContent();
  OrvaBaseString version;
  work_->GetVersion(&version);
  work_->SetVersion(RaiseVersion(version.text()));
  session_.ReportQuality(StorageReport::kWorkUploadStarts);
  const auto transferred = work_.Transfer(SavesWork::Direction::kUpload, "upload_remote_storage");
  if (!transferred) return std::nullopt;
  if (!transferred->has_started) {
    session_.ReportFailure(SyncPlace::kStartUpload);
    return ORVA_FAIL(kSDKErrorUploadFailed,
                     "[OrvaRemoteStorageImpl::UploadRemoteStorage];StartSync Failed");
  }
  const auto result = static_cast<uint32_t>(transferred->result);
  session_.ReportQuality(StorageReport::kWorkUploaded, result);
  if (result != 0) {
    session_.ReportFailure(SyncPlace::kUpload, result);
    return ORVA_FAIL(kSDKErrorUploadFailed,
                     "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::OnReceiveSyncSpaceWorkResult] "
                     "Upload failed.result={}",
                     result);
  }
  TakeOverUploaded(before);
  return 0;
}

/// Looks again for a work when the last check has found none: another machine may have uploaded its
/// saves meanwhile, and a second work would hide them. Returns false if so. A work without content
/// is left from an interrupted first upload, and can be used.
bool WorkRoute::IsCloudStillEmpty() {
  if (!found_no_saves_) return true;
  if (work_.Find() != SyncPlace::kNone) return false;
  if (work_->GetWorkFileSize() == 0) return true;
  work_.Make();  // the next upload looks again, too, until a check has asked the player
  return false;
}

void WorkRoute::GiveContent() {
  work_->SetName("orva_remote_storage_user_mod");
  work_->SetShareLevel(kOrvaSpaceWorkShareLevelPrivate);
  if (saves_->is_fixed()) {
    work_->SetContentFromFolder(saves_->fixed_folder());
    return;
  }
  OrvaArray<OrvaBaseString> paths;
  for (const std::string& path : saves_->FilesToUpload()) paths.PushBack(path);
  work_->SetContentFileList(saves_->ContentRoot(), paths);
}

/// Records an upload. It has included all saves in the state `before`.
void WorkRoute::TakeOverUploaded(const LocalSaves::FileStates& before) {
  found_no_saves_ = false;
  std::optional<MovesSaves> mark(session_);
  // When the game has started meanwhile, its saves can't move. They will be moved to the work's
  // folder before the next transfer.
  if (IsGameElsewhere()) return saves_->SetFilesToNormal(before, 0, false);
  const bool was_new = saves_->ContentRoot() == saves_->storage_root() + '\\';
  UseWork();
  if (was_new) saves_->CutFilesFromStorageToSpaceWork();
  mark.reset();
  // Without a new backup, saves that the game has removed would come back from the old one.
  const OrvaResult result = work_->BuckupContent();
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl::FireUploadFileEvent]BackupLocalContentFiles, game_id:{}, "
           "result:{}",
           session_.game.game_id, static_cast<uint32_t>(result));
  const SpaceWorkLocalPaths formal = work_->GetPaths().formal;
  const auto description = platform::GetFileInfo(formal.desc_file);
  saves_->SetFilesToNormal(before, description ? description->write_time : 0,
                           HasUploadedDescription(formal));
}

bool WorkRoute::HasUploadedDescription(const SpaceWorkLocalPaths& formal) {
  ContentDescription uploaded;
  ParseDescriptionJsonFile(formal.desc_file, &uploaded);
  std::erase_if(uploaded.files, [](const auto& file) { return file.first != kDescriptionName; });
  return CheckLocalContent(uploaded.files, formal.content_dir);
}

// ---- Older versions ----------------------------------------------------------------------------

OrvaResult WorkRoute::ListVersions(std::vector<SpaceWorkVersionInfo>* versions) {
  if (work_.id() == 0) {
    is_only_listed_ = true;
    if (work_.Find() != SyncPlace::kNone) return kFailure;
  }
  if (work_.id() == 0) return kSuccess;
  return SyncQuerySpaceWorkVersions(WorkCaller::Now(session_.game.user_id, session_.game.game_id),
                                    work_.id(), versions);
}

std::optional<OrvaResult> WorkRoute::Revert(const SpaceWorkVersionInfo& version) {
  const MovesSaves mark(session_);  // as for a download
  if (session_.IsGameRunning() || IsGameElsewhere()) return kFailure;
  work_.Reopen();
  UseWork();
  if (!TakeFixedFolder(false) || !work_->SetDownloadHistoryVersion(version)) return kFailure;
  const auto transferred = work_.Transfer(SavesWork::Direction::kDownload,
                                          "remote_storage_query_user_space_for_specified_version");
  work_->ResetDownloadHistoryVersion();
  if (!transferred) return std::nullopt;
  if (transferred->has_started) {
    session_.ReportQuality(StorageReport::kWorkDownloaded,
                           static_cast<uint32_t>(transferred->result));
  }
  if (transferred->result != kSuccess) return kFailure;
  found_no_saves_ = false;
  saves_->TakeOverDownloaded(GetContentBackupPath(work_->GetPaths().formal));
  saves_->SetFilesModified();  // else the next check would restore the newest version
  return kSuccess;
}

}  // namespace pelmo
