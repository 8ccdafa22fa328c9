// A player's saves of one game on this machine. They lie in the player's "cloud_storage" folder
// until there is a work for them, and from then on in the work's folder. Some games keep them in a
// folder of their own.
//
// No function deletes a save. Saves that give way to others are set aside under another name.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/folder_tree.h"
#include "base/guarded.h"
#include "orva/remote_storage.h"
#include "storage/storage_folder.h"

namespace pelmo {

class LocalSaves {
 public:
  explicit LocalSaves(const RemoteStorageGameInfo& info);

  /// The "cloud_storage" folder, without a separator at its end.
  const std::string& storage_root() const { return root_; }
  bool is_fixed() const { return is_fixed_; }
  const std::string& fixed_folder() const { return fixed_folder_; }

  /// From now on the saves lie in this folder. It is empty while there is no work for them.
  void UseWorkFolder(const std::string& work_folder);
  /// The folder in which the saves lie now, with a separator at its end.
  std::string ContentRoot() const;

  /// 0 when nothing waits to be uploaded, else `kSDKErrorSyncNeedUpload`,
  /// `kSDKErrorSyncNeedDownload` or `kSDKErrorSyncConflict`.
  uint32_t CheckFilesStatusOfFolder(uint64_t server_size);
  /// False when the description may not be read.
  bool IsReadable();

  /// Moves saves that were written before the work was known into the work's folder. False when
  /// some are left.
  bool CutFilesFromStorageToSpaceWork();
  /// The same, also for a move that was cut off. False, without effect, when the player has to
  /// choose between the saves in both places.
  bool JoinStorageFiles();
  /// The work in whose folder the game finds its saves while the servers can't be asked. 0 when the
  /// saves lie in the "cloud_storage" folder itself.
  OrvaSpaceWorkID FindLocalWork() const;
  /// Whether there are saves in both places. Usually a move was cut off then.
  bool AreInBothFolders() const { return storage_->HasDescription() && FindLocalWork() != 0; }
  /// Does what `JoinStorageFiles` does, with the work that `FindLocalWork` finds.
  void JoinLocalWork();
  // The game's own folder has the saves of one player at a time. Those of other players wait beside
  // it.
  bool SetSavesAsideOf(OrvaID owner, bool copies);
  bool HasSavesAsideOf(OrvaID player) const;
  /// False, and without effect, while the folder has saves.
  bool TakeSavesBackOf(OrvaID player);
  std::vector<TreeEntry> FilesOfFixedFolder() const;
  /// Deletes what a killed process has left there of unfinished copies: they would be uploaded.
  void DeleteUnfinishedCopies() const;
  /// Moves some of these files beside the folder. They don't come back by themselves.
  void SetFilesAsideOf(OrvaID player, const std::vector<std::string>& files) const;
  /// Takes over the saves of a work that the cloud no longer has. They wait to be uploaded.
  void BringBackSavesOf(OrvaSpaceWorkID lost_work);

  /// For an upload: all files of the saves, with "/" between names, and their description.
  std::vector<std::string> FilesToUpload();
  /// Bytes of all saves that an upload would carry.
  uint64_t GetNeedUploadFilesSize();
  uint32_t GetLocalFileStamp();

  /// Sizes and write times of all saves. Stream files count only until they have their final names.
  using FileStates = std::map<std::string, std::pair<uint64_t, int64_t>>;
  FileStates GetFileStates() const;
  /// After a transfer: takes the marks from all saves that the game has not written or removed
  /// since `before`. An upload has given its files the time `upload_time`. With `knows_removals`
  /// the cloud knows which saves were removed, and their records go.
  void SetFilesToNormal(const FileStates& before, int64_t upload_time, bool knows_removals);
  /// To be called after a download. The cloud's saves take the place of those in the
  /// "cloud_storage" folder itself. `backup` is the one that the download has made first.
  void TakeOverDownloaded(const std::string& backup);
  /// Keeps the saves that are never uploaded, and the stream files that wait for their names. A
  /// download drops them, or replaces them by older ones that were still shared. They are moved
  /// from `copy`: the backup that each download makes first, or the folder where the game wrote
  /// before the work was known. Unless the saves are as `right_after_download`, the game may have
  /// changed or removed them since.
  void KeepUnsharedSaves(const std::string& copy, bool right_after_download);
  /// To be called after `KeepUnsharedSaves`. Removes the records of saves that other machines never
  /// upload, but have in the description that came from the cloud.
  void ForgetSavesOfOthers();
  /// Marks all saves, so that the next check finds them changed.
  void SetFilesModified();

 private:
  /// Sets the saves in the "cloud_storage" folder itself aside.
  void SetStorageFilesAside();
  /// Deletes old saves whose names differ only in case from those of downloaded ones.
  void RemoveOtherSpellings();
  /// Whether saves in the "cloud_storage" folder itself wait to be uploaded.
  uint32_t CheckCloudStorageDirStatus();
  std::string AsideOf(OrvaID player) const { return fixed_folder_ + '_' + std::to_string(player); }
  std::shared_ptr<StorageFolder> Current() const {
    const auto work = work_.Get();
    return work ? work : storage_;
  }

  const std::string root_;
  const bool is_fixed_;
  const std::string fixed_folder_;
  const std::shared_ptr<StorageFolder> storage_;
  Guarded<std::shared_ptr<StorageFolder>> work_;  // other threads may ask for sizes at any time
};

}  // namespace pelmo
