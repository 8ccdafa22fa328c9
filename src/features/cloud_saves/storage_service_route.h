// Stores the saves of a game in the storage service, as one old game still does. The service keeps
// each version of each save as an object of its own, and an INI file that describes all of them. An
// upload takes effect with its last object, the label.
//
// Uploads first copy the saves into a folder beside them, and downloads first write to that folder.
// The INI file on this machine describes the saves that the cloud had after the last transfer. The
// storage helper's description tells what the game has changed since, so each run reads it again.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/guarded.h"
#include "cloud_saves/ini_description.h"
#include "cloud_saves/saves_route.h"
#include "cloud_saves/storage_service.h"
#include "cloud_saves/sync_session.h"
#include "storage/storage_folder.h"

namespace pelmo {

inline constexpr OrvaGameID kStorageServiceGame = 2000001;

class StorageServiceRoute final : public SavesRoute {
 public:
  explicit StorageServiceRoute(const SyncSession& session);

  bool CheckStatus(StorageBeginSyncResult* result) override;
  bool Download(StorageDownloadResult* result) override;
  bool Upload(StorageUploadResult* result) override;
  /// Counts only the saves of the last transfer.
  uint64_t GetUsedSize() const override;

 private:
  /// The content of the cloud when a run has looked at it.
  struct Cloud {
    bool has_storage = false;
    std::string version;  // of its description; empty without one
    Descriptions files;
  };

  struct Totals {
    bool has_files = false;
    uint64_t size = 0;
    uint32_t time_stamp = 0;  // of the newest file
  };
  static Totals TotalsOf(const Descriptions& files);
  Totals LocalTotals();
  Totals CloudTotals() const;

  uint32_t Compare();
  std::optional<Cloud> LookAtCloud(const StorageService::Folder& labels);
  std::optional<Cloud> FetchDescription(const StorageService::Object& newest);
  std::optional<Descriptions> ReadLocal();
  static SaveDifferences Differences(const Descriptions& local, const Cloud& cloud);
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

  uint32_t ChangedCount() const { return static_cast<uint32_t>(changed_.Get().size()); }

  const SyncSession& session_;
  const StorageService service_;
  StorageFolder saves_;
  const std::string copy_root_;  // removed after each transfer
  const StorageFolder copy_;
  const std::string description_file_;

  /// The content of the cloud that the last check has reported to the player. Reset after the next
  /// transfer.
  std::optional<Cloud> cloud_;
  std::string staged_version_;  // the version of the cloud's description in `copy_`
  Guarded<std::vector<std::string>> changed_;

  // Data of an upload.
  std::string upload_version_;
  bool knows_root_ = false;
  std::map<std::string, int64_t> copied_;  // the write times of the saves before they were copied
};

}  // namespace pelmo
