// Getters for the servers' record of a work.
#include <fmt/format.h>

#include "base/common.h"
#include "base/log.h"
#include "works/space_work.h"
#include "works/user_space.h"

namespace pelmo {
namespace {

// Answers questions about a work from the record in memory, without asking the servers. Most
// getters log the call, refuse a null output, take a copy of the record's item with `GetItem`, and
// convert a field for the game. Flags, the vote and the vote details are read directly from
// `record_`. The values are as recent as the last load by the refresh code, so a game that needs
// current ones must refresh first. Before the first record, getters see an empty item and the
// defaults of `SpaceWorkRecord`.
void LogCall(const char* name) { ORVA_LOG(kTrace, "[SpaceWork][{}]called", name); }

OrvaResult MissingOutput(const char* name) {
  return ORVA_FAIL(kErrorInvalidParam, "[SpaceWork][{}]input is NULL", name);
}

/// Returns 0 and logs an error for a number that the record doesn't have.
template <class Number>
Number KnownNumber(bool is_known, Number value, const char* if_missing) {
  // The log entry is the sole sign of a missing number: the caller gets 0, the same as for a known
  // 0.
  if (!is_known) ORVA_LOG(kError, "[SpaceWork]{}", if_missing);
  return is_known ? value : Number{};
}

// Adds behind what the array already holds and doesn't clear it, so a caller that passes the same
// array twice gets the values twice.
template <class Values, class T>
void Append(const Values& values, OrvaArray<T>* array) {
  for (const auto& value : values) array->PushBack(static_cast<T>(value));
}

}  // namespace

// `LoadItem` sets this flag when the player is among the work's creators. It is false before the
// first record.
bool SpaceWork::Editable() {
  return record_.With([](const SpaceWorkRecord& record) { return record.editable; });
}

// A record without a name is no error here, unlike a missing version in `GetVersion`.
OrvaResult SpaceWork::GetName(OrvaBaseString* name) {
  LogCall("GetName");
  if (name == nullptr) return MissingOutput("GetName");
  *name = GetItem().name();
  return kSuccess;
}

OrvaResult SpaceWork::GetDescription(OrvaBaseString* description) {
  LogCall("GetDescription");
  if (description == nullptr) return MissingOutput("GetDescription");
  *description = GetItem().detail().description();
  return kSuccess;
}

// Built from the two IDs and not from the record, so it needs no earlier refresh.
OrvaResult SpaceWork::GetUrl(OrvaBaseString* url) {
  if (url == nullptr) return kErrorInvalidParam;
  *url = UserSpaceBaseHelper::Instance().GetSpaceWorkUrl(game_id_, GetSpaceWorkID());
  return kSuccess;
}

uint32_t SpaceWork::GetCreateTime() {
  LogCall("GetCreateTime");
  // One copy serves both the test and the value. Two separate reads could straddle a refresh and
  // mix two records.
  const auto item = GetItem();
  return KnownNumber(item.has_create_time(), item.create_time(),
                     "[GetCreateTime]there is no create time");
}

uint32_t SpaceWork::GetLastUpdateTime() {
  LogCall("GetLastUpdateTime");
  const auto item = GetItem();
  return KnownNumber(item.has_last_update_time(), item.last_update_time(),
                     "[GetLastUpdateTime]there is no last update time");
}

uint64_t SpaceWork::GetWorkFileSize() {
  LogCall("GetWorkFileSize");
  const auto item = GetItem();
  // The braces widen the field to the return type, and the compiler would reject them if the
  // conversion could lose data.
  return KnownNumber(item.has_file_size(), uint64_t{item.file_size()},
                     "[GetWorkFileSize]there is no file size data");
}

uint64_t SpaceWork::GetDownloadCount() {
  LogCall("GetDownloadCount");
  const auto item = GetItem();
  return KnownNumber(item.has_download_count(), uint64_t{item.download_count()},
                     "[GetDownloadCount]no download count data");
}

uint64_t SpaceWork::GetSubscribedCount() {
  LogCall("GetSubscribedCount");
  const auto item = GetItem();
  return KnownNumber(item.has_subscribed_count(), uint64_t{item.subscribed_count()},
                     "[GetSubscribedCount]no subscribed count data");
}

uint64_t SpaceWork::GetScore() {
  LogCall("GetScore");
  const auto item = GetItem();
  return KnownNumber(item.has_score(), static_cast<uint64_t>(item.score()),
                     "[GetScore]no score data");
}

EnumOrvaSpaceWorkShareLevel SpaceWork::GetShareLevel() {
  LogCall("GetShareLevel");
  const auto item = GetItem();
  // A missing level comes back as the enum value with the number 0.
  return KnownNumber(item.has_share_level(),
                     static_cast<EnumOrvaSpaceWorkShareLevel>(item.share_level()),
                     "[GetShareLevel]no share level data");
}

OrvaResult SpaceWork::GetTags(OrvaArray<OrvaBaseString>* tags) {
  LogCall("GetTags");
  if (tags == nullptr) return MissingOutput("GetTags");
  // The temporary item lives until the end of this statement, so its tags can be passed on by
  // reference. A work without tags succeeds and adds nothing.
  Append(GetItem().tags(), tags);
  return kSuccess;
}

OrvaResult SpaceWork::GetVersion(OrvaBaseString* version) {
  LogCall("GetVersion");
  if (version == nullptr) return MissingOutput("GetVersion");
  const auto item = GetItem();
  // Tests presence and not the text: a version that was set to an empty text is still returned
  // with success.
  if (!item.has_version()) return ORVA_FAIL(kFailure, "[SpaceWork][GetVersion]has no version");
  *version = item.version();
  return kSuccess;
}

OrvaResult SpaceWork::GetPreviewImage(OrvaBaseString* path) {
  LogCall("GetPreviewImage");
  const std::string file = GetPaths().formal.preview_file;
  if (path == nullptr || file.empty()) {
    // Both errors share this exit, and a null output takes precedence over a missing preview. The
    // test is on the path's text; whether the file exists isn't checked here.
    return ORVA_FAIL(path == nullptr ? kErrorInvalidParam : kErrorUserSpaceNoData,
                     "[SpaceWork][GetPreviewImage]input is NULL or there is no preview file");
  }
  *path = file;
  return kSuccess;
}

OrvaResult SpaceWork::GetAdditionalPreviewUrls(OrvaArray<OrvaBaseString>* urls) {
  LogCall("GetAdditionalPreviewUrls");
  if (urls == nullptr) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[SpaceWork][GetAdditionalPreviewUrls]preview_urls = NULL");
  }
  Append(GetItem().detail().detail_res_url(), urls);
  return kSuccess;
}

