// Players' works: mods, pictures and whatever else players make for a game and share. A work has a
// record on the platform's servers and a folder with its files, here and in the cloud.
//
// A new work is described, given its files, and uploaded. `SyncSpaceWorkResult` tells when that is
// done, and brings its number:
//
//   UserSpaceRequiredDatas who;
//   who.orva_id = player;  // who is signed in
//   who.game_id = game;
//   auto& service = UserSpaceBaseHelper::Instance();
//   IOrvaSpaceWork* work = service.CreateSpaceWork(who, kOrvaSpaceWorkTypeScreenShot);
//   work->SetName("At the lake");
//   work->SetVersion("1.0");
//   work->SetShareLevel(kOrvaSpaceWorkShareLevelPublic);
//   work->SetContentFromFolder("/home/ada/pictures/lake");
//   work->StartSync("the lake");  // and when its event has come: work->Release();
//
// A known work is listed (`AsyncQuerySpaceWorks`) or refreshed (`AsyncUpdateMetadata`) first: only
// then it is known what it is. `StartSync` without changes fetches it, into the folder that
// `GetWorkLocalFolder` names.
//
// Sign in before anything else. What a game sets shows in the getters once it has been uploaded and
// refreshed. When an upload fails or is cancelled, its changes are kept: the next `StartSync`
// uploads them again, except those that the game has set anew since.
//
// On the platform's pages players subscribe to works, vote, comment, and delete their own.
#pragma once

#include <cstdint>

#include "orva/array.h"
#include "orva/base_string.h"
#include "orva/component.h"
#include "orva/event.h"
#include "orva/export.h"
#include "orva/id.h"
#include "orva/result.h"

namespace pelmo {

using OrvaSpaceWorkID = std::uint64_t;

enum EnumOrvaSpaceWorkType : std::int32_t {
  kOrvaSpaceWorkTypeMod = 0,
  kOrvaSpaceWorkTypeScreenShot = 1,
  kOrvaSpaceWorkTypeModGroup = 2,
  kOrvaSpaceWorkTypeGameSave = 3,  // the library's own ("orva/remote_storage.h"); brings no events
  kOrvaSpaceWorkTypeRefundScreenShot = 4,
  kOrvaSpaceWorkTypeGameInternal = 5,  // refused with any other share level than public
};

enum EnumOrvaSpaceWorkShareLevel : std::int32_t {
  kOrvaSpaceWorkShareLevelPrivate = 0,
  kOrvaSpaceWorkShareLevelFriend = 1,
  kOrvaSpaceWorkShareLevelPublic = 2,
};

enum EnumOrvaSpaceWorkRating : std::int32_t {
  kOrvaSpaceWorkRatingDislike = 1,
  kOrvaSpaceWorkRatingLike = 5,
};

enum EnumOrvaSpaceWorkStatistic : std::int32_t {
  kOrvaSpaceWorkStatisticSubscribedCount = 1,
  kOrvaSpaceWorkStatisticFavoriteCount = 2,
  kOrvaSpaceWorkStatisticDownloadCount = 3,
  kOrvaSpaceWorkStatisticScore = 4,
};

enum EnumOrvaSpaceWorkSyncState : std::int32_t {
  kOrvaSpaceWorkSyncStateIdle = 0,
  kOrvaSpaceWorkSyncStateDownloading = 1,
  kOrvaSpaceWorkSyncStateUploading = 2,
};

enum EnumOrvaSpaceWorkState : std::int32_t {
  kOrvaSpaceWorkStateNew = 0,           // it has not been uploaded yet
  kOrvaSpaceWorkStateInstalled = 1,     // its files are here, and nobody has changed them
  kOrvaSpaceWorkStateNotInstalled = 2,  // not here, or changed here: fetching replaces the changes
  kOrvaSpaceWorkStateDownloading = 6,
  kOrvaSpaceWorkStateUploading = 10,
};

enum EnumOrvaWorkFileClass : std::int32_t {
  kOrvaWorkFileClassPopular = 1,
};

enum EnumOrvaSpaceWorkOrderBy : std::int32_t {
  kOrvaSpaceWorkOrderByLastUpdateTime = 0,
  kOrvaSpaceWorkOrderByCreateTime = 1,
  kOrvaSpaceWorkOrderByDownloadCount = 2,
  kOrvaSpaceWorkOrderByScore = 3,
  kOrvaSpaceWorkOrderBySubscribedCount = 4,
  kOrvaSpaceWorkOrderBySubscribedCountDay = 5,
  kOrvaSpaceWorkOrderBySubscribedCountWeek = 6,
  kOrvaSpaceWorkOrderByAverageScore = 7,
  kOrvaSpaceWorkOrderByHotRanking = 8,
  kOrvaSpaceWorkOrderByFavoritedCount = 9,
  kOrvaSpaceWorkOrderByGoodReviewsRate = 10,
  kOrvaSpaceWorkOrderByCorrelation = 11,
};

struct OrvaMetadataPair {
  OrvaBaseString key;
  OrvaBaseString value;
};

/// How many players voted so. A list may tell it in several parts: add up those of the same vote.
struct OrvaSpaceWorkVoteDetail {
  EnumOrvaSpaceWorkRating vote = kOrvaSpaceWorkRatingDislike;
  std::uint32_t count = 0;
};

struct OrvaSpaceWorkSyncProgress {
  std::uint64_t finished_bytes = 0;
  std::uint64_t total_bytes = 0;
  float progress = 0;  // 0 to 1
  EnumOrvaSpaceWorkSyncState state = kOrvaSpaceWorkSyncStateIdle;
};

/// What `AsyncUpdateMetadata` asks for. Answers are kept for a while, and not asked for again.
struct UpdateMetadataOptions {
  bool with_detail = true;         // description, additional previews
  bool with_metadatas = false;     // the pairs of `SetMetadata`, languages, associated games
  bool query_subscribed = false;   // for IsSubscribed
  bool query_favorite = false;     // for IsFavorite
  bool query_my_vote = false;      // for GetMyVote
  bool query_vote_detail = false;  // for GetVoteDetail
};

/// One work. Getters read the servers' record, as it was last listed or refreshed. Setters note a
/// change for the next `StartSync`.
class IOrvaSpaceWork : public IOrvaComponent {
 public:
  // Games call these operations by position: a new one comes last.

