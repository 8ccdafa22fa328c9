// The object for a work that games and the cloud storage use. It combines the record of the servers
// (`SpaceWorkRecord`), the changes that the game has made (`SpaceWorkEdits`), and the current run
// (`SyncRun`).
//
// The object lives until `Release`, and until its last run or refresh has ended.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "base/guarded.h"
#include "orva/share/proto/cs/user_space_message.pb.h"
#include "orva/space_work.h"
#include "work_content/local_content.h"
#include "work_content/sync_qos.h"
#include "work_content/work_paths.h"
#include "work_records/work_caller.h"
#include "work_records/work_records.h"
#include "works/work_edits.h"

namespace pelmo {

class SyncRun;

struct SpaceWorkInitParams {
  std::string user_data_path;  // empty for the folder that the platform names
  OrvaID orva_id = 0;
  OrvaGameID game_id = 0;
  OrvaSpaceWorkID space_work_id = 0;  // 0 for a new work
  EnumOrvaSpaceWorkType type = kOrvaSpaceWorkTypeMod;
  std::string preview_url_suffix;
};

/// The servers' data about a work, and about the player's relation to it.
struct SpaceWorkRecord {
  ::orva::SpaceWorkItem item;
  // `item` may have that of a review. There is none before the first record.
  std::optional<uint32_t> accepted_version;
  std::map<std::string, std::string> metadata;
  bool editable = false;
  bool subscribed = false;
  bool favorite = false;
  int32_t my_vote = 0;
  OrvaArray<OrvaSpaceWorkVoteDetail> vote_details;
};

/// The data that a refresh still has to request.
struct UpdateMetaInternalOptions : UpdateMetadataOptions {
  bool query_item = false;
  bool only_fresh = false;  // also request a record that is older than a minute
  bool fire_result = false;
};

/// An ID that is set once. Callers may keep a reference to it.
class PublishedWorkId {
 public:
  const OrvaSpaceWorkID& Get() const { return *shown_.load(std::memory_order_acquire); }
  /// May only be called once.
  void Set(OrvaSpaceWorkID id) {
    id_ = id;
    shown_.store(&id_, std::memory_order_release);
  }

 private:
  static constexpr OrvaSpaceWorkID kNone = 0;

  OrvaSpaceWorkID id_ = 0;
  std::atomic<const OrvaSpaceWorkID*> shown_ = &kNone;
};

class SpaceWork final : public IOrvaSpaceWork, public std::enable_shared_from_this<SpaceWork> {
 public:
  /// The caller must call `Release` at the end.
  static SpaceWork* Make(const SpaceWorkInitParams& params);
  explicit SpaceWork(const SpaceWorkInitParams& params);

