// The work that contains a player's saves in the cloud. This class finds it on the servers or
// creates a new one, and uploads and downloads its content.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "cloud_saves/sync_decisions.h"
#include "cloud_saves/sync_session.h"
#include "orva/callback_mgr.h"
#include "works/space_work.h"

namespace pelmo {

class SavesWork final : public IOrvaEvent {
 public:
  enum class Direction {
    kNone,  // a first upload, which is part of a check
    kUpload,
    kDownload,
  };

  /// The outcome of a transfer.
  struct Transferred {
    OrvaResult result = kFailure;
    uint32_t restore_status = 0;
    bool has_started = true;
  };

  explicit SavesWork(const SyncSession& session);
  ~SavesWork();

  /// `fixed_folder` is the game's own folder with its saves; empty for most games.
  void SetFolders(std::string storage_root, std::string fixed_folder);

  // Only the current run may call these.

  bool is_open() const { return work_ != nullptr; }
  SpaceWork* operator->() const { return work_.get(); }
  SpaceWork& operator*() const { return *work_; }
  /// 0 when no work is open, and for a new one that the servers don't know yet.
  OrvaSpaceWorkID id() const { return work_ ? work_->GetSpaceWorkID() : 0; }

  /// Asks the servers for the player's work, and opens it with its latest record. Returns where
  /// this has failed, or `kNone`. A player without a work is no failure; then nothing is opened.
  SyncPlace Find();
  /// Creates a new work. Its first upload creates it on the servers, too.
  void Make();
  /// Opens the same work again, without the changes that an earlier run has made to the object.
  void Reopen();
  void Close();

  /// Uploads or downloads the work's content. Returns nothing when the transfer was cancelled.
  std::optional<Transferred> Transfer(Direction direction, const char* user_data);

  // These may be called on any thread.

  bool IsOnServers();
  /// Cancels the transfer. `on_canceled` is called before the run notices it.
  void Cancel(const std::function<void(Direction)>& on_canceled);
  /// Ends a download as a failure. Must be called when the game starts, since its saves must not be
  /// replaced while it runs.
  void EndDownload();

 private:
  struct Releaser {
    void operator()(SpaceWork* work) const { work->Release(); }
  };
  using Work = std::unique_ptr<SpaceWork, Releaser>;

  /// Opens a work of the servers, or creates a new one when `id` is 0.
  Work Open(OrvaSpaceWorkID id) const;
  void Replace(Work work);
  std::optional<Transferred> Carry(Direction direction, const char* user_data);
  bool MustEnd(Direction direction) const;
  void FireEstimate(LeftTime* left_time) const;

  /// Receives the result of a transfer.
  void OnOrvaEvent(uint32_t event_id, EventBase* event) override;

  const SyncSession& session_;
  std::string storage_root_, fixed_folder_;
  std::atomic<Direction> direction_ = Direction::kNone;

  /// Guards the members below. Only the run changes `work_`, so it may read it without the lock.
  std::mutex lock_;
  Work work_;
  bool is_canceled_ = false;
  std::condition_variable_any answered_;
  std::optional<Transferred> answer_;
};

}  // namespace pelmo
