// The check whether saves must be uploaded or downloaded.
#include <chrono>
#include <set>
#include <utility>

#include "base/common.h"
#include "base/guarded.h"
#include "base/log.h"
#include "cloud_saves/identity_files.h"
#include "cloud_saves/work_route.h"
#include "tasks/stop.h"
#include "work_content/installed_content.h"
#include "work_content/local_content.h"

namespace pelmo {
namespace {

/// The right of one check to upload a player's saves of a game for the first time. Two checks at
/// once would make two works, and each work would hide the saves in the other one.
class FirstUploadRight {
 public:
  /// Waits until no other check has the right, unless the player leaves or the library stops.
  explicit FirstUploadRight(const SyncSession& session)
      : saves_(session.game.game_id, session.game.user_id) {
    const auto take = [this](auto& all) { return all.insert(saves_).second; };
    while (!(is_taken_ = Taken().With(take)) && !session.HasPlayerLeft() &&
           !WaitForStop(std::chrono::milliseconds(20))) {
    }
  }
  ~FirstUploadRight() {
    if (is_taken_) Taken().With([this](auto& all) { all.erase(saves_); });
  }
  FirstUploadRight(const FirstUploadRight&) = delete;
  FirstUploadRight& operator=(const FirstUploadRight&) = delete;

  bool is_taken() const { return is_taken_; }

 private:
  using Saves = std::pair<OrvaGameID, OrvaID>;

  static Guarded<std::set<Saves>>& Taken() {
    static auto& taken = *new Guarded<std::set<Saves>>;
    return taken;
  }

  const Saves saves_;
  bool is_taken_ = false;
};

}  // namespace

bool WorkRoute::CheckStatus(StorageBeginSyncResult* result) {
  result->code = Check();
  if (result->code == kSDKErrorSyncNeedUpload && !session_.first_time && HasCrashed()) {
    result->code = kSDKErrorGameCrash;
  }
  if (work_.is_open() && work_->GetWorkFileSize() != 0) {
    result->has_server_file = true;
    result->server_file_size = work_->GetWorkFileSize();
    result->server_time_stamp = work_->GetLastUpdateTime();
  }
  result->local_file_size = saves_->GetNeedUploadFilesSize();
  result->has_local_file = result->local_file_size != 0;
  if (session_.first_time && result->code == kSDKErrorSyncNeedDownload) {
    ORVA_LOG(kTrace, "[OrvaRemoteStorageImpl::FireStatusCheckEvent] need download,bytes={}",
             result->server_file_size);
  }
  return true;
}

bool WorkRoute::HasCrashed() const {
  const OrvaGameID game = session_.game.game_id;
  const std::string crash = GameCrashIdentifyPath(saves_->storage_root(), game);
  if (GetGameCrashIdentifyGameId(crash) != game) return false;
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl::FireStatusCheckEvent] has crash "
           "idenfityfileold_result:{},new_result:{},",
           static_cast<uint32_t>(kSDKErrorSyncNeedUpload),
           static_cast<uint32_t>(kSDKErrorGameCrash));
  platform::DeleteFile(crash);
  return true;
}

uint32_t WorkRoute::Check() {
  const bool is_first = session_.first_time;
  if (saves_->is_fixed() && Common::Trim(saves_->fixed_folder()).empty()) {
    session_.ReportFailure(SyncPlace::kNoFixedFolder);
    return kSDKErrorSyncError;
  }
  if (is_first) {
    session_.last_result = 0;
  } else if (work_.is_open() && !is_only_listed_) {
    const MovesSaves mark(session_);
    if (!IsGameElsewhere()) return CheckAtExit();
    // The check begins anew: after a mere failure, the next one would report a conflict.
  } else if (saves_->is_fixed() && !Common::DirectoryExists(saves_->fixed_folder())) {
    return 0;
  }
  work_.Close();
  is_only_listed_ = found_no_saves_ = exit_remap_ = false;
  saves_->DeleteUnfinishedCopies();
  if (is_first) TakeSavesBack();
  session_.ReportQuality(
      is_first ? StorageReport::kCheckBeforeGame : StorageReport::kCheckAfterGame, 0,
      session_.game.use_fixed_path);
  if (const SyncPlace failed = work_.Find(); failed != SyncPlace::kNone) {
    session_.ReportFailure(failed);
    if (is_first) UseLocalWork();
    return kSDKErrorSyncError;
  }
  return work_.is_open() ? DecideWithWork() : DecideWithoutWork();
}

