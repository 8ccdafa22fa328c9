#include "cloud_saves/remote_storage.h"

#include <set>
#include <utility>
#include <vector>

#include "base/catch_all.h"
#include "base/log.h"
#include "core/common_info.h"
#include "core/sdk_global.h"
#include "orva/callback_mgr.h"
#include "platform/clock.h"
#include "storage/storage_helper.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

bool IsSameFolder(const std::string& a, const std::string& b) {
  return platform::RealPath(a) == platform::RealPath(b);
}

/// Makes sure that the process of a game has only one folder of saves: the one that the platform's
/// client has named, or else that of the first synchroniser. Returns false for any other folder.
bool ClaimFolder(const std::string& storage_root) {
  if (OrvaSDKGlobal::Instance().GetOrvaSDKType() != kGameSide) return true;
  const size_t name = storage_root.find_last_of("\\/");
  if (name == storage_root.npos || storage_root.substr(name + 1) != "cloud_storage") {
    return ORVA_FAIL(false, "[OrvaRemoteStorageImpl]file_path doesn't end with \"cloud_storage\"");
  }
  CommonInfo& common = CommonInfo::Instance();
  const std::string parent = storage_root.substr(0, name);
  if (common.GetWStringValue(FolderKey::kCloudRootFolder).empty() &&
      !StorageHvbHelperImpl::Instance().IsFolderInUse()) {
    return common.SetWStringValue(FolderKey::kCloudRootFolder, parent);
  }
  const std::string used = StorageHvbHelperImpl::PlayerFolder();
  return IsSameFolder(used, parent) ||
         ORVA_FAIL(false, "[OrvaRemoteStorageImpl]the game's saves lie in {}, not in file_path",
                   used);
}

/// Whether both lie in the same folders, however these are spelt.
bool AreSame(const LocalSaves& a, const LocalSaves& b) {
  return IsSameFolder(a.storage_root(), b.storage_root()) && a.is_fixed() == b.is_fixed() &&
         (!a.is_fixed() || IsSameFolder(a.fixed_folder(), b.fixed_folder()));
}

/// The numbers of a cancelled transfer in quality reports.
struct CanceledTransfer {
  uint32_t step, code;
};
constexpr CanceledTransfer kDownloadCanceled{1, 1}, kUploadCanceled{2, 0},
    kFirstUploadCanceled{1, 3};

using Synchronisers = std::set<OrvaRemoteStorageImpl*>;

Guarded<Synchronisers>& AllSynchronisers() {
  static auto& all = *new Guarded<Synchronisers>;
  return all;
}

}  // namespace

void OrvaRemoteStorageImpl::OnGameStarts() {
  AllSynchronisers().With([](const Synchronisers& all) {
    for (OrvaRemoteStorageImpl* const one : all) {
      if (one->session_.IsGameRunning()) one->works_.work().EndDownload();
    }
  });
}

OrvaRemoteStorageImpl::OrvaRemoteStorageImpl() {
  AllSynchronisers().With([this](Synchronisers& all) { all.insert(this); });
}

OrvaRemoteStorageImpl::~OrvaRemoteStorageImpl() {
  AllSynchronisers().With([this](Synchronisers& all) { all.erase(this); });
}

bool OrvaRemoteStorageImpl::Initial(const RemoteStorageGameInfo& info) {
  constexpr const char* kName = "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::Initial]";
  ORVA_LOG(kError,
           "{}file_path={}, total_quota={},game_id={} user_id={}, session_id={}, "
           "user_fixed:{}fixed_file_path:{}",
           kName, info.file_path.text(), info.total_quota, info.game_id, info.user_id,
           info.session_id, info.use_fixed_path, info.fixed_file_path.text());
  if (!TakeTurn(false)) return false;
  std::lock_guard lock(setup_lock_);
  auto saves = std::make_shared<LocalSaves>(info);
  is_init_ok_ = info.game_id != 0 && info.user_id != 0 && !info.file_path.empty() &&
                ClaimFolder(saves->storage_root());
  if (is_init_ok_) {
    // A launcher calls this before each session: what the last check has found still holds.
    const bool are_known = session_.game.game_id == info.game_id &&
                           session_.game.user_id == info.user_id && AreSame(*saves_, *saves);
    session_.game = info;
    if (!are_known) UseSaves(std::move(saves));
    session_.ReportQuality(StorageReport::kInitialized, info.use_fixed_path);
  }
  ORVA_LOG(kTrace, "{}{}", kName, is_init_ok_ ? "Success" : "Failed");
  turn_.Set(Turn::kNobodys);
  return is_init_ok_;
}

