// A player's saves of one game on this machine. They lie in his "cloud_storage" folder until there
// is a work for them, and in that work's folder from then on; or in a folder of the game's own.
//
// Nothing in here deletes a save. What a decision leaves behind is set aside under another name.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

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

  /// Where the saves lie now. `work_folder` is empty while there is no work for them.
  void UseWorkFolder(const std::string& work_folder);
  /// Ends with a separator.
  std::string ContentRoot() const;

  /// 0 when nothing waits to be uploaded, else `kSDKErrorSyncNeedUpload`,
  /// `kSDKErrorSyncNeedDownload` or `kSDKErrorSyncConflict`.
  uint32_t CheckFilesStatusOfFolder(uint64_t server_size);
  /// False when the description may not be read.
  bool IsReadable();

  /// Saves that were written while nobody knew the work: into its folder with them.
  void CutFilesFromStorageToSpaceWork();
  /// They give way to those that come from the cloud.
  void SetStorageFilesAside();
  /// The work in whose folder the game finds its saves, for when nobody can be asked; 0 while they
  /// lie in the "cloud_storage" folder.
  OrvaSpaceWorkID FindLocalWork() const;
  // The game's own folder has the saves of one player at a time. Those of others wait beside it.
  bool SetSavesAsideOf(OrvaID owner, bool copies);
  bool HasSavesAsideOf(OrvaID player) const;
  /// Only where no saves lie.
  bool TakeSavesBackOf(OrvaID player);
  /// Saves of a work that is gone from the cloud come back, and wait to be uploaded.
  void BringBackSavesOf(OrvaSpaceWorkID lost_work);

  /// For an upload: all files of the saves, with "/" between names, and their description.
  std::vector<std::string> FilesToUpload();
  /// Bytes of them.
  uint64_t GetNeedUploadFilesSize();
  uint32_t GetLocalFileStamp();

  /// Sizes and times; of stream files only those that wait for their names.
  using FileStates = std::map<std::string, std::pair<uint64_t, int64_t>>;
  FileStates GetFileStates() const;
  /// After a transfer: nothing waits any more but what a game has written or removed since
  /// `before`. Files that went up as they are have the time of that upload now. `knows_removals`:
  /// the cloud has the description as it is.
  void SetFilesToNormal(const FileStates& before, int64_t upload_time, bool knows_removals);
  /// Saves that stay on this machine are no part of any version, and still belong to the game, as
  /// do stream files that wait for their names. They are taken from the copy that a download leaves
  /// of all that was there before, or from where the game wrote before it knew the work. Later on
  /// it may have changed or removed them itself.
  void KeepUnsharedSaves(const std::string& copy, bool right_after_download);
  /// Before that: a save that came has taken the place of one whose name differs in case only.
  void RemoveOtherSpellings();
  /// After that: what stays on other machines is described, too, but does not come.
  void ForgetSavesOfOthers();
  /// The next check finds all of them changed.
  void SetFilesModified();

 private:
  /// Copies the saves that `KeepUnsharedSaves` may need. The description must not be locked
  /// meanwhile: a game that saves would have to wait until the copies are on the disk.
  void CopyUnsharedSaves(const StorageFolder& from, const Descriptions& files,
                         const StorageFolder& to);
  /// What waits in the "cloud_storage" folder itself.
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
  Guarded<std::shared_ptr<StorageFolder>> work_;  // others ask for sizes while a run changes it
};

}  // namespace pelmo
