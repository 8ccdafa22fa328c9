#include "work_records/work_records.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/guarded.h"
#include "base/log.h"
#include "codec/text_number.h"
#include "core/orva_settings.h"
#include "core/sdk_global.h"
#include "platform/clock.h"
#include "work_records/player_state.h"
#include "work_records/record_files.h"
#include "work_records/timed_cache.h"

namespace pelmo {
namespace {

using WorkAndPlayer = std::pair<OrvaSpaceWorkID, OrvaID>;

TimedCache<WorkAndPlayer, SpaceWorkMetaPtr>& Cache() {
  constexpr uint64_t kHour = 3'600'000;
  static auto& cache = *new TimedCache<WorkAndPlayer, SpaceWorkMetaPtr>(kHour - 1);
  return cache;
}

/// The removals of records from the cache, each with its number. An answer to a request from before
/// the removal may still contain the old record.
struct Removals {
  uint64_t count = 0;
  std::map<WorkAndPlayer, uint64_t> last;
};

Guarded<Removals>& KnownRemovals() {
  static auto& removals = *new Guarded<Removals>;
  return removals;
}

Guarded<std::map<OrvaSpaceWorkID, EnumOrvaSpaceWorkType>>& Types() {
  static auto& types = *new Guarded<std::map<OrvaSpaceWorkID, EnumOrvaSpaceWorkType>>;
  return types;
}

Guarded<std::set<OrvaSpaceWorkID>>& NotedChecks() {
  static auto& works = *new Guarded<std::set<OrvaSpaceWorkID>>;
  return works;
}

bool Covers(const UpdateMetadataOptions& known, const UpdateMetadataOptions& wanted) {
  return (known.with_detail || !wanted.with_detail) &&
         (known.with_metadatas || !wanted.with_metadatas);
}

template <class List>
void StripSingleDefault(List* list) {
  if (list->size() == 1 && list->Get(0) == std::decay_t<decltype(list->Get(0))>()) list->Clear();
}

// Seconds for a request. A player who has old records anyway waits less long for new ones.
constexpr uint32_t kPatience = 15, kPatienceWithOldRecords = 5;

struct Reply {
  OrvaResult result = kSuccess;
  SpaceWorkMeta common;  // of all its records
  google::protobuf::RepeatedPtrField<::orva::SpaceWorkItem> items;
};

template <class Request, class Response>
Reply AskForItems(std::string_view method, const WorkCaller& caller,
                  const std::set<OrvaSpaceWorkID>& works, const UpdateMetadataOptions& options,
                  uint32_t timeout) {
  Request request;
  request.mutable_sw_ids()->Add(works.begin(), works.end());
  request.set_with_detail(options.with_detail);
  request.set_with_metadatas(options.with_metadatas);
  Response response;
  const auto tick = static_cast<uint32_t>(platform::TickCount());
  const InvokeResult call = caller.Invoke({.name = "[UserSpaceBaseHelper][UpdateMetadata]",
                                           .method = method,
                                           .request = "request:\n{}",
                                           .response = "response:\n{}",
                                           .timeout = timeout,
                                           .largest_reply = kLargestRecords},
                                          &request, &response);
  Reply reply;
  reply.common.tick = tick;
  reply.common.options = options;
  reply.common.call_error = static_cast<uint32_t>(call.ResultCode());
  reply.common.retcode = response.retcode();
  reply.items.Swap(response.mutable_items());
  if (!call.ok) {
    reply.result = kErrorUserSpaceGetWorkDetailFailed;
  } else if (response.retcode() != 0) {
    reply.result =
        ORVA_FAIL(kErrorUserSpaceGetWorkDetailFailed,
                  "[UserSpaceBaseHelper][UpdateMetadata], retcode = [{}]", response.retcode());
  }
  return reply;
}

Reply ReadItems(OrvaGameID game, const std::set<OrvaSpaceWorkID>& works,
                const UpdateMetadataOptions& options) {
  Reply reply;
  reply.common.options = options;
  reply.common.from_file = true;
  for (OrvaSpaceWorkID work : works) {
    if (auto item = ReadRecordFile(game, work)) *reply.items.Add() = std::move(*item);
  }
  return reply;
}

Reply UpdateMetadata(const WorkCaller& caller, const std::set<OrvaSpaceWorkID>& works,
                     const UpdateMetadataOptions& options, uint32_t timeout) {
  const OrvaSDKGlobal& global = OrvaSDKGlobal::Instance();
  if (global.IsPlatformOffline()) return ReadItems(caller.game_id, works, options);
  Reply reply = AskForItems<::orva::QueryItemsRequest, ::orva::QueryItemsResponse>(
      "UserSpaceServer.QueryItems", caller, works, options, timeout);
  if (reply.result == kSuccess && global.GetOrvaSDKType() == kPlatformSide) {
    for (const auto& item : reply.items) WriteRecordFile(caller.game_id, item);
  }
  return reply;
}

Reply UpdateInCheckMetadata(const WorkCaller& caller, const std::set<OrvaSpaceWorkID>& works,
                            const UpdateMetadataOptions& options, uint32_t timeout) {
  Reply reply = AskForItems<::orva::QueryInCheckItemsRequest, ::orva::QueryInCheckItemsResponse>(
      "UserSpaceServer.QueryInCheckItems", caller, works, options, timeout);
  reply.common.in_check = true;
  for (auto& item : reply.items) item.DiscardUnknownFields();
  return reply;
}

/// Returns the works whose changes are still under review.
std::set<OrvaSpaceWorkID> StillInCheck(const WorkCaller& caller,
                                       const std::set<OrvaSpaceWorkID>& works) {
  std::set<OrvaSpaceWorkID> noted = NotedChecks().Get();
  std::erase_if(noted, [&](OrvaSpaceWorkID work) { return !works.contains(work); });
  if (noted.empty() || OrvaSDKGlobal::Instance().IsPlatformOffline()) return noted;
  const auto in_check =
      QueryWorksInCheck(caller, noted, "[UserSpaceBaseHelper][QueryInCheckStatus]");
  if (!in_check) return noted;
  NotedChecks().With([&](std::set<OrvaSpaceWorkID>& all) {
    for (OrvaSpaceWorkID work : noted) {
      if (!in_check->contains(work)) all.erase(work);
    }
  });
  return *in_check;
}

/// Clears the lists that `source` contains, since merging would append to them.
void ClearLists(const google::protobuf::Message& source, google::protobuf::Message* target) {
  const google::protobuf::Reflection& reflection = *source.GetReflection();
  std::vector<const google::protobuf::FieldDescriptor*> fields;
  reflection.ListFields(source, &fields);
  for (const google::protobuf::FieldDescriptor* field : fields) {
    if (field->is_repeated()) {
      reflection.ClearField(target, field);
    } else if (field->message_type() != nullptr) {
      ClearLists(reflection.GetMessage(source, field), reflection.MutableMessage(target, field));
    }
  }
}

}  // namespace

void StripSingleDefaultElements(::orva::SpaceWorkItem* item) {
  StripSingleDefault(item->mutable_creator_orva_ids());
  StripSingleDefault(item->mutable_tags());
  StripSingleDefault(item->mutable_children_ids());
  StripSingleDefault(item->mutable_creator_names());
  StripSingleDefault(item->mutable_tag_ids());
  StripSingleDefault(item->mutable_original_creators());
  if (item->has_detail()) StripSingleDefault(item->mutable_detail()->mutable_detail_res_url());
}

SpaceWorkMetaPtr GetMetadataCache(const UpdateMetadataOptions& options, OrvaID player,
                                  OrvaSpaceWorkID work) {
  ORVA_LOG(kTrace, "[UserSpaceBaseHelper][GetMetadataCache]key=sw_id {} orva_id {}", work, player);
  const SpaceWorkMetaPtr record = Cache().Get({work, player}).value_or(nullptr);
  if (!record || !Covers(record->options, options)) return nullptr;
  if (record->from_file && !OrvaSDKGlobal::Instance().IsPlatformOffline()) return nullptr;
  return record;
}

SpaceWorkMetaPtr SetMetadataCache(OrvaID player, OrvaSpaceWorkID work, SpaceWorkMeta record) {
  ORVA_LOG(kTrace, "[UserSpaceBaseHelper][SetMetadataCache]key=sw_id {} orva_id {}", work, player);
  NoteWorkType(work, static_cast<EnumOrvaSpaceWorkType>(record.item.type()));
  StripSingleDefaultElements(&record.item);
  auto kept = std::make_shared<const SpaceWorkMeta>(std::move(record));
  KnownRemovals().With([&](const Removals& removals) {
    const auto last = removals.last.find({work, player});
    const bool is_old = last != removals.last.end() && last->second > kept->removals;
    if (!is_old) Cache().Set({work, player}, kept);
  });
  return kept;
}

void RemoveMetadataCache(OrvaID player, OrvaSpaceWorkID work) {
  ORVA_LOG(kTrace, "[UserSpaceBaseHelper][RemoveMetadataCache]key=sw_id {} orva_id {}", work,
           player);
  KnownRemovals().With([&](Removals& removals) {
    removals.last[{work, player}] = ++removals.count;
    Cache().Remove({work, player});
  });
}

void NoteWorkType(OrvaSpaceWorkID work, EnumOrvaSpaceWorkType type) {
  Types().With([&](auto& types) { types[work] = type; });
}

std::optional<EnumOrvaSpaceWorkType> GetWorkType(OrvaSpaceWorkID work) {
  return Types().With([work](const auto& types) {
    const auto found = types.find(work);
    return found != types.end() ? std::optional(found->second) : std::nullopt;
  });
}

OrvaResult UpdateMetadataAll(const WorkCaller& caller, const std::set<OrvaSpaceWorkID>& works,
                             const UpdateMetadataOptions& options,
                             std::map<OrvaSpaceWorkID, SpaceWorkMetaPtr>* records, bool only_fresh,
                             uint32_t* call_error) {
  const std::set<OrvaSpaceWorkID> in_check = LoadInCheckQueryList(caller.orva_id, caller.game_id);
  const bool takes_old = !only_fresh || OrvaSDKGlobal::Instance().IsPlatformOffline();
  std::map<OrvaSpaceWorkID, SpaceWorkMetaPtr> old;
  std::set<OrvaSpaceWorkID> missing, missing_in_check;
  for (OrvaSpaceWorkID work : works) {
    const bool is_in_check = in_check.contains(work);
    const SpaceWorkMetaPtr known = GetMetadataCache(options, caller.orva_id, work);
    const bool counts = known && known->in_check == is_in_check;
    if (counts && (takes_old || IsFresh(known->tick))) {
      records->insert_or_assign(work, known);
    } else {
      if (counts) old[work] = known;
      missing.insert(work);
      if (is_in_check) missing_in_check.insert(work);
    }
  }
  if (missing.empty()) {
    ORVA_LOG(kTrace, "[UserSpaceBaseHelper][UpdateMetadata]all have cache");
    return kSuccess;
  }

  const uint64_t removals = KnownRemovals().With([](const Removals& known) { return known.count; });
  const std::set<OrvaSpaceWorkID> changing = StillInCheck(caller, missing);
  const uint32_t timeout = old.empty() ? kPatience : kPatienceWithOldRecords;
  Reply reply = UpdateMetadata(caller, missing, options, timeout);
  if (call_error != nullptr) *call_error = reply.common.call_error;
  Reply reviews;
  if (reply.result == kSuccess && !missing_in_check.empty()) {
    reviews = UpdateInCheckMetadata(caller, missing_in_check, options, timeout);
    reply.result = reviews.result;
  }
  if (reply.result != kSuccess && old.size() == missing.size()) {
    records->merge(old);
    return kSuccess;
  }
  for (::orva::SpaceWorkItem& item : reply.items) {
    const OrvaSpaceWorkID work = item.sw_id();
    const auto review = std::find_if(reviews.items.begin(), reviews.items.end(),
                                     [work](const auto& other) { return other.sw_id() == work; });
    const bool is_reviewed = reviews.result == kSuccess && review != reviews.items.end();
    SpaceWorkMeta record = is_reviewed ? reviews.common : reply.common;
    record.item.Swap(&item);
    record.accepted_version = record.item.version_id();
    record.removals = removals;
    if (is_reviewed) MergeMessage(*review, &record.item);
    records->insert_or_assign(work, SetMetadataCache(caller.orva_id, work, std::move(record)));
    if (changing.contains(work)) RemoveMetadataCache(caller.orva_id, work);
  }
  return reply.result;
}

std::optional<std::set<OrvaSpaceWorkID>> QueryWorksInCheck(const WorkCaller& caller,
                                                           const std::set<OrvaSpaceWorkID>& works,
                                                           std::string_view name_in_log) {
  ::orva::QueryInCheckStatusRequest request;
  request.mutable_sw_ids()->Add(works.begin(), works.end());
  ::orva::QueryInCheckStatusResponse response;
  const InvokeResult call = caller.Invoke({.name = name_in_log,
                                           .method = "UserSpaceServer.QueryInCheckStatus",
                                           .request = " pb request:{}",
                                           .response = " pb response:{}"},
                                          &request, &response);
  if (!call.ok || response.retcode() != 0) return std::nullopt;
  std::set<OrvaSpaceWorkID> in_check;
  for (const auto& item : response.in_check_items()) {
    if (item.has_check_status() &&
        item.check_status() == ::orva::SPACE_WORK_IN_CHECK_STATUS_CHECKING) {
      in_check.insert(item.sw_id());
    }
  }
  return in_check;
}

std::optional<::orva::SpaceWorkItem> QueryRecordInCheck(const WorkCaller& caller,
                                                        const ::orva::SpaceWorkItem& record) {
  const Reply reply = UpdateInCheckMetadata(
      caller, {record.sw_id()}, {.with_detail = true, .with_metadatas = true}, kPatience);
  if (reply.result != kSuccess || reply.items.size() != 1) return std::nullopt;
  ::orva::SpaceWorkItem changed = record;
  MergeMessage(reply.items[0], &changed);
  StripSingleDefaultElements(&changed);
  return changed;
}

void NoteCheck(OrvaID player, OrvaSpaceWorkID work) {
  NotedChecks().With([work](std::set<OrvaSpaceWorkID>& works) { works.insert(work); });
  RemoveMetadataCache(player, work);
}

bool IsCheckNoted(OrvaSpaceWorkID work) { return NotedChecks().Get().contains(work); }

std::set<OrvaSpaceWorkID> LoadInCheckQueryList(OrvaID player, OrvaGameID game) {
  OrvaSettings list(player, game, "spacework_incheck_query_list");
  std::set<OrvaSpaceWorkID> works;
  Json::Value ids;
  if (list.Get("query_incheck_ids", &ids) != OrvaSettings::kDone || !ids.isArray()) return works;
  for (const Json::Value& id : ids) {
    const auto number = id.isString() ? ReadLeadingNumber(id.asString()) : std::nullopt;
    if (number && number->value != 0) works.insert(number->value);
  }
  return works;
}

void MergeMessage(const google::protobuf::Message& source, google::protobuf::Message* target) {
  ClearLists(source, target);
  target->MergeFrom(source);
}

}  // namespace pelmo