void OrvaRemoteStorageImpl::UseSaves(std::shared_ptr<LocalSaves> saves) {
  const RemoteStorageGameInfo& game = session_.game;
  saves_ = std::move(saves);
  works_.SetSaves(saves_);
  service_ = game.game_id == kStorageServiceGame ? std::make_unique<StorageServiceRoute>(session_)
                                                 : nullptr;
  const bool is_offline = OrvaSDKGlobal::Instance().IsPlatformOffline();
  if (!is_offline || saves_->is_fixed() || session_.IsGameRunning()) return;
  if (const OrvaSpaceWorkID work = saves_->FindLocalWork(); work != 0) {
    StorageHvbHelperImpl::Instance().SetStorageID(game.game_id, game.user_id, work);
  }
}

bool OrvaRemoteStorageImpl::TakeTurn(bool may_follow) {
  return turn_.With([=](Turn& turn) {
    const bool follows = may_follow && turn == Turn::kCanceled;
    if (turn != Turn::kNobodys && !follows) return false;
    turn = follows ? Turn::kFollowed : Turn::kTaken;
    return true;
  });
}

void OrvaRemoteStorageImpl::EndTurn() {
  turn_.With([](Turn& turn) { turn = turn == Turn::kFollowed ? Turn::kTaken : Turn::kNobodys; });
}

bool OrvaRemoteStorageImpl::BeginRun(Event* failure, std::function<Event()> work) {
  if (!is_init_ok_ || IsStopping() || !TakeTurn(true)) return false;
  session_.is_stopped = false;
  queue_ = PostQueuedAsyncTask(
      queue_, [self = shared_from_this(), players_before = SyncSession::CountPlayersBefore(),
               event = std::move(*failure), work = std::move(work)]() mutable {
        self->session_.players_before = players_before;
        CatchAll("[OrvaRemoteStorageImpl]", [&] { event = work(); });
        self->EndTurn();
        if (event) CallbackMgr::Instance().FireEvent(std::move(event));
      });
  return true;
}

void OrvaRemoteStorageImpl::BeginSynchronize(bool first_time, bool auto_sync) {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::BeginSynchronize] Call, game_id={}, "
           "first_time={}, auto_sync={}",
           session_.game.game_id, first_time, auto_sync);
  auto failure = session_.NewEvent<StorageBeginSyncResult>();
  failure->code = kSDKErrorSyncError;
  failure->auto_sync = auto_sync;
  if (!is_init_ok_) {
    session_.ReportFailure(SyncPlace::kCheckNotInitialized);
    ORVA_LOG(kError,
             "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::BeginSynchronize] is_init_ok_ false");
  }
  Run(std::move(failure), [this, first_time, auto_sync] {
    session_.first_time = first_time;
    session_.auto_sync = auto_sync;
    session_.start_tick = static_cast<uint32_t>(platform::TickCount());
    return CheckStatus();
  });
}

void OrvaRemoteStorageImpl::SynClientFromSvr() {
  ORVA_LOG(kTrace, "[OrvaRemoteStorageImpl::SynClientFromSvr]SynClientFromSvr;");
  auto failure = session_.NewEvent<StorageDownloadResult>();
  failure->code = kSDKErrorDownloadFailed;
  failure->auto_sync = session_.auto_sync;
  if (!is_init_ok_) {
    session_.ReportFailure(SyncPlace::kDownloadNotInitialized);
    ORVA_LOG(kError, "[OrvaRemoteStorageImpl::SynClientFromSvr]is_init_ok_ false");
  }
  Run(std::move(failure), [this] { return Download(); });
}