  /// Ends what runs for the work; the event of a download may not come then. The object stays, and
  /// may be used again. `Release` does it too.
  virtual void Close() = 0;
  /// 0 until a new work has been uploaded.
  virtual const OrvaSpaceWorkID& GetSpaceWorkID() = 0;
  /// Whether the player is one of its creators.
  virtual bool Editable() = 0;

  /// Uploads the changes; without any, fetches the work. Answered by a `SyncSpaceWorkResult`. A
  /// work that was never listed or refreshed is taken for a mod.
  ///
  /// Mods are uploaded like other works, but fetched by the platform's client, without an event or
  /// progress, and `CancelSync` can't end that. `GetSpaceWorkState` shows when the mod is there.
  /// When a new version takes the place of an old one, `GetLocalVersion` changes.
  ///
  /// Within a minute of the last look at the servers, a download doesn't look for a newer version.
  ///
  /// Changes are kept until they have been uploaded. To drop them, and fetch the work instead,
  /// release the work and open it again.
  virtual OrvaResult StartSync(const OrvaBaseString& user_data) = 0;
  virtual OrvaResult GetSyncProgress(OrvaSpaceWorkSyncProgress* progress) = 0;
  /// The event of `StartSync` still comes, with `kErrorUserSpaceUserCancelSync`.
  virtual OrvaResult CancelSync() = 0;
  virtual OrvaResult GetWorkLocalFolder(OrvaBaseString* folder) = 0;

  /// Brings the getters up to date. Answered by an `AsyncUpdateMetadataResult`. What the servers
  /// have said within the last hour still counts: a version that another machine has uploaded since
  /// then shows after `StartSync`, which looks for it.
  virtual OrvaResult AsyncUpdateMetadata(const OrvaBaseString& user_data) = 0;

  virtual OrvaResult GetName(OrvaBaseString* name) = 0;
  virtual OrvaResult GetDescription(OrvaBaseString* description) = 0;
  /// The work's page.
  virtual OrvaResult GetUrl(OrvaBaseString* url) = 0;
  virtual std::uint32_t GetCreateTime() = 0;  // seconds since 1970
  virtual std::uint32_t GetLastUpdateTime() = 0;
  virtual std::uint64_t GetWorkFileSize() = 0;
  virtual OrvaResult GetTags(OrvaArray<OrvaBaseString>* tags) = 0;
  /// The preview's file on this machine. It is there once the work has been fetched.
  virtual OrvaResult GetPreviewImage(OrvaBaseString* path) = 0;
  virtual OrvaResult GetVersion(OrvaBaseString* version) = 0;
  virtual std::uint64_t GetDownloadCount() = 0;
  virtual std::uint64_t GetSubscribedCount() = 0;
  virtual EnumOrvaSpaceWorkShareLevel GetShareLevel() = 0;
  virtual std::uint64_t GetScore() = 0;
  virtual OrvaResult GetMetadata(const OrvaBaseString& key, OrvaBaseString* value) = 0;
  /// `kOrvaSpaceWorkRatingDislike` also before the player has voted.
  virtual EnumOrvaSpaceWorkRating GetMyVote() = 0;
  virtual bool IsFavorite() = 0;
  virtual bool IsSubscribed() = 0;

