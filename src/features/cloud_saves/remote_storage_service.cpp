// What a synchroniser tells of saves that are no work, but files of the storage service.

#include "base/log.h"
#include "cloud_saves/remote_storage.h"

namespace pelmo {

// Returns nullptr when the request was stopped while the service was asked. Otherwise one event
// carries the totals of both sides, also when code is an error.
OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::CheckServiceStatus() {
  uint32_t code = service_->CheckStatus();
  if (request_stopped_) return nullptr;
  // The download event is fired here and now, while the check's own event is returned with
  // kSDKErrorSyncError in place of the download code. The quality report and the log line get the
  // replaced code too.
  if (code == kSDKErrorDownloadFailed) {  // of the cloud's description: two events tell of that
    CallbackMgr::Instance().FireEvent(ServiceDownloadEvent(code));
    code = kSDKErrorSyncError;
  }
  auto event = NewStorageEvent<StorageBeginSyncResult>();
  event->code = code;
  event->auto_sync = auto_sync_;
  const StorageServiceRoute::Totals cloud = service_->GetPellamServerFileSize();
  event->has_server_file = cloud.has_files;
  event->server_file_size = cloud.size;
  event->server_time_stamp = cloud.time_stamp;
  const StorageServiceRoute::Totals local = service_->GetPellamLocalFileSize();
  event->has_local_file = local.has_files;
  event->local_file_size = local.size;
  // The local time stamp comes from saves_, whereas the size and the has_local_file flag beside it
  // come from the service.
  event->local_time_stamp = saves_->GetLocalFileStamp();
  ReportQuality(6, code, game_info_.use_fixed_path);
  ORVA_LOG(kTrace, "[OrvaRemoteStorageImpl::FireStatusCheckEvent] gameid:{},result:{}",
           game_info_.game_id, code);
  return event;
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::DownloadFromService() {
  FireSyncProgress(0, 0);
  // While the game runs the service is not asked to download at all, and the result is the failure
  // code.
  const uint32_t code = IsGameRunning() ? uint32_t{kSDKErrorDownloadFailed} : service_->Download();
  if (request_stopped_) return nullptr;
  return ServiceDownloadEvent(code);
}

// Also called by CheckServiceStatus, so a failed code passes through here as well: progress goes
// to 100 whatever the result.
OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::ServiceDownloadEvent(uint32_t code) {
  FireSyncProgress(100, 0);
  auto event = NewStorageEvent<StorageDownloadResult>();
  event->code = code;
  event->auto_sync = auto_sync_;
  event->file_count = service_->ChangedCount();
  Report({10, code, sync_start_tick_, auto_sync_});
  ORVA_LOG(kTrace, "[OrvaRemoteStorageImpl::FireDownFileEvent]game_id:{},result:{}",
           game_info_.game_id, code);
  return event;
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::UploadToService() {
  FireSyncProgress(0, 0);
  const uint32_t code = service_->Upload();
  // The stop is looked at after Upload has returned. It holds back the last progress, the report
  // and the event, not the transfer itself.
  if (request_stopped_) return nullptr;
  FireSyncProgress(100, 0);
  auto event = NewStorageEvent<StorageUploadResult>();
  event->code = code;
  event->file_count = service_->ChangedCount();
  Report({9, code, sync_start_tick_});
  ORVA_LOG(kTrace, "[OrvaRemoteStorageImpl::FireUploadFileEvent]gameid:{},result:{}",
           game_info_.game_id, code);
  return event;
}

}  // namespace pelmo