  void Release() override;
  void Close() override;
  const OrvaSpaceWorkID& GetSpaceWorkID() override { return space_work_id_.Get(); }
  bool Editable() override;
  OrvaResult StartSync(const OrvaBaseString& user_data) override;
  OrvaResult GetSyncProgress(OrvaSpaceWorkSyncProgress* progress) override;
  OrvaResult CancelSync() override;
  OrvaResult GetWorkLocalFolder(OrvaBaseString* folder) override;
  OrvaResult AsyncUpdateMetadata(const OrvaBaseString& user_data) override;
  OrvaResult GetName(OrvaBaseString* name) override;
  OrvaResult GetDescription(OrvaBaseString* description) override;
  OrvaResult GetUrl(OrvaBaseString* url) override;
  uint32_t GetCreateTime() override;
  uint32_t GetLastUpdateTime() override;
  uint64_t GetWorkFileSize() override;
  OrvaResult GetTags(OrvaArray<OrvaBaseString>* tags) override;
  OrvaResult GetPreviewImage(OrvaBaseString* path) override;
  OrvaResult GetVersion(OrvaBaseString* version) override;
  uint64_t GetDownloadCount() override;
  uint64_t GetSubscribedCount() override;
  EnumOrvaSpaceWorkShareLevel GetShareLevel() override;
  uint64_t GetScore() override;
  OrvaResult GetMetadata(const OrvaBaseString& key, OrvaBaseString* value) override;
  EnumOrvaSpaceWorkRating GetMyVote() override;
  bool IsFavorite() override;
  bool IsSubscribed() override;
  OrvaResult SetName(const OrvaBaseString& name) override;
  OrvaResult SetDescription(const OrvaBaseString& description) override;
  OrvaResult SetTags(const OrvaArray<OrvaBaseString>& tags) override;
  OrvaResult SetPreviewImage(const OrvaBaseString& path) override;
  OrvaResult SetVersion(const OrvaBaseString& version) override;
  OrvaResult SetShareLevel(EnumOrvaSpaceWorkShareLevel level) override;
  OrvaResult SetMetadata(const OrvaBaseString& key, const OrvaBaseString& value) override;
  OrvaResult SetContentFromFolder(const OrvaBaseString& folder) override;
  OrvaResult GetAllMetadata(OrvaArray<OrvaMetadataPair>* metadata) override;
  OrvaResult GetAdditionalPreviewUrls(OrvaArray<OrvaBaseString>* urls) override;
  OrvaResult GetAssociatedSpaceWorks(OrvaArray<OrvaSpaceWorkID>* works) override;
  OrvaResult GetLanguages(OrvaArray<OrvaBaseString>* languages) override;
  OrvaResult RemoveMetadata(const OrvaBaseString& key) override;
  OrvaResult SetAdditionalPreviews(const OrvaArray<OrvaBaseString>& paths) override;
  OrvaResult SetAssociatedSpaceWorks(const OrvaArray<OrvaSpaceWorkID>& works) override;
  OrvaResult SetLanguages(const OrvaArray<OrvaBaseString>& languages) override;
  OrvaResult GetPreviewUrl(OrvaBaseString* url, uint32_t scaling) override;
  OrvaResult GetVoteDetail(OrvaArray<OrvaSpaceWorkVoteDetail>* details) override;
  OrvaResult GetUploaderIDs(OrvaArray<OrvaID>* uploaders) override;
  OrvaResult SetUpdateMetadataOptions(const UpdateMetadataOptions& options) override;
  OrvaResult GetStatistic(EnumOrvaSpaceWorkStatistic kind, uint64_t* value) override;
  OrvaResult RemovePreviewImage() override;
  EnumOrvaSpaceWorkState GetSpaceWorkState() override;
  OrvaResult AddAssociatedGameIDs(const OrvaArray<OrvaGameID>& games) override;
  OrvaResult RemoveAssociatedGameIDs(const OrvaArray<OrvaGameID>& games) override;
  OrvaResult GetAssociatedGameIDs(OrvaArray<OrvaGameID>* games) override;
  OrvaResult GetLocalVersion(OrvaBaseString* version) override;
  OrvaResult GetGameID(OrvaGameID* game_id) override;

  // For the cloud storage.

  OrvaResult GetContentBackupPath(OrvaBaseString* path);
  OrvaResult BuckupContent();
  /// An empty path stands for the work's own folder.
  OrvaResult SetFixedContentDownloadPath(const OrvaBaseString& path);
  OrvaResult SetContentFileList(const OrvaBaseString& base_folder,
                                const OrvaArray<OrvaBaseString>& paths);
  /// The value is sent with the next upload as "game_launched_time".
  void SetSyncFlag(uint32_t value) { sync_flag_ = value; }
  uint32_t GetSyncFlag() const { return sync_flag_; }
  bool IsLocalContentNotChanged();
  /// The tick, in milliseconds, when the last run has started or made progress.
  uint32_t GetLastProgressTick() const { return last_progress_tick_; }
  /// Makes all downloads fetch this version until `ResetDownloadHistoryVersion`.
  bool SetDownloadHistoryVersion(const SpaceWorkVersionInfo& version);
  bool GetDownloadHistoryVersion(SpaceWorkVersionInfo* version) const;  // null: is there one?
  void ResetDownloadHistoryVersion();

  // For runs and refreshes. May be called on any thread.

