// Carries a player's saves of one game between this machine and the cloud. The platform's program
// ("orva/platform_side.h") does so before it starts a game and after the game has ended; a game
// without the platform's client may do it itself.
//
//   IOrvaStorage* saves = StorageHvbHelper::Instance().CreateRemoteStorage();
//   saves->Initial(info);
//   saves->BeginSynchronize(true, false);
//
// A `StorageBeginSyncResult` then tells whether something is to be carried, and which way. Sign in
// first. Each `IOrvaStorage` does one thing at a time: what it is asked for meanwhile fails, and
// changes nothing. A platform's program that starts beside running games calls `AddGame` for each
// of them first: nobody else keeps a download from replacing saves under a game.
//
// Operations without a result are always answered by their event, also when they are refused. How
// it ended says its `code`, not its `result`.
#pragma once

#include <cstdint>

#include "orva/component.h"
#include "orva/event.h"
#include "orva/space_work.h"

namespace pelmo {

/// The `code` of these events, where it is not 0.
enum OrvaStorageSyncCode : std::uint32_t {
  kSDKErrorSyncError = 1062010,         // it could not be found out: see `BeginSynchronize`
  kSDKErrorSyncConflict = 1062011,      // both sides have changed: ask the player
  kSDKErrorSyncNeedDownload = 1062012,  // the cloud has newer saves
  kSDKErrorSyncNeedUpload = 1062013,    // this machine has
  kSDKErrorDownloadFailed = 1062014,
  kSDKErrorUploadFailed = 1062015,
  kSDKErrorUploadTooBig = 1062016,
  kSDKErrorDownloadCanceled = 1062017,
  kSDKErrorUploadCanceled = 1062018,
  kSDKErrorDownloadContentError = 1062019,  // the old saves are in `backup_path`
  kSDKErrorNotSamePlayer = 1062020,         // the game's own folder holds another player's saves
  /// The saves come from a game that crashed: ask the player. This is reported once; the next check
  /// wants these saves uploaded, like any others.
  kSDKErrorGameCrash = 1062021,
};

struct RemoteStorageGameInfo {
  OrvaGameID game_id = 0;
  OrvaID user_id = 0;
  std::uint64_t session_id = 0;
  /// The folder of the saves, which must be called "cloud_storage". With the platform's client it
  /// lies in the `user_data_path` that the game is told. Without the client a game can choose its
  /// place before it first uses saves; otherwise it lies in the folder "PLAYER" beside the program,
  /// and nothing can be saved if the player can't write there, as after an installation for all
  /// users. Choose a different place for each player: whoever signs in takes over the saves that
  /// lie there, and uploads them.
  OrvaBaseString file_path;
  std::uint32_t total_quota = 0;   // bytes
  OrvaBaseString fixed_file_path;  // with `use_fixed_path`: where the game itself keeps its saves
  bool use_fixed_path = false;
};

struct StorageBeginSyncResult : OrvaEvent<kStorageBeginSyncResult> {
  std::uint32_t code = 0;              // 0: nothing to do
  std::uint64_t server_file_size = 0;  // bytes in the cloud
  std::uint64_t local_file_size = 0;   // and those that an upload would send
  bool has_server_file = false;
  bool has_local_file = false;
  std::uint32_t server_time_stamp = 0;  // of the last change, seconds since 1970
  std::uint32_t local_time_stamp = 0;
  bool auto_sync = false;
};

struct StorageDownloadResult : OrvaEvent<kStorageDownloadResult> {
  std::uint32_t code = 0;
  std::uint32_t file_count = 0;  // 0 also for games whose saves are kept as a work
  OrvaBaseString backup_path;
  bool auto_sync = false;
};

struct StorageUploadResult : OrvaEvent<kStorageUploadResult> {
  std::uint32_t code = 0;
  std::uint32_t file_count = 0;  // 0 also for games whose saves are kept as a work
};

/// Of a transfer. With `auto_sync` nobody is told of it.
struct StorageSyncProgress : OrvaEvent<kStorageSyncProgress> {
  std::uint32_t progress = 0;   // percent
  std::uint32_t left_time = 0;  // seconds
};

// These have a `result`.

struct StorageListRecentVersionResult : OrvaEvent<kStorageListRecentVersionResult> {
  OrvaArray<SpaceWorkVersionInfo> versions;
};

struct StorageSyncSpecifiedVersionResult : OrvaEvent<kStorageSyncSpecifiedVersionResult> {
  std::uint32_t version_id = 0;
};

class IOrvaStorage : public IOrvaComponent {
 public:
  // Games call these operations by position: a new one comes last.

  /// False when it lacks a game, a player or a folder, or when the saves lie elsewhere. Also false
  /// while something runs, which may take some frames to end after `CancelSync`: call it again
  /// then.
  virtual bool Initial(const RemoteStorageGameInfo& info) = 0;

  /// `first_time` before the game, not after it. Answered by a `StorageBeginSyncResult`. Its
  /// `kSDKErrorSyncError` mostly means that the servers can't be reached, but also that the saves
  /// can't move yet: a process of the game has run since before the cloud knew them, or a game that
  /// carries its saves itself has one open. In both cases the player can go on with the saves on
  /// this machine. Check again when the game has ended, or has closed its save.
  virtual void BeginSynchronize(bool first_time, bool auto_sync) = 0;
  /// Takes the cloud's saves. Answered by a `StorageDownloadResult`. It fails while the game runs,
  /// and when the game starts meanwhile. After `kSDKErrorNotSamePlayer` it makes room for this
  /// player, and the other one finds his saves when he comes back.
  virtual void SynClientFromSvr() = 0;
  /// Gives this machine's saves to the cloud. Answered by a `StorageUploadResult`.
  virtual void SynSvrFromClient() = 0;
  /// Ends what runs, for games whose saves are not kept as a work. No event follows for it.
  virtual void SetRequestStopped(bool stopped) = 0;
  virtual bool GetQuota(std::uint32_t* total_quota_bytes, std::uint32_t* available_quota_bytes) = 0;
  /// Ends a transfer. No event follows for it, and whatever is to come next may be asked for at
  /// once. A check that was uploading fails.
  virtual void CancelSync() = 0;

  /// True is answered by a `StorageListRecentVersionResult`.
  virtual bool AsyncListRecentStorages() = 0;
  /// Back to one of them; not while the game runs. True is answered by a
  /// `StorageSyncSpecifiedVersionResult`. Upload that version then (`SynSvrFromClient`): otherwise
  /// the next check reports a conflict.
  virtual bool AsyncRevertStorageToVersion(const SpaceWorkVersionInfo& version) = 0;

  virtual void SetIsAutoSync(bool auto_sync) = 0;
  /// As before the game, for games whose saves are not kept as a work.
  virtual void BeginSynchronize() = 0;
};

}  // namespace pelmo
