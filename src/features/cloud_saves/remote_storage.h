// The synchroniser of one game's saves. In the cloud they are a work of their own; this object
// finds it, compares, and lets it carry them.
//
// One run goes on at a time, on a worker, from the question to its event. Whoever asks for
// something meanwhile is refused. What a run has found stays for the next one.
#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <initializer_list>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "base/guarded.h"
#include "cloud_saves/local_saves.h"
#include "cloud_saves/storage_service_route.h"
#include "cloud_saves/sync_decisions.h"
#include "orva/callback_mgr.h"
#include "orva/remote_storage.h"
#include "works/space_work.h"

namespace pelmo {

class OrvaRemoteStorageImpl final : public std::enable_shared_from_this<OrvaRemoteStorageImpl>,
                                    public IOrvaEvent {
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

  /// Before another player takes over: what goes on for this one ends as a failure.
  static void OnPlayerLeaves();
  /// Before the game can find its saves: downloads that would replace them then end as failures.
  static void OnGameStarts(OrvaGameID game);

  // For the game whose saves are no work.
  void BeginSynchronize() { BeginSynchronize(true, auto_sync_); }
  /// Ends what runs before its next request; no event follows. Anything that begins later runs.
  void SetRequestStopped(bool stopped) { request_stopped_ = stopped; }

 private:
  enum class Direction { kNone, kUpload, kDownload };

  struct WorkReleaser {
    void operator()(SpaceWork* work) const { work->Release(); }
  };
  using Work = std::unique_ptr<SpaceWork, WorkReleaser>;

  /// What became of a transfer; nothing for one that was cancelled.
  struct Transferred {
    OrvaResult result = kFailure;
    uint32_t restore_status = 0;
    bool has_started = true;
  };

  using Event = std::unique_ptr<EventBase>;

  /// False while something runs. Nobody is told when a cancelled run has ended: so the next one may
  /// come at once, and waits for that end on a worker.
  bool TakeTurn(bool may_follow);
  void EndTurn();
  /// Runs `work` on a worker, and fires what it answers: the next run may begin with that. Without
  /// any answer it was cancelled. `failure` is for a run that breaks off; it stays with the caller,
  /// and the answer is false, while something else runs.
  bool BeginRun(Event* failure, std::function<Event()> work);
  /// The same; a refusal is an event too.
  void Run(Event failure, std::function<Event()> work);

  // Runs.
  Event CheckStatus();
  Event Download();
  Event Upload();
  Event ListVersions();
  Event Revert(const SpaceWorkVersionInfo& version);

  /// 0, or the place at which it failed, as quality reports number them. No work is a success too.
  uint32_t FindWork();
  uint32_t OpenWork(OrvaSpaceWorkID id);
  void MakeWork();
  /// As it is on the servers, and without changes that an earlier run has left.
  bool ReopenWork();
  void UseWork();
  void KeepStorageID(OrvaSpaceWorkID id) const;
  bool HasPlayerLeft() const;
  /// When nobody can be asked.
  void UseLocalWork();
  uint32_t CheckFiles(uint64_t server_size);
  uint32_t CompareVersions(uint32_t folder_status);
  uint32_t DecideWithWork();
  uint32_t DecideWithoutWork();
  uint32_t FirstUpload();
  uint32_t CheckAtExit();
  std::optional<FixedFolder> GetFixedFolder() const;
  /// The game's own folder is this player's from now on.
  bool TakeFixedFolder(bool with_saves);
  /// When he comes back after somebody else.
  void TakeSavesBack();
  void GiveContent();
  /// All of it went up as it was at `before`.
  void TakeOverUploaded(const LocalSaves::FileStates& before);
  std::optional<Transferred> Transfer(Direction direction, const char* user_data);
  /// Its player has left, or a game has started whose saves it would replace.
  bool MustEnd(Direction direction) const;
  void FireEstimate(LeftTime* left_time);

  // The same for the game whose saves are no work.
  Event CheckServiceStatus();
  Event DownloadFromService();
  Event UploadToService();
  Event ServiceDownloadEvent(uint32_t code);

  // How runs end, with all that belongs to it.
  Event StatusCheckEvent(uint32_t code);
  Event DownFileEvent(uint32_t code);
  Event UploadFileEvent(uint32_t code);
  Event ListRecentVersionResult(OrvaResult result,
                                const std::vector<SpaceWorkVersionInfo>& versions);
  Event SyncSpecifiedVersionResult(uint32_t version_id, OrvaResult result) const;
  void FireSyncProgress(uint32_t progress, uint32_t left_time);

  template <class T>
  std::unique_ptr<T> NewStorageEvent() const {
    auto event = std::make_unique<T>();
    event->player = game_info_.user_id;
    event->game = game_info_.game_id;
    return event;
  }
  void Report(std::initializer_list<uint32_t> integers) const;
  /// Kind 18 is a failure; `step` is the place then.
  void ReportQuality(uint32_t kind, uint32_t step, uint32_t code) const;
  bool IsGameRunning() const;
  /// A game that runs has its saves in another place than the work's: none may be moved.
  bool IsGameElsewhere() const;

  /// The work's answer to a transfer.
  void OnOrvaEvent(uint32_t event_id, EventBase* event) override;

  std::mutex setup_lock_;  // between `Initial` and those who ask from outside of a run
  // Set by `Initial`, while nothing runs.
  RemoteStorageGameInfo game_info_;
  std::unique_ptr<LocalSaves> saves_;
  std::unique_ptr<StorageServiceRoute> service_;  // in place of `space_work_`; null for most games
  std::atomic<bool> is_init_ok_ = false;

  enum class Turn { kNobodys, kTaken, kCanceled, kFollowed };
  Guarded<Turn> turn_;
  std::atomic<uint32_t> queue_ = 0;  // of the runs
  std::atomic<bool> auto_sync_ = false;
  std::atomic<bool> is_canceled_ = false;
  std::atomic<bool> request_stopped_ = false;
  std::atomic<Direction> direction_ = Direction::kNone;
  std::atomic<uint32_t> last_result_ = 0;

  // Of the run.
  uint64_t player_ = 0;  // the how many-th of this process
  bool first_time_ = true;
  uint32_t sync_start_tick_ = 0;
  bool exit_remap_ = false;  // the first upload has made all of this machine's saves current

  std::mutex work_lock_;  // for those who look at the work from outside of the run
  Work space_work_;
  bool is_only_listed_ = false;  // it was opened for its versions: no check has compared it yet

  std::mutex answer_lock_;
  std::condition_variable_any answered_;
  std::optional<Transferred> answer_;
};

/// What a caller holds. The synchroniser itself lives until its run has ended.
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
