// What a synchroniser tells, and to whom.
#include <utility>

#include "base/log.h"
#include "cloud_saves/identity_files.h"
#include "cloud_saves/remote_storage.h"
#include "service/qos.h"

namespace pelmo {

// Turns the outcome of a run into the event for the game, and sends figures about it to `Qos`. The
// runs call these methods as their last step and return the event, which is fired once they are
// over; progress alone is fired from here, in the middle of a transfer. The events of checks,
// downloads and uploads also leave their code in `last_result_`, on which the check at the game's
// exit depends; those of older versions leave it alone.
void OrvaRemoteStorageImpl::Report(std::initializer_list<uint32_t> integers) const {
  constexpr int32_t kStorageReport = 7354;
  Qos::Instance().Report(
      {.kind = kStorageReport,
       .integers = {integers.begin(), integers.end()},
       .texts = {std::to_string(game_info_.game_id) + ';' + std::to_string(game_info_.user_id)}});
}

// Sends `last_result_` as it is at the time of the call, so it matters whether a caller reports
// before or after changing it.
void OrvaRemoteStorageImpl::ReportQuality(uint32_t kind, uint32_t step, uint32_t code) const {
  Report({kind, step, sync_start_tick_, code, first_time_, last_result_, auto_sync_});
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::StatusCheckEvent(uint32_t code) {
  auto event = NewStorageEvent<StorageBeginSyncResult>();
  // There is no work after a failed search, and one without content counts as none: the server's
  // fields then keep their defaults.
  if (space_work_ && space_work_->GetWorkFileSize() != 0) {
    event->has_server_file = true;
    event->server_file_size = space_work_->GetWorkFileSize();
    event->server_time_stamp = space_work_->GetLastUpdateTime();
  }
  event->local_file_size = saves_->GetNeedUploadFilesSize();
  event->has_local_file = event->local_file_size != 0;
  event->local_time_stamp = saves_->GetLocalFileStamp();
  // A need to upload after the game becomes a crash if the mark in the storage folder names this
  // game: with game 5 and a 5 in the mark, 1203 turns into 1211.
  if (!first_time_ && code == kSDKErrorSyncNeedUpload) {
    const std::string crash = GameCrashIdentifyPath(saves_->storage_root(), game_info_.game_id);
    if (GetGameCrashIdentifyGameId(crash) == game_info_.game_id) {
      ORVA_LOG(kTrace,
               "[OrvaRemoteStorageImpl::FireStatusCheckEvent] has crash "
               "idenfityfileold_result:{},new_result:{},",
               code, static_cast<uint32_t>(kSDKErrorGameCrash));
      code = kSDKErrorGameCrash;
      // The mark counts once. Left in place, it would turn the next need to upload into a crash
      // too.
      platform::DeleteFile(crash);
    }
  }
  if (first_time_ && code == kSDKErrorSyncNeedDownload) {
    ORVA_LOG(kTrace, "[OrvaRemoteStorageImpl::FireStatusCheckEvent] need download,bytes={}",
             event->server_file_size);
  }
  // Sent before `last_result_` is overwritten, so that the report holds the new code beside the
  // previous result.
  ReportQuality(6, code, game_info_.use_fixed_path);
  last_result_ = code;
  event->code = code;
  event->auto_sync = auto_sync_;
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl::FireStatusCheckEvent] gameid:{},result:{};0:not need "
           "sync;1201:conflict;1202:srv up_to_data,need download;1203:client up_to_data,need "
           "upload;1200:sync error;1211:game crash",
           game_info_.game_id, code);
  return event;
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::DownFileEvent(uint32_t code) {
  auto event = NewStorageEvent<StorageDownloadResult>();
  event->code = code;
  event->auto_sync = auto_sync_;
  // This code comes from `Download` after a transfer, so there is a work to ask.
  if (code == kSDKErrorDownloadContentError) space_work_->GetContentBackupPath(&event->backup_path);
  last_result_ = code;
  Report({10, code, sync_start_tick_, auto_sync_});
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl::FireDownFileEvent]game_id:{},result:{};0:download "
           "success;1204:download failed;",
           game_info_.game_id, code);
  return event;
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::UploadFileEvent(uint32_t code) {
  auto event = NewStorageEvent<StorageUploadResult>();
  event->code = code;
  last_result_ = code;
  Report({9, code, sync_start_tick_});
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl::FireUploadFileEvent]gameid:{},result:{};{{0:upload "
           "success;1205:upload failed;1206：upload file too big}}",
           game_info_.game_id, code);
  return event;
}

void OrvaRemoteStorageImpl::FireSyncProgress(uint32_t progress, uint32_t left_time) {
  // With automatic synchronising neither the estimates nor the final 100 reach the game.
  if (auto_sync_) return;
  auto event = NewStorageEvent<StorageSyncProgress>();
  event->progress = progress;
  event->left_time = left_time;
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::FireSyncProgress] progress:{}, "
           "left_time:{}",
           progress, left_time);
  CallbackMgr::Instance().FireEvent(std::move(event));
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::ListRecentVersionResult(
    OrvaResult result, const std::vector<SpaceWorkVersionInfo>& versions) {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::FireListRecentVersionResult] Call "
           "game_id={}, orva_id={}, result={}, size={}",
           game_info_.game_id, game_info_.user_id, static_cast<uint32_t>(result), versions.size());
  // An empty list with `kSuccess` means that there is no work or no version, not that the query
  // failed.
  auto event = NewStorageEvent<StorageListRecentVersionResult>();
  event->result = result;
  for (const SpaceWorkVersionInfo& version : versions) event->versions.PushBack(version);
  return event;
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::SyncSpecifiedVersionResult(
    uint32_t version_id, OrvaResult result) const {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::FireListRecentVersionResult] Call "
           "game_id={}, orva_id={}, result={}",
           game_info_.game_id, game_info_.user_id, static_cast<uint32_t>(result));
  auto event = NewStorageEvent<StorageSyncSpecifiedVersionResult>();
  event->result = result;
  event->version_id = version_id;
  return event;
}

}  // namespace pelmo