void WorkRoute::UseLocalWork() {
  const MovesSaves mark(session_);
  if (saves_->is_fixed() && !session_.IsGameRunning()) TakeFixedFolder(false);
  const OrvaSpaceWorkID id = saves_->FindLocalWork();
  if (IsGameOutside(id)) return;  // what it saves from now on must not lie elsewhere
  if (!saves_->is_fixed()) KeepStorageID(id);
  if (id == 0) return;
  const auto folder = GetFixedFolder();
  if (folder && folder->is_anothers()) return;
  const WorkPaths paths =
      GenerateLocalPath(saves_->storage_root(), id, folder ? saves_->ContentRoot() : "");
  if (folder) return FinishDownload(id, paths);
  FinishReplacementIfUnclaimed(id, paths);
  saves_->UseWorkFolder(paths.formal.content_dir);
  if (!session_.IsGameRunning()) FinishRecords(paths.formal);
}

// ---- The game's own folder ---------------------------------------------------------------------

std::optional<FixedFolder> WorkRoute::GetFixedFolder() {
  if (!saves_->is_fixed()) return std::nullopt;
  FixedFolder folder{
      .owner = GetFixedContentUser(saves_->fixed_folder(), session_.game.game_id).value_or(0),
      .player = session_.game.user_id};
  // To ask the work completes a download that was killed, which would replace another player's
  // saves.
  folder.is_unchanged =
      !folder.is_anothers() && work_.is_open() && work_->IsLocalContentNotChanged();
  return folder;
}

/// Makes the player the owner of the game's own folder. Another player's saves are moved away. With
/// `with_saves` they are copied instead, and the player gets them, too. Otherwise the owner is
/// changed while the folder is empty, so that saves never count as the wrong player's.
bool WorkRoute::TakeFixedFolder(bool with_saves) {
  const auto folder = GetFixedFolder();
  if (!folder) return true;
  if (folder->is_anothers()) {
    if (!saves_->SetSavesAsideOf(folder->owner, with_saves)) return false;
    // The player has decided anew, and a transfer follows.
    if (work_.id() != 0) ForgetReplacement(work_.id(), work_->GetPaths());
  }
  return SaveFixedContentUser(saves_->fixed_folder(), session_.game.game_id, folder->player);
}

/// Brings back the saves that were set aside while another player had the game's own folder.
void WorkRoute::TakeSavesBack() {
  const MovesSaves mark(session_);
  const auto folder = GetFixedFolder();
  if (!folder || session_.IsGameRunning()) return;
  const bool has_saves_aside = saves_->HasSavesAsideOf(folder->player);
  if (folder->owner != 0 && !has_saves_aside) return;
  if (TakeFixedFolder(false) && has_saves_aside) saves_->TakeSavesBackOf(folder->player);
}

// ---- Decisions ---------------------------------------------------------------------------------

uint32_t WorkRoute::CheckFiles(uint64_t server_size) {
  const uint32_t status = saves_->CheckFilesStatusOfFolder(server_size);
  if (!saves_->is_fixed() && status == kSDKErrorSyncConflict) {
    session_.ReportQuality(StorageReport::kSavesInBothFolders);
  }
  return status;
}