  virtual OrvaResult SetName(const OrvaBaseString& name) = 0;
  virtual OrvaResult SetDescription(const OrvaBaseString& description) = 0;
  /// Adds to the tags that were set since the last `StartSync`.
  virtual OrvaResult SetTags(const OrvaArray<OrvaBaseString>& tags) = 0;
  /// At most 1 MiB, as png, jpg, jpeg, bmp or gif.
  virtual OrvaResult SetPreviewImage(const OrvaBaseString& path) = 0;
  /// New content needs a new version.
  virtual OrvaResult SetVersion(const OrvaBaseString& version) = 0;
  /// A new work is private. What others shall see is reviewed by the platform first: until then the
  /// work stays as it was, and takes no other changes. In the first seconds of its review, a new
  /// work can't be fetched even by its creator (`kErrorUserSpaceDescFileInvalid`). A mod becomes
  /// public when its creator confirms that in the platform's client.
  virtual OrvaResult SetShareLevel(EnumOrvaSpaceWorkShareLevel level) = 0;
  /// Keys that begin with "orva", in any case, are the library's own.
  virtual OrvaResult SetMetadata(const OrvaBaseString& key, const OrvaBaseString& value) = 0;
  /// All files below the folder are the work's content. Give them short names: no machine can fetch
  /// the work on which the path of a file, in `GetWorkLocalFolder`, would have 260 bytes or more.
  virtual OrvaResult SetContentFromFolder(const OrvaBaseString& folder) = 0;

