// A work, as games and the cloud storage have it in their hands. Behind it stand what the servers
// know of it (`SpaceWorkRecord`), what the game has set (`SpaceWorkEdits`), and the run that is
// under way (`SyncRun`).
//
// The object keeps itself until `Release`; runs and refreshes keep it until they have ended.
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
#include "works/work_edits.h"

namespace pelmo {

class SyncRun;

struct SpaceWorkInitParams {
  std::string user_data_path;  // empty: where the platform keeps works
  OrvaID orva_id = 0;
  OrvaGameID game_id = 0;
  OrvaSpaceWorkID space_work_id = 0;  // 0: a new one
  EnumOrvaSpaceWorkType type = kOrvaSpaceWorkTypeMod;
  std::string preview_url_suffix;
};

/// What the servers said of a work, and of the player and it.
struct SpaceWorkRecord {
  ::orva::SpaceWorkItem item;
  std::map<std::string, std::string> metadata;
  bool editable = false;
  bool subscribed = false;
  bool favorite = false;
  int32_t my_vote = 0;
  OrvaArray<OrvaSpaceWorkVoteDetail> vote_details;
};

/// What a refresh still has to ask for.
struct UpdateMetaInternalOptions : UpdateMetadataOptions {
  bool query_item = false;
  bool only_fresh = false;  // asks for a record anew that is older than a minute
  bool fire_result = false;
};

/// A number that is given once, and that callers may keep a reference to.
class PublishedWorkId {
 public:
  const OrvaSpaceWorkID& Get() const { return *shown_.load(std::memory_order_acquire); }
  /// Once.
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
  /// The caller gives it back with `Release`.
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
  /// An empty path: the work's own folder again.
  OrvaResult SetFixedContentDownloadPath(const OrvaBaseString& path);
  OrvaResult SetContentFileList(const OrvaBaseString& base_folder,
                                const OrvaArray<OrvaBaseString>& paths);
  /// Goes with the next upload as "game_launched_time".
  void SetSyncFlag(uint32_t value) { sync_flag_ = value; }
  uint32_t GetSyncFlag() const { return sync_flag_; }
  bool IsLocalContentNotChanged();
  /// Milliseconds: when the last run began or went on.
  uint32_t GetLastProgressTick() const { return last_progress_tick_; }
  /// All downloads fetch this version until it is reset.
  bool SetDownloadHistoryVersion(const SpaceWorkVersionInfo& version);
  bool GetDownloadHistoryVersion(SpaceWorkVersionInfo* version) const;  // null: is there one?
  void ResetDownloadHistoryVersion();

  // For runs and refreshes, on any thread.

  OrvaID player() const { return orva_id_; }
  OrvaGameID game() const { return game_id_; }
  EnumOrvaSpaceWorkType type() const { return type_; }
  ::orva::SpaceWorkItem GetItem() const;
  /// Where the work lies now: the answer changes with its number, its preview and the folder that
  /// was chosen for its content.
  WorkPaths GetPaths() const;
  /// Below it lie all works of the player.
  std::string GetWorksFolder() const { return GetUserDataPath() + "/user_space"; }

  /// Takes in a record of the servers.
  void LoadItem(const ::orva::SpaceWorkItem& item);
  void ClearLocalMetaCache();
  /// Asks the servers, and blocks. `qos` and `step` may be null.
  OrvaResult UpdateMetadataTask(const WorkCaller& caller, const std::string& user_data,
                                const UpdateMetaInternalOptions& options, SpaceWorkDownloadQos* qos,
                                SpaceWorkProcessErrorCode* step);

  /// A new work has got its number.
  void SetSpaceWorkId(OrvaSpaceWorkID id) { space_work_id_.Set(id); }
  void NoteProgress();
  /// An upload does not know whether the servers have taken its changes.
  void NoteLostAnswer();
  /// Frees the work for the next run.
  void OnSyncEnded(const SyncRun& run, bool succeeded);

 private:
  struct SyncStatus {
    std::shared_ptr<SyncRun> run;  // null while none is under way
    bool last_succeeded = false;
  };

  std::string GetUserDataPath() const;
  /// Whether the caches hold all that the options ask for. What they hold is taken in, and no
  /// longer asked for.
  bool CheckMetaCache(UpdateMetaInternalOptions* options);
  OrvaResult QueryItem(const WorkCaller& caller, const UpdateMetaInternalOptions& options,
                       SpaceWorkDownloadQos* qos, SpaceWorkProcessErrorCode* step);
  void FireUpdateMetadataResult(OrvaResult result, const std::string& user_data);
  std::string FindMetadata(const std::string& key) const;  // empty when there is none
  template <class Change>
  OrvaResult Edit(ChangeMark mark, const Change& change);
  /// What the next upload has to bring.
  std::set<ChangeMark> GetChanges() const;
  SpaceWorkEdits TakeEdits();
  bool IsSyncing() const;
  void EndSync();
  OrvaResult StartUpload(WorkCaller caller, const OrvaBaseString& user_data);
  OrvaResult StartDownload(WorkCaller caller, const OrvaBaseString& user_data);
  /// False while another run is under way, of whatever object or process.
  template <class Run, class... Parts>
  bool BeginRun(WorkCaller caller, const OrvaBaseString& user_data, Parts&&... parts);

  const OrvaID orva_id_;
  const OrvaGameID game_id_;
  mutable Guarded<std::string> user_data_path_;  // empty until it is known
  const std::string preview_url_suffix_;
  PublishedWorkId space_work_id_;
  std::atomic<EnumOrvaSpaceWorkType> type_;
  std::shared_ptr<SpaceWork> self_;  // until `Release`

  Guarded<SpaceWorkRecord> record_;
  Guarded<SpaceWorkEdits> edits_;
  Guarded<SpaceWorkEdits> sent_;  // what an upload has taken, until it has succeeded
  Guarded<UpdateMetadataOptions> update_options_;
  Guarded<std::string> fixed_content_dir_;  // empty, or with a separator at its end
  Guarded<std::optional<SpaceWorkVersionInfo>> history_version_;
  std::mutex start_lock_;  // of those who begin a run
  Guarded<SyncStatus> sync_;
  InstalledVersion installed_;
  std::atomic<uint32_t> sync_flag_ = 0;
  std::atomic<uint32_t> last_progress_tick_;
};

}  // namespace pelmo