OrvaResult SpaceWork::GetAssociatedSpaceWorks(OrvaArray<OrvaSpaceWorkID>* works) {
  LogCall("GetAssociatedSpaceWorks");
  if (works == nullptr) {
    return ORVA_FAIL(kErrorInvalidParam, "[SpaceWork][GetAssociatedSpaceWorks]ids = NULL");
  }
  Append(GetItem().children_ids(), works);
  return kSuccess;
}

OrvaResult SpaceWork::GetUploaderIDs(OrvaArray<OrvaID>* uploaders) {
  LogCall("GetUploaderIDs");
  if (uploaders == nullptr) return MissingOutput("GetUploaderIDs");
  const auto item = GetItem();
  // An empty list is a failure here, while `GetTags` and `GetAssociatedSpaceWorks` accept one.
  if (item.creator_orva_ids().empty()) {
    return ORVA_FAIL(kFailure, "[SpaceWork][GetUploaderIDs]has no uploader ids");
  }
  Append(item.creator_orva_ids(), uploaders);
  return kSuccess;
}

OrvaResult SpaceWork::GetGameID(OrvaGameID* game_id) {
  LogCall("GetGameID");
  if (game_id == nullptr) return MissingOutput("GetGameID");
  // The record's game ID has priority. The ID that the object was made with steps in when the
  // record has none.
  const auto item = GetItem();
  *game_id = item.has_game_id() ? item.game_id() : game_id_;
  return kSuccess;
}

