// The storage component of the game, and the operations on saves that other features use.
//
// The platform's client names the folder of the saves. Without a client, each player has a folder
// beside the program.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "base/guarded.h"
#include "orva/storage.h"
#include "storage/storage_file.h"
#include "storage/storage_folder.h"
#include "storage/stream_file.h"

namespace pelmo {

class StorageHvbHelperImpl final : public StorageHvbHelper {
 public:
  static StorageHvbHelperImpl& Instance();

  // storage_helper.cpp
  IOrvaFile* OpenFile(const OrvaBaseString& name, OrvaResult* result) override;
  IOrvaFile* CreateFile(const OrvaBaseString& name, OrvaResult* result) override;
  bool IsFileExist(const OrvaBaseString& name) override;
  bool ListFiles(OrvaArray<OrvaBaseString>* names) override;
  OrvaResult RemoveFile(const OrvaBaseString& name) override;
  bool FilePersisted(const OrvaBaseString& name) override;
  OrvaResult GetFileTimestamp(const OrvaBaseString& name, uint64_t* time_stamp) override;
  uint32_t GetFileCount() override;
  OrvaResult GetFileNameAndSize(uint32_t index, OrvaBaseString* name, uint64_t* size) override;
  uint32_t ReservedFirst(uint32_t) override { return 0; }
  uint32_t ReservedSecond(uint32_t, uint32_t) override { return 0; }

  // storage_settings.cpp
  OrvaResult AsyncQueryQuota() override;
  OrvaResult SetSyncFileOption(const OrvaBaseString& name,
                               const OrvaSyncFileOption& option) override;
  bool IsCloudStorageEnabledForApp() override;
  bool IsCloudStorageEnabledForPlayer() override;
  bool IsCloudStorageEnabledForApp(OrvaGameID game_id) const;
  bool IsCloudStorageEnabledForPlayer(OrvaGameID game_id) const;
  void SetCloudStorageEnabledForPlayer(OrvaGameID game_id, bool enabled) override;
  void SetCloudStorageEnabledForApp(OrvaGameID game_id, bool enabled) override;
  bool SyncCloudStorageEnabledInfoToGame(OrvaGameID game_id) override;
  void SetStorageID(OrvaGameID game_id, uint64_t storage_id) override;
  uint64_t GetStorageID(OrvaGameID game_id) override;
  /// The same for one player: the platform's program may carry the saves of several. 0 means that
  /// the player's saves have no work.
  void SetStorageID(OrvaGameID game_id, OrvaID player, uint64_t storage_id);
  uint64_t GetStorageID(OrvaGameID game_id, OrvaID player) const;

  // stream_files.cpp
  IOrvaStreamFile* OpenStreamFile(const OrvaBaseString& name, const OrvaStreamFileOption& option,
                                  OrvaResult* result) override;
  OrvaResult AsyncListStreamFiles(const OrvaBaseString& pattern,
                                  const OrvaListStreamFileOption& option,
                                  const OrvaBaseString& user_data) override;
  OrvaResult AsyncRenameStreamFile(const OrvaBaseString& name, const OrvaBaseString& new_name,
                                   const OrvaBaseString& user_data) override;
  OrvaResult AsyncDeleteStreamFile(const OrvaBaseString& name,
                                   const OrvaBaseString& user_data) override;
  /// Must be called when a stream file was cancelled: the next `OpenStreamFile` with its name
  /// creates a new object.
  void ForgetStreamFile(const OrvaStorageStreamFile& file);
  /// Runs a task after all others that were posted for the same name, through any file object.
  void PostStreamTask(const std::string& name, Task task);
  /// Starts to give a closed file its final name in the store. `Shutdown` waits for this.
  void PostFinishClose(const std::shared_ptr<StreamPlace>& place, const std::string& name);
  /// Does the same for files that earlier runs of the game have closed, and could not rename
  /// before they ended. Call it once the folder of the saves is known.
  void FinishClosesOfLastGames();

  // cloud.cpp
  IOrvaStorage* CreateRemoteStorage() override;
  OrvaResult FileShareToSpaceWork(const OrvaShareStorageToSpaceWorkOption* option,
                                  const OrvaBaseString& user_data) override;