uint32_t WorkRoute::CompareVersions(uint32_t folder_status) {
  const auto folder = GetFixedFolder();
  OrvaBaseString local, server;
  if (!folder || !folder->is_anothers()) work_->GetLocalVersion(&local);
  work_->GetVersion(&server);
  const SaveVersions versions{local.text(), server.text(), work_->GetWorkFileSize(), folder_status};
  const uint32_t code = CompareVersion(versions, folder);
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::CompareVersion] local_version:{}, "
           "server_version:{}, file_size:{}error_code:{}, use_fixed_path:{}",
           versions.local, versions.server, versions.server_size, code,
           session_.game.use_fixed_path);
  if (code == kSDKErrorSyncConflict && versions.local != versions.server) {
    const bool has_changed = !versions.local.empty() && folder_status == kSDKErrorSyncNeedUpload;
    const ConflictReason reason = !has_changed         ? ConflictReason::kNeverSynchronised
                                  : saves_->is_fixed() ? ConflictReason::kFixedFolderChanged
                                                       : ConflictReason::kSavesChanged;
    session_.ReportQuality(StorageReport::kConflict, static_cast<uint32_t>(reason),
                           has_changed ? 0 : code);
  }
  return code;
}

uint32_t WorkRoute::DecideWithWork() {
  const MovesSaves mark(session_);
  if (IsGameElsewhere()) {
    work_.Close();  // the check after the game finds it again
    return kSDKErrorSyncError;
  }
  // This machine's saves may lie in the folder of a work that no longer exists.
  const OrvaSpaceWorkID local = FindWorkWithSaves(saves_->storage_root());
  if (local != 0 && local != work_.id()) saves_->BringBackSavesOf(local);
  UseWork();
  if (const auto folder = GetFixedFolder(); folder && !folder->is_anothers()) {
    FinishDownload(work_.id(), work_->GetPaths());
  }
  FinishRecords(work_->GetPaths().formal);
  const uint64_t server_size = work_->GetWorkFileSize();
  if (server_size == 0) saves_->CutFilesFromStorageToSpaceWork();
  if (!saves_->IsReadable()) {
    session_.ReportFailure(SyncPlace::kReadDescription);
    return kSDKErrorSyncError;
  }
  const uint32_t status = CheckFiles(server_size);
  if (server_size == 0) {  // the first upload of this work was interrupted
    const auto folder = GetFixedFolder();
    if (folder && folder->is_anothers()) return kSDKErrorNotSamePlayer;
    return status == kSDKErrorSyncNeedDownload ? 0 : status;
  }
  return CompareVersions(status);
}

/// When a download was killed and completed later, the records of the saves are still those of the
/// machine that has uploaded them.
void WorkRoute::FinishRecords(const SpaceWorkLocalPaths& formal) {
  if (saves_->is_fixed()) return;
  const bool has_uploaders_marks = HasUploadersMarks(formal);
  // While the description is still the uploaded one, the game has changed nothing.
  saves_->KeepUnsharedSaves(GetContentBackupPath(formal), has_uploaders_marks);
  saves_->ForgetSavesOfOthers();
  const uint32_t status = saves_->CheckFilesStatusOfFolder(0);
  if (status == kSDKErrorSyncNeedUpload && has_uploaders_marks) ForgetUploadersMarks(formal);
}

/// Whether the saves may be marked as modified because of the machine that has uploaded them. After
/// a return to an older version, all saves are marked on purpose.
bool WorkRoute::HasUploadersMarks(const SpaceWorkLocalPaths& formal) {
  ContentDescription installed;
  return ParseDescriptionJsonFile(formal.desc_file, &installed) && !installed.is_history_version &&
         HasUploadedDescription(formal);
}

/// Removes the marks from saves that haven't changed since the version was installed.
void WorkRoute::ForgetUploadersMarks(const SpaceWorkLocalPaths& formal) {
  const auto installed = platform::GetFileInfo(formal.desc_file);
  if (!installed || !BuckupContent(formal)) return;
  LocalSaves::FileStates states = saves_->GetFileStates();
  std::erase_if(states, [&](const auto& file) {
    const int64_t write_time = file.second.second;  // 0 for a stream file
    return write_time != 0 && !IsSameTime(write_time, installed->write_time);
  });
  saves_->SetFilesToNormal(states, 0, true);
}

