// Refreshes a work's record and the player's relation to it, from the caches or the servers.
#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <utility>

#include "base/catch_all.h"
#include "base/log.h"
#include "core/operation.h"
#include "orva/callback_mgr.h"
#include "work_records/player_state.h"
#include "work_records/work_records.h"
#include "works/space_work.h"
#include "works/work_events.h"

namespace pelmo {
namespace {

// Brings a work's record up to date. `AsyncUpdateMetadata` first lets `CheckMetaCache` take what
// the caches have and clear the matching options. If nothing is left, the event is fired at once;
// otherwise a queued task runs `UpdateMetadataTask`, which asks the servers for the rest and then
// fires it. Both ways end in `record_`, which the getters read. `UpdateMetadataTask` can also be
// called directly, and it blocks.
OrvaArray<OrvaSpaceWorkVoteDetail> VoteDetailsOf(const ::orva::SpaceWorkItem& item) {
  OrvaArray<OrvaSpaceWorkVoteDetail> details;
  details.PushBack({kOrvaSpaceWorkRatingLike, static_cast<uint32_t>(item.like_count())});
  details.PushBack({kOrvaSpaceWorkRatingDislike, static_cast<uint32_t>(item.dislike_count())});
  return details;
}

/// Runs the refreshes of all works one after the other.
void PostRefresh(Task task) {
  // The first call creates the queue with an empty task and keeps its ID. C++ initializes a local
  // static once, even if several threads arrive together.
  static std::atomic<uint32_t> queue = PostQueuedAsyncTask(0, [] {});
  PostQueuedAsyncTask(queue, std::move(task));
}

}  // namespace

// Applies to later calls of `AsyncUpdateMetadata`. A refresh that is already queued carries its
// own copy of the options.
OrvaResult SpaceWork::SetUpdateMetadataOptions(const UpdateMetadataOptions& options) {
  update_options_.Set(options);
  return kSuccess;
}

OrvaResult SpaceWork::AsyncUpdateMetadata(const OrvaBaseString& user_data) {
  ORVA_LOG(kTrace, "[SpaceWork][AsyncUpdateMetadata]called");
  // A new work has no record on the servers yet. This exit and the next one fire no event, so the
  // caller learns of the failure from the return value alone.
  if (GetSpaceWorkID() == 0) {
    return ORVA_FAIL(kErrorUserSpaceSpaceWorkIDInvalid,
                     "[SpaceWork][AsyncUpdateMetadata]space work id is invalid");
  }
  // Taken now and not in the task, so that a wait in the queue doesn't change on whose behalf the
  // servers are asked.
  const WorkCaller caller = WorkCaller::Now(orva_id_, game_id_);
  if (IsStopping() || !caller.IsSignedIn()) return kFailure;

  UpdateMetaInternalOptions options;
  // Copies just the public part of the options; the internal flags are set separately below.
  static_cast<UpdateMetadataOptions&>(options) = update_options_.Get();
  options.query_item = options.fire_result = true;
  if (CheckMetaCache(&options)) {
    FireUpdateMetadataResult(kSuccess, std::string(user_data));
    return kSuccess;
  }
  // The shared pointer keeps the object alive until the task has run, even if the game calls
  // `Release` meanwhile. The text is copied because the caller's string may be gone by then.
  PostRefresh([self = shared_from_this(), caller, text = std::string(user_data), options] {
    // There must be an event even after an exception.
    if (!CatchAll("[SpaceWork][UpdateMetadataTask]",
                  [&] { self->UpdateMetadataTask(caller, text, options, nullptr, nullptr); })) {
      self->FireUpdateMetadataResult(kFailure, text);
    }
  });
  return kSuccess;
}

bool SpaceWork::CheckMetaCache(UpdateMetaInternalOptions* options) {
  // The original request is kept, because the options are changed below while later tests still
  // need to know what was asked.
  const UpdateMetadataOptions wanted = *options;
  const OrvaSpaceWorkID id = GetSpaceWorkID();
  bool is_enough = false;
  if (const SpaceWorkMetaPtr meta = GetMetadataCache(wanted, orva_id_, id)) {
    LoadMeta(*meta);
    // A cached record is loaded in either case, but it suffices only if its review state still
    // agrees with the current list. If it was cached as not in check and the list now contains the
    // work, the item is requested again.
    is_enough = meta->in_check == LoadInCheckQueryList(orva_id_, game_id_).contains(id);
    options->query_item = !is_enough;
    if (is_enough) options->with_detail = options->with_metadatas = false;
    if (wanted.query_vote_detail) {
      record_.With(
          [&](SpaceWorkRecord& record) { record.vote_details = VoteDetailsOf(meta->item); });
    }
  } else {
    ORVA_LOG(kTrace, "[SpaceWork][CheckMetaCache]no meta cache");
  }

  // Without a question about the player, the record alone decides the answer.
  if (!wanted.query_favorite && !wanted.query_subscribed && !wanted.query_my_vote) return is_enough;
  const auto state = GetSpaceWorkCache(id, orva_id_).value_or(SpaceWorkCacheRecord());
  // Takes over a fresh value, and clears the option that requests it.
  const auto take = [&](bool* asked, uint32_t tick, auto known, auto SpaceWorkRecord::*field,
                        const char* if_missing) {
    if (!*asked) return;
    if (IsFresh(tick)) {
      record_.With([&](SpaceWorkRecord& record) { record.*field = known; });
      *asked = false;
    } else {
      ORVA_LOG(kTrace, "[SpaceWork][CheckMetaCache]{}", if_missing);
      // The option stays set, so the task requests this value. With a sufficient record, a fresh
      // favorite and an old vote, the vote is the one thing left to request.
      is_enough = false;
    }
  };
  take(&options->query_favorite, state.favorite_tick, state.favorite, &SpaceWorkRecord::favorite,
       "no favorite cache");
  take(&options->query_subscribed, state.subscribed_tick, state.subscribed,
       &SpaceWorkRecord::subscribed, "no suscribe cache");
  take(&options->query_my_vote, state.my_vote_tick, state.my_vote, &SpaceWorkRecord::my_vote,
       "no vote cache");
  return is_enough;
}

OrvaResult SpaceWork::QueryItem(const WorkCaller& caller, const UpdateMetaInternalOptions& options,
                                SpaceWorkDownloadQos* qos, SpaceWorkProcessErrorCode* step) {
  const OrvaSpaceWorkID id = GetSpaceWorkID();
  std::map<OrvaSpaceWorkID, SpaceWorkMetaPtr> records;
  const OrvaResult result = UpdateMetadataAll(caller, {id}, options, &records, options.only_fresh,
                                              qos != nullptr ? &qos->call_error : nullptr);
  if (result != kSuccess) return result;
  const auto found = records.find(id);
  if (found == records.end() || !found->second) {
    // Tells an ID that is absent from the answer from one that is present without a record. A
    // failed request has left above without setting `step`.
    if (step != nullptr) *step = found == records.end() ? kStepRecordMissing : kStepRecordEmpty;
    return kErrorUserSpaceGetWorkDetailFailed;
  }
  const SpaceWorkMeta& meta = *found->second;
  LoadMeta(meta);
  if (qos != nullptr) {
    // Overwrites the error that the request as a whole has stored with the one that belongs to
    // this record.
    qos->call_error = meta.call_error;
    qos->server_retcode = static_cast<uint32_t>(meta.retcode);
  }
  if (options.query_vote_detail) {
    record_.With([&](SpaceWorkRecord& record) { record.vote_details = VoteDetailsOf(meta.item); });
  }
  return kSuccess;
}

OrvaResult SpaceWork::UpdateMetadataTask(const WorkCaller& caller, const std::string& user_data,
                                         const UpdateMetaInternalOptions& options,
                                         SpaceWorkDownloadQos* qos,
                                         SpaceWorkProcessErrorCode* step) {
  // A failed record query doesn't stop the player queries below. The result that is returned and
  // fired describes the record alone.
  const OrvaResult result = options.query_item ? QueryItem(caller, options, qos, step) : kSuccess;
  const OrvaSpaceWorkID id = GetSpaceWorkID();
  // The queries are evaluated as arguments before this is entered, so `record_` isn't held during
  // a blocking request.
  const auto set = [&](auto SpaceWorkRecord::*field, auto value) {
    record_.With([&](SpaceWorkRecord& record) { record.*field = value; });
  };
  if (options.query_favorite) set(&SpaceWorkRecord::favorite, QueryFavorite(caller, id));
  if (options.query_subscribed) set(&SpaceWorkRecord::subscribed, QuerySubscribe(caller, id));
  if (options.query_my_vote) set(&SpaceWorkRecord::my_vote, QueryMyVote(caller, id));
  if (options.fire_result) FireUpdateMetadataResult(result, user_data);
  return result;
}

void SpaceWork::FireUpdateMetadataResult(OrvaResult result, const std::string& user_data) {
  // Generic, because the two event types have these fields in common but are separate types.
  const auto fire = [&](auto event) {
    event->player = orva_id_;
    event->game = game_id_;
    event->user_data = user_data;
    event->result = result;
    event->space_work_id = GetSpaceWorkID();
    CallbackMgr::Instance().FireEvent(std::move(event));
  };
  // Game saves report through their own event. The type is read after the record was loaded, and
  // `LoadItem` may have changed it.
  if (type_ == kOrvaSpaceWorkTypeGameSave) {
    return fire(std::make_unique<SWInternalRemoteStorageUpdateMetaResult>());
  }
  auto event = std::make_unique<AsyncUpdateMetadataResult>();
  event->space_work_type = type_;
  fire(std::move(event));
}

void SpaceWork::LoadItem(const ::orva::SpaceWorkItem& item) {
  type_ = static_cast<EnumOrvaSpaceWorkType>(item.type());
  record_.With([&](SpaceWorkRecord& record) {
    record.item = item;
    record.accepted_version = item.version_id();
    const auto& creators = item.creator_orva_ids();
    // The player may edit the work when listed among its creators.
    record.editable = std::ranges::count(creators, orva_id_) > 0;
    // A record that was requested without metadata has none, and says nothing about it.
    if (!item.metadatas().empty()) record.metadata.clear();
    // Entries replace the whole map: with "a" and "b" known, a record that has just "a" removes
    // "b", while a record without entries keeps both.
    for (const auto& pair : item.metadatas()) record.metadata[pair.key()] = pair.value();
  });
}

void SpaceWork::LoadMeta(const SpaceWorkMeta& meta) {
  LoadItem(meta.item);
  // Must follow `LoadItem`, which has set this field from the item's own version.
  record_.With([&](SpaceWorkRecord& record) { record.accepted_version = meta.accepted_version; });
}

// Needed because `LoadItem` keeps the old pairs when a record brings none. It empties the map of
// this object and no other cache.
void SpaceWork::ClearLocalMetaCache() {
  ORVA_LOG(kTrace, "[SpaceWork]ClearLocalMetaCache");
  record_.With([](SpaceWorkRecord& record) { record.metadata.clear(); });
}

}  // namespace pelmo