  /// The path of the player's saves, which ends with a "\"; empty without a player. Creates the
  /// folder.
  std::string GetStorageRootPath();
  /// The same folder. Null without a player.
  std::shared_ptr<StorageFolder> Folder();

  /// Functions of the cloud features, which depend on this one. Without them, the operations that
  /// use them fail.
  struct CloudPartners {
    IOrvaStorage* (*create_remote_storage)() = nullptr;
    OrvaResult (*share_to_space_work)(const OrvaShareStorageToSpaceWorkOption& option,
                                      const OrvaBaseString& user_data) = nullptr;
    /// Completes a replacement of the saves that was interrupted when a process was killed.
    void (*finish_replacement)(const std::string& cloud_storage, uint64_t storage_id) = nullptr;
    /// The work in whose folder this machine has the saves; 0 when there is none.
    uint64_t (*find_work)(const std::string& cloud_storage) = nullptr;
  };
  void SetPartners(const CloudPartners& partners) { partners_ = partners; }

  /// The folder that contains the player's "cloud_storage" folder; empty without a player.
  static std::string PlayerFolder();
  /// The same for a player who is just signing in or out.
  static std::string FolderOf(OrvaID player);
  /// Whether the game has opened saves since the player signed in. The saves can't move any more
  /// then.
  bool IsFolderInUse() const;
  /// Whether the game has a save of this player open. Completes the waiting writes of closed ones.
  bool HasOpenFiles();

  /// Must be called before another player signs in. Open files still belong to the player who
  /// opened them.
  void ForgetPlayer();
  /// Completes the waiting writes, and closes all files. No file can be opened afterwards. Closed
  /// stream files get their final names, as far as the time allows.
  void Shutdown();

 private:
  /// The platform's settings for a game.
  struct GameSettings {
    uint64_t storage_id = 0;
    OrvaID storage_owner = 0;  // the player whose saves these are; 0: whoever plays
    bool enabled_for_app = true;
    bool enabled_for_player = true;
  };
  struct Place {
    std::shared_ptr<StorageFolder> folder;
    bool is_in_use = false;
  };
  using Files = std::vector<std::shared_ptr<OrvaStorageFile::Pimpl>>;

  StorageHvbHelperImpl();
  GameSettings Settings(OrvaGameID game_id) const;
  void DoQueryQuota();

  OrvaResult CheckStreamFiles(const char* operation);
  std::shared_ptr<StreamPlace> CurrentStreamPlace();
  /// Opens a stream file, or adds a holder to an open one. Operations of the library itself pass no
  /// option, and get an object of their own.
  OrvaStorageStreamFile* OpenStreamFile(std::string_view name, const OrvaStreamFileOption* option,
                                        OrvaResult* result);
  std::shared_ptr<OrvaStorageStreamFile> OpenedStreamFile(const std::string& name,
                                                          const OrvaStreamFileOption* option);
  void CancelStreamFiles();
  void AwaitFinishedCloses(std::chrono::steady_clock::time_point end);

  std::shared_ptr<OrvaStorageFile::Pimpl> OpenedFile(const OrvaBaseString& name, bool create);
  void FinishClosed(const OrvaStorageFile::Pimpl& file);
  static void ForEachAtOnce(const Files& files, void (OrvaStorageFile::Pimpl::*end)());

  CloudPartners partners_;  // set once, before the first operation
  Guarded<std::map<OrvaGameID, GameSettings>> games_;
  Guarded<std::map<std::pair<OrvaGameID, OrvaID>, uint64_t>> storage_ids_;  // of single players
  Guarded<Place> place_;
  Guarded<Files> files_;  // open ones, and closed ones with waiting requests
  // The keys are names of objects in the store.
  Guarded<std::map<std::string, std::shared_ptr<OrvaStorageStreamFile>>> open_stream_files_;
  Guarded<std::map<std::string, uint32_t>> stream_queues_;
  std::mutex closes_lock_;
  std::condition_variable closes_finished_;
  uint32_t unfinished_closes_ = 0;
  std::atomic<bool> is_shut_down_ = false;
};

}  // namespace pelmo
