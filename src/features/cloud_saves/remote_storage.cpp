#include "cloud_saves/remote_storage.h"

#include <set>
#include <utility>

#include "base/catch_all.h"
#include "base/log.h"
#include "core/common_info.h"
#include "core/sdk_global.h"
#include "link/named_pipe_mgr.h"
#include "platform/clock.h"
#include "storage/storage_helper.h"
#include "tasks/task.h"
#include "works/user_space.h"
#include "works/work_events.h"

namespace pelmo {
namespace {

/// In a game the saves lie where the client, or the first who asks, says. All others are strangers.
bool ClaimFolder(const std::string& storage_root) {
  if (OrvaSDKGlobal::Instance().GetOrvaSDKType() != kGameSide) return true;
  const size_t name = storage_root.find_last_of("\\/");
  if (name == storage_root.npos || storage_root.substr(name + 1) != "cloud_storage") return false;
  CommonInfo& common = CommonInfo::Instance();
  const std::string parent = storage_root.substr(0, name);
  if (common.GetWStringValue(FolderKey::kCloudRootFolder).empty() &&
      !StorageHvbHelperImpl::Instance().IsFolderInUse()) {
    return common.SetWStringValue(FolderKey::kCloudRootFolder, parent);
  }
  return platform::RealPath(StorageHvbHelperImpl::PlayerFolder()) == platform::RealPath(parent);
}

/// How many players have left.
Guarded<uint64_t>& PlayersBefore() {
  static auto& count = *new Guarded<uint64_t>;
  return count;
}

using Synchronisers = std::set<OrvaRemoteStorageImpl*>;

Guarded<Synchronisers>& AllSynchronisers() {
  static auto& all = *new Guarded<Synchronisers>;
  return all;
}

}  // namespace

void OrvaRemoteStorageImpl::OnGameStarts(OrvaGameID game) {
  AllSynchronisers().With([=](const Synchronisers& all) {
    for (OrvaRemoteStorageImpl* const one : all) {
      if (one->direction_ != Direction::kDownload || one->game_info_.game_id != game) continue;
      std::lock_guard lock(one->work_lock_);
      if (one->space_work_) one->space_work_->CancelSync();
    }
  });
}

void OrvaRemoteStorageImpl::OnPlayerLeaves() {
  PlayersBefore().With([](uint64_t& count) { ++count; });
}

bool OrvaRemoteStorageImpl::HasPlayerLeft() const { return PlayersBefore().Get() != player_; }

/// For the player of this run: his game finds its saves by it.
void OrvaRemoteStorageImpl::KeepStorageID(OrvaSpaceWorkID id) const {
  PlayersBefore().With([&](uint64_t count) {
    if (count != player_) return;
    if (id == 0) {
      StorageHvbHelperImpl::Instance().ForgetStorageID(game_info_.game_id);
    } else {
      StorageHvbHelper::Instance().SetStorageID(game_info_.game_id, id);
    }
  });
}

OrvaRemoteStorageImpl::OrvaRemoteStorageImpl() {
  CallbackMgr::Instance().AddCallback(kSWInternalRemoteStorageSyncResult, this);
  AllSynchronisers().With([this](Synchronisers& all) { all.insert(this); });
}

OrvaRemoteStorageImpl::~OrvaRemoteStorageImpl() {
  AllSynchronisers().With([this](Synchronisers& all) { all.erase(this); });
  CallbackMgr::Instance().RemoveCallback(kSWInternalRemoteStorageSyncResult, this);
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
  auto saves = std::make_unique<LocalSaves>(info);
  is_init_ok_ = info.game_id != 0 && info.user_id != 0 && !info.file_path.empty() &&
                ClaimFolder(saves->storage_root());
  if (is_init_ok_) {
    game_info_ = info;
    saves_ = std::move(saves);
    service_ = info.game_id == kStorageServiceGame
                   ? std::make_unique<StorageServiceRoute>(
                         info, [this] { return request_stopped_ || HasPlayerLeft(); })
                   : nullptr;
    if (OrvaSDKGlobal::Instance().IsPlatformOffline()) {
      StorageHvbHelper::Instance().SetStorageID(info.game_id, saves_->FindLocalWork());
    }
    ReportQuality(26, info.use_fixed_path, 0);
  }
  ORVA_LOG(kTrace, "{}{}", kName, is_init_ok_ ? "Success" : "Failed");
  turn_.Set(Turn::kNobodys);
  return is_init_ok_;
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
  request_stopped_ = false;
  queue_ =
      PostQueuedAsyncTask(queue_, [self = shared_from_this(), player = PlayersBefore().Get(),
                                   event = std::move(*failure), work = std::move(work)]() mutable {
        self->is_canceled_ = false;
        self->player_ = player;
        CatchAll("[OrvaRemoteStorageImpl]", [&] { event = work(); });
        self->direction_ = Direction::kNone;
        self->EndTurn();
        if (event) CallbackMgr::Instance().FireEvent(std::move(event));
      });
  return true;
}

void OrvaRemoteStorageImpl::BeginSynchronize(bool first_time, bool auto_sync) {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::BeginSynchronize] Call, game_id={}, "
           "first_time={}, auto_sync={}",
           game_info_.game_id, first_time, auto_sync);
  auto failure = NewStorageEvent<StorageBeginSyncResult>();
  failure->code = kSDKErrorSyncError;
  failure->auto_sync = auto_sync;
  if (!is_init_ok_) {
    ReportQuality(18, 1, 0);
    ORVA_LOG(kError,
             "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::BeginSynchronize] is_init_ok_ false");
  }
  Run(std::move(failure), [this, first_time, auto_sync] {
    first_time_ = first_time;
    auto_sync_ = auto_sync;
    sync_start_tick_ = static_cast<uint32_t>(platform::TickCount());
    return service_ ? CheckServiceStatus() : CheckStatus();
  });
}