uint32_t WorkRoute::DecideWithoutWork() {
  std::optional<MovesSaves> mark(session_);
  if (IsGameElsewhere()) return kSDKErrorSyncError;
  const OrvaSpaceWorkID local = FindWorkWithSaves(saves_->storage_root());
  if (local != 0) saves_->BringBackSavesOf(local);
  saves_->UseWorkFolder("");
  KeepStorageID(0);
  const uint32_t status = saves_->CheckFilesStatusOfFolder(0);
  mark.reset();
  work_.Make();
  found_no_saves_ = true;
  const auto folder = GetFixedFolder();
  if (folder && folder->is_anothers()) return kSDKErrorNotSamePlayer;
  if (status == kSDKErrorSyncNeedUpload || status == kSDKErrorSyncConflict) return status;
  const FirstUploadRight right(session_);
  if (!right.is_taken()) return kSDKErrorSyncError;
  // The servers are asked once more: another check may have made the work meanwhile, or their first
  // answer was wrong. A second work would hide the saves.
  if (const SyncPlace failed = work_.Find(); failed != SyncPlace::kNone) {
    session_.ReportFailure(failed);
    return kSDKErrorSyncError;
  }
  found_no_saves_ = work_.id() == 0;
  return found_no_saves_ ? FirstUpload() : DecideWithWork();
}

uint32_t WorkRoute::FirstUpload() {
  const bool is_before_game = session_.first_time;
  const LocalSaves::FileStates before = saves_->GetFileStates();
  if (!saves_->is_fixed()) Common::CreateDirectoryRecursively(saves_->storage_root());
  GiveContent();
  work_->SetVersion("1.0.0.1");
  const auto transferred = work_.Transfer(
      SavesWork::Direction::kNone,
      is_before_game ? "first_upload_remote_storage" : "first_upload_remote_storage_game_exit");
  if (transferred && !transferred->has_started) {
    session_.ReportFailure(is_before_game ? SyncPlace::kStartFirstUploadBeforeGame
                                          : SyncPlace::kStartFirstUploadAfterGame);
    return ORVA_FAIL(kSDKErrorSyncError,
                     "[OrvaRemoteStorageImpl::OnReceiveQuerySpaceWorksResult];StartSync Failed");
  }
  const auto result = static_cast<uint32_t>(transferred ? transferred->result : kFailure);
  session_.ReportQuality(
      is_before_game ? StorageReport::kFirstUploadBeforeGame : StorageReport::kFirstUploadAfterGame,
      result);
  if (result != 0) {
    session_.ReportFailure(is_before_game ? SyncPlace::kFirstUploadBeforeGame
                                          : SyncPlace::kFirstUploadAfterGame);
    return ORVA_FAIL(kSDKErrorSyncError,
                     "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::OnReceiveSyncSpaceWorkResult] "
                     "First Upload failed.result={}",
                     result);
  }
  exit_remap_ = true;
  TakeOverUploaded(before);
  return 0;
}

uint32_t WorkRoute::CheckAtExit() {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::BeginSynchronizeWhenGameExit] Call");
  const uint64_t server_size = work_->GetWorkFileSize();
  uint32_t check = CheckFiles(server_size);
  const auto folder = GetFixedFolder();
  // Versions without saves differ as soon as the game was opened on two machines.
  if (folder && (server_size != 0 || folder->is_anothers())) check = CompareVersions(check);
  const bool is_new = std::exchange(exit_remap_, false);
  if (is_new && check == kSDKErrorSyncConflict) check = kSDKErrorSyncNeedUpload;
  if ((is_new || server_size == 0) && check == kSDKErrorSyncNeedDownload) check = 0;
  return DecideAtExit(check, session_.last_result);
}

}  // namespace pelmo
