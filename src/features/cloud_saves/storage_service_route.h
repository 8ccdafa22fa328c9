// The older way of saves to the cloud, which one game still goes: the storage service keeps them
// file by file, each version as an object of its own, and an INI file that describes them. What an
// upload has brought counts once its label is there, the last object of all.
//
// Files arrive in a folder of their own beside the saves, and leave from there. The game works with
// the storage helper and its description; what waits there to be uploaded is looked up each time.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/guarded.h"
#include "cloud_saves/ini_description.h"
#include "cloud_saves/storage_service.h"
#include "orva/remote_storage.h"
#include "storage/storage_folder.h"

namespace pelmo {

inline constexpr OrvaGameID kStorageServiceGame = 2000001;

class StorageServiceRoute {
 public:
  /// `has_ended` is asked while something runs: whether that is to go no further.
  StorageServiceRoute(const RemoteStorageGameInfo& info, std::function<bool()> has_ended);

  // Runs: they block, and answer 0 or an `OrvaStorageSyncCode`.
  uint32_t CheckStatus();
  uint32_t Download();
  uint32_t Upload();

  struct Totals {
    bool has_files = false;
    uint64_t size = 0;
    uint32_t time_stamp = 0;  // of the newest file
  };
  Totals GetPellamLocalFileSize();
  Totals GetPellamServerFileSize() const;

  /// Saves that the last run was about. Any thread may ask.
  uint32_t ChangedCount() const;
  uint64_t GetUsedSize() const;

 private:
  /// What the cloud has, as it was when somebody looked.
  struct Cloud {
    bool has_storage = false;
    std::string version;  // of its description; empty without one
    Descriptions files;
  };

  std::optional<Cloud> LookAtCloud(const StorageService::Folder& labels);
  std::optional<Cloud> FetchDescription(const StorageService::Object& newest);
  std::optional<Descriptions> ReadLocal();
  static SaveDifferences Compare(const Descriptions& local, const Cloud& cloud);
  void DropUnfitNames(Descriptions* files) const;
  void DeleteCopy();

  bool FetchSaves();
  bool FetchFiles(const std::vector<std::string>& names, const Descriptions& files);
  bool TakeSaves(const std::vector<std::string>& names, Descriptions files);

  uint32_t SendSaves();
  uint32_t SendFiles(const std::vector<std::string>& names, Descriptions* files);
  uint32_t SendFile(const std::string& name);
  bool PrepareFolder(const std::string& name);
  bool CreateLabel();
  void SetFilesToNormal(const Descriptions& sent);

  const uint64_t total_quota_;
  const StorageService service_;
  StorageFolder saves_;
  const std::string copy_root_;  // with nothing else in it
  const StorageFolder copy_;
  const std::string description_file_;

  std::optional<Cloud>
      cloud_;  // as the player knows it; none once he has been given what he wanted
  std::string staged_version_;  // of the cloud's description that lies in `copy_`
  Guarded<std::vector<std::string>> changed_;

  // Of an upload.
  std::string upload_version_;
  bool knows_root_ = false;
  std::map<std::string, int64_t> copied_;  // when each save was last written before it was copied
};

}  // namespace pelmo