void OrvaRemoteStorageImpl::SynClientFromSvr() {
  ORVA_LOG(kTrace, "[OrvaRemoteStorageImpl::SynClientFromSvr]SynClientFromSvr;");
  auto failure = NewStorageEvent<StorageDownloadResult>();
  failure->code = kSDKErrorDownloadFailed;
  failure->auto_sync = auto_sync_;
  if (!is_init_ok_) {
    ReportQuality(18, 20, 0);
    ORVA_LOG(kError, "[OrvaRemoteStorageImpl::SynClientFromSvr]is_init_ok_ false");
  }
  Run(std::move(failure), [this] {
    if (service_) return DownloadFromService();
    return IsGameRunning() ? DownFileEvent(kSDKErrorDownloadFailed) : Download();
  });
}

void OrvaRemoteStorageImpl::SynSvrFromClient() {
  ORVA_LOG(kTrace, "[OrvaRemoteStorageImpl::SynSvrFromClient]SynSvrFromClient;");
  auto failure = NewStorageEvent<StorageUploadResult>();
  failure->code = kSDKErrorUploadFailed;
  if (!is_init_ok_) {
    ReportQuality(18, 22, 0);
    ORVA_LOG(kError, "[OrvaRemoteStorageImpl::SynSvrFromClient]is_init_ok_ false");
  }
  Run(std::move(failure), [this] { return service_ ? UploadToService() : Upload(); });
}

void OrvaRemoteStorageImpl::Run(Event failure, std::function<Event()> work) {
  if (!BeginRun(&failure, std::move(work))) CallbackMgr::Instance().FireEvent(std::move(failure));
}

bool OrvaRemoteStorageImpl::GetQuota(uint32_t* total_quota_bytes, uint32_t* available_quota_bytes) {
  if (total_quota_bytes == nullptr || available_quota_bytes == nullptr) return false;
  std::lock_guard lock(setup_lock_);
  const uint64_t total = game_info_.total_quota;
  uint64_t used = 0;
  if (is_init_ok_) used = service_ ? service_->GetUsedSize() : saves_->GetNeedUploadFilesSize();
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
           auto_sync_.load());
  auto_sync_ = auto_sync;
}