  OrvaID player() const { return orva_id_; }
  OrvaGameID game() const { return game_id_; }
  EnumOrvaSpaceWorkType type() const { return type_; }
  ::orva::SpaceWorkItem GetItem() const;
  /// The current paths. They change with the work's ID, its preview and the folder that was set for
  /// its content.
  WorkPaths GetPaths() const;
  /// The folder with all works of the player.
  std::string GetWorksFolder() const { return GetUserDataPath() + "/user_space"; }

  /// Takes over a record of the servers.
  void LoadItem(const ::orva::SpaceWorkItem& item);
  void LoadMeta(const SpaceWorkMeta& meta);
  void ClearLocalMetaCache();
  /// Refreshes the record from the servers, and blocks. `qos` and `step` may be null.
  OrvaResult UpdateMetadataTask(const WorkCaller& caller, const std::string& user_data,
                                const UpdateMetaInternalOptions& options, SpaceWorkDownloadQos* qos,
                                SpaceWorkProcessErrorCode* step);

  /// Must be called when a new work has got its ID.
  void SetSpaceWorkId(OrvaSpaceWorkID id) { space_work_id_.Set(id); }
  void NoteProgress();
  /// Must be called when an upload doesn't know whether the servers have accepted its changes.
  void NoteLostAnswer();
  /// Must be called when an upload knows which version it would replace. When it fails, and another
  /// machine has uploaded a newer one since, the next upload of the same content is refused.
  void NoteKnownVersion(uint32_t version);
  /// Must be called when a run has ended, so that the next one can begin. May be called before,
  /// when the run can't succeed any more.
  void OnSyncEnded(const SyncRun& run, bool succeeded);

 private:
  struct SyncStatus {
    std::shared_ptr<SyncRun> run;  // null without a run
    bool last_succeeded = false;
  };

  std::string GetUserDataPath() const;
  /// Takes over what the caches have, and removes it from the options. True when nothing is left to
  /// request.
  bool CheckMetaCache(UpdateMetaInternalOptions* options);
  OrvaResult QueryItem(const WorkCaller& caller, const UpdateMetaInternalOptions& options,
                       SpaceWorkDownloadQos* qos, SpaceWorkProcessErrorCode* step);
  void FireUpdateMetadataResult(OrvaResult result, const std::string& user_data);
  std::string FindMetadata(const std::string& key) const;  // empty for an unknown key
  template <class Change>
  OrvaResult Edit(ChangeMark mark, const Change& change);
  /// The marks of all changes for the next upload.
  std::set<ChangeMark> GetChanges() const;
  SpaceWorkEdits TakeEdits();
  bool IsSyncing() const;
  void EndSync();
  OrvaResult StartUpload(WorkCaller caller, const OrvaBaseString& user_data);
  OrvaResult StartDownload(WorkCaller caller, const OrvaBaseString& user_data);
  /// False while there is another run for the same work, in any object or process.
  template <class Run, class... Parts>
  bool BeginRun(WorkCaller caller, const OrvaBaseString& user_data, Parts&&... parts);

  const OrvaID orva_id_;
  const OrvaGameID game_id_;
  mutable Guarded<std::string> user_data_path_;  // empty until the platform has named it
  const std::string preview_url_suffix_;
  PublishedWorkId space_work_id_;
  std::atomic<EnumOrvaSpaceWorkType> type_;
  std::shared_ptr<SpaceWork> self_;  // reset by `Release`

  Guarded<SpaceWorkRecord> record_;
  Guarded<SpaceWorkEdits> edits_;
  Guarded<SpaceWorkEdits> sent_;  // the changes of the last upload, until it has succeeded
  Guarded<UpdateMetadataOptions> update_options_;
  Guarded<std::string> fixed_content_dir_;  // ends with a separator unless it is empty
  Guarded<std::optional<SpaceWorkVersionInfo>> history_version_;
  std::mutex start_lock_;  // held while a run is started
  Guarded<SyncStatus> sync_;
  InstalledVersion installed_;
  std::atomic<uint32_t> sync_flag_ = 0;
  std::atomic<uint32_t> last_progress_tick_;
};

}  // namespace pelmo