void OrvaRemoteStorageImpl::SynSvrFromClient() {
  ORVA_LOG(kTrace, "[OrvaRemoteStorageImpl::SynSvrFromClient]SynSvrFromClient;");
  auto failure = session_.NewEvent<StorageUploadResult>();
  failure->code = kSDKErrorUploadFailed;
  if (!is_init_ok_) {
    session_.ReportFailure(SyncPlace::kUploadNotInitialized);
    ORVA_LOG(kError, "[OrvaRemoteStorageImpl::SynSvrFromClient]is_init_ok_ false");
  }
  Run(std::move(failure), [this] { return Upload(); });
}

void OrvaRemoteStorageImpl::Run(Event failure, std::function<Event()> work) {
  if (!BeginRun(&failure, std::move(work))) CallbackMgr::Instance().FireEvent(std::move(failure));
}

bool OrvaRemoteStorageImpl::GetQuota(uint32_t* total_quota_bytes, uint32_t* available_quota_bytes) {
  if (total_quota_bytes == nullptr || available_quota_bytes == nullptr) return false;
  std::lock_guard lock(setup_lock_);
  const uint64_t total = session_.game.total_quota;
  const uint64_t used = is_init_ok_ ? route().GetUsedSize() : 0;
  *total_quota_bytes = static_cast<uint32_t>(total);
  *available_quota_bytes = static_cast<uint32_t>(total > used ? total - used : 0);
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::GetQuota]GetQuotatotal_quota_bytes:{}, "
           "available_quota_bytes:{}, result:1",
           *total_quota_bytes, *available_quota_bytes);
  return true;
}

void OrvaRemoteStorageImpl::SetIsAutoSync(bool auto_sync) {
  ORVA_LOG(kTrace, "[OrvaRemoteStorageImpl::SetIsAutoSync] auto_sync:{},auto_sync_:{}", auto_sync,
           session_.auto_sync.load());
  session_.auto_sync = auto_sync;
}

void OrvaRemoteStorageImpl::CancelSync() {
  ORVA_LOG(kTrace, "[OrvaRemoteStorageImpl::CancelSync]Call");
  works_.work().Cancel([this](SavesWork::Direction direction) {
    const auto report = [this](const CanceledTransfer& transfer) {
      session_.ReportQuality(StorageReport::kCanceled, transfer.step, transfer.code);
    };
    // A first upload is part of a check, whose event follows nevertheless.
    if (direction == SavesWork::Direction::kNone) return report(kFirstUploadCanceled);
    turn_.With([](Turn& turn) {
      if (turn == Turn::kTaken) turn = Turn::kCanceled;
    });
    const bool is_download = direction == SavesWork::Direction::kDownload;
    session_.last_result = is_download ? kSDKErrorDownloadCanceled : kSDKErrorUploadCanceled;
    report(is_download ? kDownloadCanceled : kUploadCanceled);
  });
}

bool OrvaRemoteStorageImpl::AsyncListRecentStorages() {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::AsyncListRecentStorages] Call "
           "game_id={}, orva_id={}",
           session_.game.game_id, session_.game.user_id);
  if (!is_init_ok_) {
    return ORVA_FAIL(false,
                     "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::AsyncListRecentStorages] not "
                     "inited");
  }
  Event failure = session_.NewEvent<StorageListRecentVersionResult>();
  failure->result = kFailure;
  return BeginRun(&failure, [this] { return ListVersions(); });
}