// `scaling` is a percentage from 1 to 100. The URL is tested first, so a work without a preview
// gives `kFailure` even for an invalid scaling.
OrvaResult SpaceWork::GetPreviewUrl(OrvaBaseString* url, uint32_t scaling) {
  LogCall("GetPreviewUrl");
  if (url == nullptr) return MissingOutput("GetPreviewUrl");
  const auto item = GetItem();
  if (item.preview_url().empty()) {  // never set, or removed
    return ORVA_FAIL(kFailure, "[SpaceWork][GetPreviewUrl]has no preview url");
  }
  if (scaling == 0 || scaling > 100) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[SpaceWork][GetPreviewUrl]scaling is not satisfied, scaling = [{}]", scaling);
  }
  std::string address = item.preview_url();
  // At 100 the address is returned unchanged. At 50 with the default suffix,
  // "?pixStencil/thumbnail/!50p" is added to it.
  if (scaling < 100) {
    // A copy, because the placeholder is replaced in place and the member must keep it for the
    // next call.
    std::string suffix = preview_url_suffix_;
    if (suffix.empty()) {
      ORVA_LOG(kError, "[SpaceWork][GetPreviewUrl], preview_url_suffix_ is empty");
      suffix = "pixStencil/thumbnail/!{}p";
    }
    Common::ReplaceFirst(&suffix, "{}", std::to_string(scaling));
    address += '?' + suffix;
  }
  *url = address;
  return kSuccess;
}

OrvaResult SpaceWork::GetStatistic(EnumOrvaSpaceWorkStatistic kind, uint64_t* value) {
  ORVA_LOG(kTrace, "[SpaceWork][GetStatistic]stat_type={}", static_cast<int32_t>(kind));
  if (value == nullptr) return ORVA_FAIL(kErrorInvalidParam, "[SpaceWork][GetStatistic]value=NULL");
  // Unlike `GetDownloadCount` and its siblings, this doesn't test whether the record has the
  // number: a missing one gives the field's default value with success and no log entry.
  const auto item = GetItem();
  switch (kind) {
    case kOrvaSpaceWorkStatisticSubscribedCount:
      *value = item.subscribed_count();
      return kSuccess;
    case kOrvaSpaceWorkStatisticFavoriteCount:
      *value = item.favorited_count();
      return kSuccess;
    case kOrvaSpaceWorkStatisticDownloadCount:
      *value = item.download_count();
      return kSuccess;
    case kOrvaSpaceWorkStatisticScore:
      *value = static_cast<uint64_t>(item.score());
      return kSuccess;
  }
  // Reached by numbers outside the listed kinds, which a game can pass by a cast. `*value` is
  // untouched then.
  return ORVA_FAIL(kErrorInvalidParam, "[SpaceWork][GetStatistic]stat_type invalid");
}

bool SpaceWork::IsSubscribed() {
  LogCall("IsSubscribed");
  return record_.With([](const SpaceWorkRecord& record) { return record.subscribed; });
}

bool SpaceWork::IsFavorite() {
  LogCall("IsFavorite");
  return record_.With([](const SpaceWorkRecord& record) { return record.favorite; });
}

// Votes are stored as scores, and 3 is the lowest that counts as a like. A stored 2 gives a
// dislike, and so does the initial 0.
EnumOrvaSpaceWorkRating SpaceWork::GetMyVote() {
  constexpr int32_t kFirstGoodScore = 3;
  LogCall("GetMyVote");
  const int32_t vote = record_.With([](const SpaceWorkRecord& record) { return record.my_vote; });
  return vote >= kFirstGoodScore ? kOrvaSpaceWorkRatingLike : kOrvaSpaceWorkRatingDislike;
}

// Replaces the caller's array, whereas the getters that use `Append` extend it. The details are
// filled when a refresh was asked for them with `query_vote_detail`; until then the array comes
// back empty.
OrvaResult SpaceWork::GetVoteDetail(OrvaArray<OrvaSpaceWorkVoteDetail>* details) {
  LogCall("GetVoteDetail");
  if (details == nullptr) return MissingOutput("GetVoteDetail");
  *details = record_.With([](const SpaceWorkRecord& record) { return record.vote_details; });
  return kSuccess;
}

}  // namespace pelmo
