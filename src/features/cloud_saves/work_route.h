// Stores the saves of a game in a work of the player, as nearly all games do. A check compares this
// machine's saves with the work, and decides whether an upload or a download is needed.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "cloud_saves/local_saves.h"
#include "cloud_saves/saves_route.h"
#include "cloud_saves/saves_work.h"
#include "cloud_saves/sync_decisions.h"

namespace pelmo {

class WorkRoute final : public SavesRoute {
 public:
  explicit WorkRoute(SyncSession* session) : session_(*session), work_(*session) {}

  /// Must not be called during a run. Forgets the results of the last check.
  void SetSaves(std::shared_ptr<LocalSaves> saves);

  bool CheckStatus(StorageBeginSyncResult* result) override;
  bool Download(StorageDownloadResult* result) override;
  bool Upload(StorageUploadResult* result) override;
  uint64_t GetUsedSize() const override { return saves_->GetNeedUploadFilesSize(); }

  // Runs for older versions.
  OrvaResult ListVersions(std::vector<SpaceWorkVersionInfo>* versions);
  /// Returns nothing when the run was cancelled.
  std::optional<OrvaResult> Revert(const SpaceWorkVersionInfo& version);

  /// Callers outside of a run may only use the operations for any thread.
  SavesWork& work() { return work_; }

 private:
  // The steps of a check. Those that return a number return 0 or an `OrvaStorageSyncCode`.
  uint32_t Check();
  uint32_t CheckAtExit();
  uint32_t CheckFiles(uint64_t server_size);
  uint32_t CompareVersions(uint32_t folder_status);
  uint32_t DecideWithWork();
  uint32_t DecideWithoutWork();
  uint32_t FirstUpload();
  void FinishRecords(const SpaceWorkLocalPaths& formal);
  static bool HasUploadersMarks(const SpaceWorkLocalPaths& formal);
  void ForgetUploadersMarks(const SpaceWorkLocalPaths& formal);
  /// Whether the game has crashed. Its saves may be damaged then, so the player is asked before
  /// they are uploaded.
  bool HasCrashed() const;
  /// Lets the game use the saves that this machine had last, when the servers can't be reached.
  void UseLocalWork();

  // Operations on the game's own folder. They do nothing for games without one.
  std::optional<FixedFolder> GetFixedFolder();
  bool TakeFixedFolder(bool with_saves);
  void TakeSavesBack();
  void SetGivenUpSavesAside(const WorkPaths& paths, const std::vector<TreeEntry>& own_files);
  /// Completes a download whose process was killed.
  void FinishDownload(OrvaSpaceWorkID id, const WorkPaths& paths);

  // Transfers. These return 0 or an `OrvaStorageSyncCode`, or nothing when they were cancelled.
  std::optional<uint32_t> FetchSaves();
  std::optional<uint32_t> SendSaves();
  bool IsCloudStillEmpty();
  void UseWork();
  void KeepStorageID(OrvaSpaceWorkID id) const;
  bool IsGameElsewhere() const { return IsGameOutside(work_.id()); }
  bool IsGameOutside(OrvaSpaceWorkID work) const;
  void GiveContent();
  void TakeOverUploaded(const LocalSaves::FileStates& before);
  /// Whether the description of the saves is still the one of the installed version. The game has
  /// neither created nor removed saves then.
  static bool HasUploadedDescription(const SpaceWorkLocalPaths& formal);

  SyncSession& session_;
  std::shared_ptr<LocalSaves> saves_;
  SavesWork work_;

  // Results of the last check.
  bool is_only_listed_ = false;  // there was none: the work was opened to list its versions
  bool found_no_saves_ = false;  // the cloud had no saves, and no transfer has succeeded since
  bool exit_remap_ = false;      // the check has uploaded all saves for the first time
};

}  // namespace pelmo