bool OrvaRemoteStorageImpl::AsyncRevertStorageToVersion(const SpaceWorkVersionInfo& version) {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::AsyncRevertStorageToVersion] Call "
           "game_id={}, orva_id={}, version_id={}",
           session_.game.game_id, session_.game.user_id, version.version_id);
  if (!works_.work().IsOnServers()) {
    return ORVA_FAIL(
        false,
        "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::AsyncRevertStorageToVersion] no "
        "spacework id");
  }
  Event failure = TellRevert(version.version_id, kFailure);
  return !service_ && !session_.IsGameRunning() &&
         BeginRun(&failure, [this, version] { return Revert(version); });
}

// ---- Runs --------------------------------------------------------------------------------------

void OrvaRemoteStorageImpl::NoteResult(uint32_t code) {
  if (!service_) session_.last_result = code;
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::CheckStatus() {
  auto event = session_.NewEvent<StorageBeginSyncResult>();
  if (!route().CheckStatus(event.get())) return nullptr;
  // When the description of the saves can't be downloaded from the storage service, the game gets
  // two events.
  if (event->code == kSDKErrorDownloadFailed) {
    auto download = session_.NewEvent<StorageDownloadResult>();
    download->code = event->code;
    session_.FireSyncProgress(100, 0);
    CallbackMgr::Instance().FireEvent(TellDownload(std::move(download)));
    event->code = kSDKErrorSyncError;
  }
  event->local_time_stamp = saves_->GetLocalFileStamp();
  event->auto_sync = session_.auto_sync;
  session_.ReportQuality(StorageReport::kCheckResult, event->code, session_.game.use_fixed_path);
  NoteResult(event->code);
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl::FireStatusCheckEvent] gameid:{},result:{};0:not need "
           "sync;1201:conflict;1202:srv up_to_data,need download;1203:client up_to_data,need "
           "upload;1200:sync error;1211:game crash",
           session_.game.game_id, event->code);
  return event;
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::Download() {
  auto event = session_.NewEvent<StorageDownloadResult>();
  return route().Download(event.get()) ? TellDownload(std::move(event)) : nullptr;
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::TellDownload(
    std::unique_ptr<StorageDownloadResult> event) {
  event->auto_sync = session_.auto_sync;
  NoteResult(event->code);
  session_.Report(StorageReport::kDownloadResult,
                  {event->code, session_.start_tick, session_.auto_sync});
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl::FireDownFileEvent]game_id:{},result:{};0:download "
           "success;1204:download failed;",
           session_.game.game_id, event->code);
  return event;
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::Upload() {
  auto event = session_.NewEvent<StorageUploadResult>();
  if (!route().Upload(event.get())) return nullptr;
  NoteResult(event->code);
  session_.Report(StorageReport::kUploadResult, {event->code, session_.start_tick});
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl::FireUploadFileEvent]gameid:{},result:{};{{0:upload "
           "success;1205:upload failed;1206：upload file too big}}",
           session_.game.game_id, event->code);
  return event;
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::ListVersions() {
  std::vector<SpaceWorkVersionInfo> versions;
  auto event = session_.NewEvent<StorageListRecentVersionResult>();
  event->result = works_.ListVersions(&versions);
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::FireListRecentVersionResult] Call "
           "game_id={}, orva_id={}, result={}, size={}",
           session_.game.game_id, session_.game.user_id, static_cast<uint32_t>(event->result),
           versions.size());
  for (const SpaceWorkVersionInfo& version : versions) event->versions.PushBack(version);
  return event;
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::Revert(const SpaceWorkVersionInfo& version) {
  const auto result = works_.Revert(version);
  return result ? TellRevert(version.version_id, *result) : nullptr;
}

OrvaRemoteStorageImpl::Event OrvaRemoteStorageImpl::TellRevert(uint32_t version_id,
                                                               OrvaResult result) const {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::FireListRecentVersionResult] Call "
           "game_id={}, orva_id={}, result={}",
           session_.game.game_id, session_.game.user_id, static_cast<uint32_t>(result));
  auto event = session_.NewEvent<StorageSyncSpecifiedVersionResult>();
  event->result = result;
  event->version_id = version_id;
  return event;
}

}  // namespace pelmo