  virtual OrvaResult GetAllMetadata(OrvaArray<OrvaMetadataPair>* metadata) = 0;
  virtual OrvaResult GetAdditionalPreviewUrls(OrvaArray<OrvaBaseString>* urls) = 0;
  virtual OrvaResult GetAssociatedSpaceWorks(OrvaArray<OrvaSpaceWorkID>* works) = 0;
  virtual OrvaResult GetLanguages(OrvaArray<OrvaBaseString>* languages) = 0;
  /// The next upload removes the key, also where the game has set it again after this call.
  virtual OrvaResult RemoveMetadata(const OrvaBaseString& key) = 0;
  /// Up to 20, like the preview itself.
  virtual OrvaResult SetAdditionalPreviews(const OrvaArray<OrvaBaseString>& paths) = 0;
  virtual OrvaResult SetAssociatedSpaceWorks(const OrvaArray<OrvaSpaceWorkID>& works) = 0;
  virtual OrvaResult SetLanguages(const OrvaArray<OrvaBaseString>& languages) = 0;
  /// `scaling` is 1 to 100, in percent.
  virtual OrvaResult GetPreviewUrl(OrvaBaseString* url, std::uint32_t scaling) = 0;
  /// Replaces what the array holds.
  virtual OrvaResult GetVoteDetail(OrvaArray<OrvaSpaceWorkVoteDetail>* details) = 0;
  virtual OrvaResult GetUploaderIDs(OrvaArray<OrvaID>* uploaders) = 0;
  virtual OrvaResult SetUpdateMetadataOptions(const UpdateMetadataOptions& options) = 0;
  virtual OrvaResult GetStatistic(EnumOrvaSpaceWorkStatistic kind, std::uint64_t* value) = 0;
  virtual OrvaResult RemovePreviewImage() = 0;
  /// Looks at every file of the work, which takes 20 to 45 ms for 10,000 files: not in each frame.
  virtual EnumOrvaSpaceWorkState GetSpaceWorkState() = 0;
  virtual OrvaResult AddAssociatedGameIDs(const OrvaArray<OrvaGameID>& games) = 0;
  virtual OrvaResult RemoveAssociatedGameIDs(const OrvaArray<OrvaGameID>& games) = 0;
  virtual OrvaResult GetAssociatedGameIDs(OrvaArray<OrvaGameID>* games) = 0;
  /// Of the files on this machine.
  virtual OrvaResult GetLocalVersion(OrvaBaseString* version) = 0;
  virtual OrvaResult GetGameID(OrvaGameID* game_id) = 0;
};

/// For whom the service works.
struct UserSpaceRequiredDatas {
  OrvaID orva_id = 0;
  OrvaGameID game_id = 0;
  /// Where works lie. Empty means where the platform's client keeps them, and without the client
  /// beside the program. All players of a machine would share that place, and where the player
  /// can't write, as after an installation for all users, no work can be fetched. So without the
  /// client, name a folder for each player.
  OrvaBaseString userdata_path;
  OrvaBaseString preview_url_suffix;  // for `GetPreviewUrl`, with "{}" for the scaling
  std::uint32_t reserved = 0;
};

/// Empty lists leave nothing out.
struct OrvaSpaceWorkFilter {
  OrvaArray<OrvaID> subscribed_ids;  // works to which these players have subscribed
  OrvaArray<OrvaID> creator_ids;
  OrvaArray<EnumOrvaSpaceWorkType> types;
  OrvaArray<OrvaID> favorite_ids;  // works that these players like best
  OrvaArray<EnumOrvaWorkFileClass> classes;
};

/// What the descriptors hold beside number and name.
struct OrvaQueryWorkFileOptions {
  bool with_url = false;
  bool with_desc = false;
  bool query_total_only = false;  // no descriptors at all
  bool with_uploader_ids = false;
  bool with_preview_url = false;
  bool with_vote_details = false;
  std::uint32_t reserved = 0;
};

struct OrvaSpaceWorkDescriptor {
  OrvaSpaceWorkID id = 0;
  OrvaBaseString name;
  OrvaBaseString description;
  OrvaBaseString url;
  std::uint32_t reserved_number = 0;
  OrvaArray<OrvaID> uploader_ids;
  OrvaBaseString preview_url;
  OrvaBaseString reserved_text;
  OrvaArray<OrvaSpaceWorkVoteDetail> vote_details;
};

/// A version that the servers still have. Times are seconds since 1970.
struct SpaceWorkVersionInfo {
  OrvaSpaceWorkID sw_id = 0;
  std::uint64_t file_size = 0;
  std::uint32_t version_id = 0;
  std::uint32_t last_update_time = 0;
  std::uint32_t game_launched_time = 0;  // 0 where this library has uploaded it
  OrvaBaseString version;
  OrvaBaseString bucket_name;
  OrvaBaseString computer_name;  // who uploaded it
};

struct AsyncQuerySpaceWorksResult : OrvaEvent<kAsyncQuerySpaceWorksResult> {
  OrvaArray<OrvaSpaceWorkDescriptor> descriptors;
  std::uint32_t total = 0;  // that the servers know, beyond those that were asked for
};

struct AsyncUpdateMetadataResult : OrvaEvent<kAsyncUpdateMetadataResult> {
  OrvaSpaceWorkID space_work_id = 0;
  EnumOrvaSpaceWorkType space_work_type = kOrvaSpaceWorkTypeMod;
};

/// An upload or a download has ended. Besides the errors that begin with `kErrorUserSpace`, the
/// result may be `kErrorPlatformOffline`. After a broken upload (`kErrorUserSpaceUpload...`), the
/// next `StartSync` continues with the missing files.
struct SyncSpaceWorkResult : OrvaEvent<kSyncSpaceWorkResult> {
  OrvaSpaceWorkID space_work_id = 0;
};

class UserSpaceBaseHelper {
 public:
  // Games call these operations by position: a new one comes last.

  ORVA_API static UserSpaceBaseHelper& Instance();

  // The caller gives the object back with `Release`.

  /// Null without a player, a game or a work.
  virtual IOrvaSpaceWork* OpenSpaceWork(const UserSpaceRequiredDatas& who,
                                        OrvaSpaceWorkID work) = 0;
  virtual IOrvaSpaceWork* CreateSpaceWork(const UserSpaceRequiredDatas& who,
                                          EnumOrvaSpaceWorkType type) = 0;

  /// Lists those works that pass the filter, from number `offset` on and before number `max_works`:
  /// 10 and 20 bring the second ten, and 0 as the second number means no end. Answered by an
  /// `AsyncQuerySpaceWorksResult`.
  virtual OrvaResult AsyncQuerySpaceWorks(const UserSpaceRequiredDatas& who,
                                          const OrvaSpaceWorkFilter& filter, std::uint32_t offset,
                                          std::uint32_t max_works, EnumOrvaSpaceWorkOrderBy order,
                                          const OrvaQueryWorkFileOptions& options,
                                          const OrvaBaseString& user_data) = 0;

  /// The work's page. Empty when the settings name none.
  virtual OrvaBaseString GetSpaceWorkUrl(OrvaGameID game_id, OrvaSpaceWorkID work) = 0;

 protected:
  ~UserSpaceBaseHelper() = default;
};

}  // namespace pelmo