void OrvaRemoteStorageImpl::CancelSync() {
  ORVA_LOG(kTrace, "[OrvaRemoteStorageImpl::CancelSync]Call");
  const Direction direction = direction_;
  std::lock_guard lock(work_lock_);
  if (!space_work_) {
    ORVA_LOG(kError, "[OrvaRemoteStorageImpl::CancelSync]space_work_ == NULL");
    return;
  }
  // Before the work is told: it answers at once.
  const bool was_canceled = is_canceled_.exchange(true);
  if (space_work_->CancelSync() != kSuccess) {
    is_canceled_ = was_canceled;  // too late, or once more
    return;
  }
  if (direction == Direction::kNone) {  // the first upload, whose check still tells how it ended
    ReportQuality(25, 1, 3);
    return;
  }
  turn_.With([](Turn& turn) {
    if (turn == Turn::kTaken) turn = Turn::kCanceled;
  });
  const bool is_download = direction == Direction::kDownload;
  last_result_ = is_download ? kSDKErrorDownloadCanceled : kSDKErrorUploadCanceled;
  ReportQuality(25, is_download ? 1 : 2, is_download ? 1 : 0);
}

bool OrvaRemoteStorageImpl::AsyncListRecentStorages() {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::AsyncListRecentStorages] Call "
           "game_id={}, orva_id={}",
           game_info_.game_id, game_info_.user_id);
  if (!is_init_ok_) {
    return ORVA_FAIL(false,
                     "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::AsyncListRecentStorages] not "
                     "inited");
  }
  Event failure = NewStorageEvent<StorageListRecentVersionResult>();
  failure->result = kFailure;
  return BeginRun(&failure, [this] { return ListVersions(); });
}

bool OrvaRemoteStorageImpl::AsyncRevertStorageToVersion(const SpaceWorkVersionInfo& version) {
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::AsyncRevertStorageToVersion] Call "
           "game_id={}, orva_id={}, version_id={}",
           game_info_.game_id, game_info_.user_id, version.version_id);
  {
    std::lock_guard lock(work_lock_);
    if (!space_work_ || space_work_->GetSpaceWorkID() == 0) {
      return ORVA_FAIL(
          false,
          "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::AsyncRevertStorageToVersion] no "
          "spacework id");
    }
  }
  Event failure = SyncSpecifiedVersionResult(version.version_id, kFailure);
  return !service_ && !IsGameRunning() &&
         BeginRun(&failure, [this, version] { return Revert(version); });
}

bool OrvaRemoteStorageImpl::IsGameRunning() const {
  std::vector<uint32_t> processes;
  return OrvaSDKGlobal::Instance().GetOrvaSDKType() == kPlatformSide &&
         NamedPipeMgr::Instance().GetGameProcess(game_info_.game_id, &processes) &&
         !processes.empty();
}

bool OrvaRemoteStorageImpl::IsGameElsewhere() const {
  if (saves_->is_fixed() || !IsGameRunning()) return false;
  const OrvaSpaceWorkID work = space_work_ ? space_work_->GetSpaceWorkID() : 0;
  return work == 0 || StorageHvbHelper::Instance().GetStorageID(game_info_.game_id) != work;
}

void OrvaRemoteStorageImpl::OnOrvaEvent(uint32_t /*event_id*/, EventBase* event) {
  const auto& result = static_cast<const SWInternalRemoteStorageSyncResult&>(*event);
  std::lock_guard work(work_lock_);
  if (result.space_work != space_work_.get()) return;
  std::lock_guard lock(answer_lock_);
  answer_ = {result.result, result.restore_status};
  answered_.notify_all();
}

}  // namespace pelmo
