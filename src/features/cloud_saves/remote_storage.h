// The synchroniser of a game's saves. It starts runs on a worker, and fires an event with the
// result of each. The runs themselves are in the routes (saves_route.h).
//
// There is only one run at a time, which ends when its event is fired. Requests that come meanwhile
// are refused.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

#include "base/guarded.h"
#include "cloud_saves/local_saves.h"
#include "cloud_saves/storage_service_route.h"
#include "cloud_saves/sync_session.h"
#include "cloud_saves/work_route.h"
#include "orva/remote_storage.h"

namespace pelmo {

class OrvaRemoteStorageImpl final : public std::enable_shared_from_this<OrvaRemoteStorageImpl> {
 public:
  OrvaRemoteStorageImpl();
  ~OrvaRemoteStorageImpl();

  bool Initial(const RemoteStorageGameInfo& info);
  void BeginSynchronize(bool first_time, bool auto_sync);
  void SynClientFromSvr();
  void SynSvrFromClient();
  bool GetQuota(uint32_t* total_quota_bytes, uint32_t* available_quota_bytes);
  void CancelSync();
  bool AsyncListRecentStorages();
  bool AsyncRevertStorageToVersion(const SpaceWorkVersionInfo& version);
  void SetIsAutoSync(bool auto_sync);

  /// Must be called before another player signs in: the current runs then end as failures.
  static void OnPlayerLeaves() { SyncSession::OnPlayerLeaves(); }
  /// Must be called when a game has started, before it learns where its saves are. Downloads that
  /// would replace them end as failures.
  static void OnGameStarts();

  // Only for the game that uses the storage service.
  void BeginSynchronize() { BeginSynchronize(true, session_.auto_sync); }
  /// Ends the current run before its next request, without an event. Later runs aren't affected.
  void SetRequestStopped(bool stopped) { session_.is_stopped = stopped; }

 private:
  using Event = std::unique_ptr<EventBase>;

  void UseSaves(std::shared_ptr<LocalSaves> saves);

  /// Reserves the synchroniser for a run. False while there is another one. After a cancelled run
  /// the caller may follow before that run has ended, since no event tells its end: the next run
  /// then waits on the worker.
  bool TakeTurn(bool may_follow);
  void EndTurn();
  /// Calls `work` on a worker, and fires the event that it returns; the next run may begin before
  /// that. A null event means that the run was cancelled. If `work` throws, `failure` is fired
  /// instead. Returns false and leaves `failure` to the caller while there is another run.
  bool BeginRun(Event* failure, std::function<Event()> work);
  /// Does the same, but also fires `failure` when the request is refused.
  void Run(Event failure, std::function<Event()> work);

  // The runs. They return the event for the game.

  Event CheckStatus();
  Event Download();
  Event TellDownload(std::unique_ptr<StorageDownloadResult> event);
  Event Upload();
  Event ListVersions();
  Event Revert(const SpaceWorkVersionInfo& version);
  Event TellRevert(uint32_t version_id, OrvaResult result) const;
  /// Keeps the result for the next check. The storage service doesn't use it.
  void NoteResult(uint32_t code);

  SavesRoute& route() { return service_ ? static_cast<SavesRoute&>(*service_) : works_; }

  std::mutex setup_lock_;  // `GetQuota` may be called during `Initial`
  std::atomic<bool> is_init_ok_ = false;
  SyncSession session_;
  std::shared_ptr<LocalSaves> saves_;
  WorkRoute works_{&session_};
  std::unique_ptr<StorageServiceRoute> service_;  // only for the game that uses the storage service

  enum class Turn { kNobodys, kTaken, kCanceled, kFollowed };
  Guarded<Turn> turn_;
  std::atomic<uint32_t> queue_ = 0;  // the task queue of the runs
};

/// The object that callers get and release. The synchroniser lives until its last run has ended.
class OrvaRemoteStorage final : public IOrvaStorage {
 public:
  OrvaRemoteStorage() : impl_(std::make_shared<OrvaRemoteStorageImpl>()) {}

  bool Initial(const RemoteStorageGameInfo& info) override { return impl_->Initial(info); }
  void BeginSynchronize(bool first_time, bool auto_sync) override {
    impl_->BeginSynchronize(first_time, auto_sync);
  }
  void SynClientFromSvr() override { impl_->SynClientFromSvr(); }
  void SynSvrFromClient() override { impl_->SynSvrFromClient(); }
  void SetRequestStopped(bool stopped) override { impl_->SetRequestStopped(stopped); }
  bool GetQuota(uint32_t* total_quota_bytes, uint32_t* available_quota_bytes) override {
    return impl_->GetQuota(total_quota_bytes, available_quota_bytes);
  }
  void CancelSync() override { impl_->CancelSync(); }
  bool AsyncListRecentStorages() override { return impl_->AsyncListRecentStorages(); }
  bool AsyncRevertStorageToVersion(const SpaceWorkVersionInfo& version) override {
    return impl_->AsyncRevertStorageToVersion(version);
  }
  void SetIsAutoSync(bool auto_sync) override { impl_->SetIsAutoSync(auto_sync); }
  void BeginSynchronize() override { impl_->BeginSynchronize(); }

 private:
  const std::shared_ptr<OrvaRemoteStorageImpl> impl_;
};

}  // namespace pelmo
