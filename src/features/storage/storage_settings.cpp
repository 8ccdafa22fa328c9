// Settings of the cloud storage: its quota, whether it is enabled, and which saves are uploaded.
#include "base/log.h"
#include "core/operation.h"
#include "core/sdk_global.h"
#include "link/named_pipe_mgr.h"
#include "orva/callback_mgr.h"
#include "platform/error.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"
#include "storage/storage_helper.h"

namespace pelmo {

using namespace ::orva::orva_game_protocol;

OrvaResult StorageHvbHelperImpl::AsyncQueryQuota() {
  ORVA_LOG(kTrace, "[OrvaRemoteStorage] [StorageHvbHelper::AsyncQueryQuota] Call");
  if (OrvaSDKGlobal::Instance().IsPlatformOffline()) {
    return ORVA_FAIL(kErrorPlatformOffline,
                     "[OrvaRemoteStorage][StorageHvbHelper::AsyncQueryQuota]Failed, Offlinemode");
  }
  return PostOperation([this] { DoQueryQuota(); });
}

void StorageHvbHelperImpl::DoQueryQuota() {
  ORVA_LOG(kTrace, "[OrvaRemoteStorage] [StorageHvbHelper::DoQueryQuota] Call");
  auto event = NewEvent<AsyncQueryQuotaResult>();
  event->total_quota = CommonInfo::Instance().GetLongValue(LongKey::kStorageQuota) * 1024;
  const auto folder = Folder();
  const auto size = folder ? folder->SharedSize() : 0;
  if (!size) {
    ORVA_LOG(kError, "[StorageHvbHelper::DoQueryQuota] filesystem_error: {}",
             platform::LastError());
  }
  const uint64_t used = size.value_or(0);
  event->result = used <= event->total_quota ? kSuccess : kErrorQuotaExceeded;
  if (event->result == kSuccess) event->available_quota = event->total_quota - used;
  CallbackMgr::Instance().FireEvent(std::move(event));
}

OrvaResult StorageHvbHelperImpl::SetSyncFileOption(const OrvaBaseString& name,
                                                   const OrvaSyncFileOption& option) {
  const auto folder = Folder();
  const std::string file_name = folder ? folder->NameOf(name) : NormalizeFileName(name);
  ORVA_LOG(kTrace, "[StorageHvbHelper]SetSyncFileOption Call,file_name={}", file_name);
  bool is_described = false;
  const auto change = [&](Descriptions& files) {
    const auto found = files.find(file_name);
    is_described = found != files.end() && !found->second.is_removed();
    if (!is_described) return;
    StorageFileDescription& file = found->second;
    // Earlier uploads have left the save out, or later ones will.
    if ((file.NoUpload == "1") != option.no_upload) file.Modify = '1';
    file.NoUpload = option.no_upload ? '1' : '0';
  };
  if (folder && folder->Change(change) && is_described) return kSuccess;
  ORVA_LOG(kTrace,
           "[StorageHvbHelper]SetSyncFileOption,file does not exist in the description file,"
           "file_name={}",
           file_name);
  return kFailure;
}

StorageHvbHelperImpl::GameSettings StorageHvbHelperImpl::Settings(OrvaGameID game_id) const {
  return games_.With([=](const auto& games) {
    const auto found = games.find(game_id);
    return found != games.end() ? found->second : GameSettings();
  });
}

bool StorageHvbHelperImpl::IsCloudStorageEnabledForApp() {
  return IsCloudStorageEnabledForApp(CurrentGame());
}

bool StorageHvbHelperImpl::IsCloudStorageEnabledForPlayer() {
  return IsCloudStorageEnabledForPlayer(CurrentGame());
}

bool StorageHvbHelperImpl::IsCloudStorageEnabledForApp(OrvaGameID game_id) const {
  const bool enabled = Settings(game_id).enabled_for_app;
  ORVA_LOG(kTrace,
           "[StorageHvbHelper]IsCloudStorageEnabledForApp,gameid={},is_enabled_for_app=  {}, "
           "is_enabled_for_app, quota = [{}]",
           game_id, enabled ? 1 : 0, CommonInfo::Instance().GetLongValue(LongKey::kStorageQuota));
  return enabled;
}

bool StorageHvbHelperImpl::IsCloudStorageEnabledForPlayer(OrvaGameID game_id) const {
  const bool enabled = Settings(game_id).enabled_for_player;
  ORVA_LOG(kTrace,
           "[StorageHvbHelper]IsCloudStorageEnabledForPlayer,gameid={}, is_enabled_for_player = "
           "[{}]",
           game_id, enabled ? 1 : 0);
  return enabled;
}

void StorageHvbHelperImpl::SetCloudStorageEnabledForApp(OrvaGameID game_id, bool enabled) {
  games_.With([=](auto& games) { games[game_id].enabled_for_app = enabled; });
}

void StorageHvbHelperImpl::SetCloudStorageEnabledForPlayer(OrvaGameID game_id, bool enabled) {
  games_.With([=](auto& games) { games[game_id].enabled_for_player = enabled; });
}

bool StorageHvbHelperImpl::SyncCloudStorageEnabledInfoToGame(OrvaGameID game_id) {
  ORVA_LOG(kTrace, "[StorageHvbHelper]SyncCloudStorageEnabledInfoToGame,gameid={}", game_id);
  const GameSettings settings = Settings(game_id);
  OrvaGameMessage message;
  message.set_cmd(ORVA_TG_CLOUD_STORAGE_ENABLE);
  OrvaCloudStorageEnableInfo& info = *message.mutable_cloud_storage_enable_info();
  info.set_game_id(game_id);
  info.set_enable_storage_for_app(settings.enabled_for_app ? 1 : 0);
  info.set_enable_storage_for_player(settings.enabled_for_player ? 1 : 0);
  if (NamedPipeMgr::Instance().SendToGame(game_id, message)) return true;
  return ORVA_FAIL(false, "[StorageHvbHelper]SyncCloudStorageEnabledInfoToGame,gameid={}, not sent",
                   game_id);
}

void StorageHvbHelperImpl::SetStorageID(OrvaGameID game_id, uint64_t storage_id) {
  ORVA_LOG(kTrace, "[StorageHvbHelper::SetStorageID]gameid:{}, storage_id:{}", game_id, storage_id);
  if (storage_id == 0) return;
  games_.With([=](auto& games) {
    games[game_id].storage_id = storage_id;
    games[game_id].storage_owner = 0;
  });
}

void StorageHvbHelperImpl::SetStorageID(OrvaGameID game_id, OrvaID player, uint64_t storage_id) {
  ORVA_LOG(kTrace, "[StorageHvbHelper::SetStorageID]gameid:{}, storage_id:{}", game_id, storage_id);
  storage_ids_.With([=](auto& ids) { ids[{game_id, player}] = storage_id; });
  games_.With([=](auto& games) {
    games[game_id].storage_id = storage_id;
    games[game_id].storage_owner = player;
  });
}

uint64_t StorageHvbHelperImpl::GetStorageID(OrvaGameID game_id, OrvaID player) const {
  const GameSettings game = Settings(game_id);
  return storage_ids_.With([&](const auto& ids) {
    const auto own = ids.find({game_id, player});
    if (own != ids.end()) return own->second;
    return game.storage_owner == 0 ? game.storage_id : 0;
  });
}

uint64_t StorageHvbHelperImpl::GetStorageID(OrvaGameID game_id) {
  const uint64_t storage_id = Settings(game_id).storage_id;
  if (storage_id == 0) {
    return ORVA_FAIL(0, "[StorageHvbHelper::GetStorageID]cant find storageid,gameid:{}", game_id);
  }
  ORVA_LOG(kTrace, "[StorageHvbHelper::GetStorageID]find storageid,gameid:{}, storage_id:{}",
           game_id, storage_id);
  return storage_id;
}

}  // namespace pelmo
