#include "works/work_list.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <set>
#include <string>

#include "base/log.h"
#include "orva/share/proto/cs/user_space_message.pb.h"
#include "platform/clock.h"
#include "service/enum_field.h"
#include "service/qos.h"
#include "work_records/vote_details.h"
#include "work_records/work_records.h"
#include "works/user_space.h"

namespace pelmo {
namespace {

constexpr uint32_t kPageSize = 30;

/// Joins as many numbers as fit into a text of a report.
template <class T>
std::string JoinHex(const OrvaArray<T>& numbers) {
  constexpr size_t kLongest = 127;
  std::string text;
  for (const T& number : numbers) {
    const std::string next =
        fmt::format("{}{:x}", text.empty() ? "" : "#", static_cast<uint64_t>(number));
    if (text.size() + next.size() > kLongest) break;
    text += next;
  }
  return text;
}

struct QuerySpaceWorkQos {
  OrvaResult result = kFailure;
  int32_t call_error = 0;
  int32_t retcode = 0;
  int64_t start = platform::MonotonicNanoseconds();

  void Report(const WorkListQuery& query) const {
    constexpr int32_t kYes = 1, kNo = 2, kListQuery = 3;
    const auto elapsed =
        static_cast<int32_t>((platform::MonotonicNanoseconds() - start) / 1'000'000);
    const OrvaSpaceWorkFilter& filter = query.filter;
    Qos::Instance().Report(
        {.kind = 10391,
         .integers = {result == kSuccess ? kYes : kNo, result, call_error, retcode, elapsed,
                      static_cast<int32_t>(query.offset), static_cast<int32_t>(query.max_works),
                      kListQuery, 0, 0, 0, 0, kNo},
         .texts = {JoinHex(filter.creator_ids), JoinHex(filter.subscribed_ids),
                   JoinHex(filter.favorite_ids), JoinHex(filter.types), ""}});
  }
};

::orva::QuerySpaceWorkRequest RequestFor(const WorkListQuery& query) {
  const OrvaSpaceWorkFilter& filter = query.filter;
  ::orva::QuerySpaceWorkRequest request;
  request.set_game_id(query.caller.game_id);
  request.mutable_creator_ids()->Add(filter.creator_ids.begin(), filter.creator_ids.end());
  request.mutable_subscribe_ids()->Add(filter.subscribed_ids.begin(), filter.subscribed_ids.end());
  request.mutable_favorite_ids()->Add(filter.favorite_ids.begin(), filter.favorite_ids.end());
  SetEnum(&request, request.kOrderFieldNumber, query.order);
  for (auto type : filter.types) AddEnum(&request, request.kTypeFieldNumber, type);
  for (auto file_class : filter.classes) AddEnum(&request, request.kClassesFieldNumber, file_class);
  return request;
}

OrvaSpaceWorkDescriptor Describe(const ::orva::SpaceWorkItem& item, OrvaGameID game,
                                 const OrvaQueryWorkFileOptions& options) {
  OrvaSpaceWorkDescriptor descriptor;
  descriptor.id = item.sw_id();
  descriptor.name = item.name();
  if (options.with_url) {
    descriptor.url = UserSpaceBaseHelper::Instance().GetSpaceWorkUrl(game, item.sw_id());
  }
  if (options.with_desc) descriptor.description = item.detail().description();
  if (options.with_preview_url) descriptor.preview_url = item.preview_url();
  if (options.with_uploader_ids) {
    for (OrvaID creator : item.creator_orva_ids()) descriptor.uploader_ids.PushBack(creator);
  }
  return descriptor;
}

bool Passes(const ::orva::SpaceWorkItem& item, const OrvaArray<EnumOrvaSpaceWorkType>& types) {
  return types.empty() || std::count(types.begin(), types.end(), item.type()) != 0;
}

using WorkIds = google::protobuf::RepeatedField<uint64_t>;

bool AddPage(const WorkListQuery& query, const WorkIds& page,
             OrvaArray<OrvaSpaceWorkDescriptor>* descriptors) {
  const std::set<OrvaSpaceWorkID> works(page.begin(), page.end());
  std::map<OrvaSpaceWorkID, SpaceWorkMetaPtr> records;
  if (UpdateMetadataAll(query.caller, works, {.with_detail = true}, &records) != kSuccess) {
    return false;
  }
  std::map<OrvaSpaceWorkID, VoteDetails> votes;
  if (query.options.with_vote_details && !SyncQueryVoteDetail(query.caller, works, &votes)) {
    votes.clear();
  }
  for (OrvaSpaceWorkID work : page) {
    const auto record = records.find(work);
    if (record == records.end() || !Passes(record->second->item, query.filter.types)) continue;
    OrvaSpaceWorkDescriptor descriptor =
        Describe(record->second->item, query.caller.game_id, query.options);
    descriptor.vote_details = votes[work];
    descriptors->PushBack(std::move(descriptor));
  }
  return true;
}

/// Requests page by page. Returns `kFailure` when no page was received.
OrvaResult QueryPages(const WorkListQuery& query, AsyncQuerySpaceWorksResult* event,
                      QuerySpaceWorkQos* qos) {
  constexpr std::string_view kName = "[UserSpaceBaseHelper][SyncQuerySpaceWorks]";
  const uint64_t end = query.max_works != 0 ? query.max_works : uint64_t{1} << 32;
  ::orva::QuerySpaceWorkRequest request = RequestFor(query);
  auto result = static_cast<OrvaResult>(-1);
  for (uint64_t position = query.offset; position < end; position += kPageSize) {
    request.set_start_index(static_cast<uint32_t>(position));
    request.set_limit(static_cast<uint32_t>(std::min<uint64_t>(kPageSize, end - position)));
    ::orva::QuerySpaceWorkResponse response;
    const InvokeResult call =
        query.caller.Invoke({.name = kName,
                             .method = "UserSpaceServer.QuerySpaceWork",
                             .request = "QuerySpaceWork request:\n{}",
                             .response = "QuerySpaceWork response:\n{}",
                             .failure = "QuerySpaceWork invoke failed, result = [{}]"},
                            &request, &response);
    qos->call_error = call.ResultCode();
    qos->retcode = response.retcode();
    if (!call.ok) return kFailure;
    if (response.retcode() != 0) {
      return ORVA_FAIL(kFailure, "{}QuerySpaceWork retcode != 0, retcode = [{}]", kName,
                       response.retcode());
    }
    ORVA_LOG(kTrace, "{}QuerySpaceWork success", kName);
    result = kSuccess;
    event->total = response.total();
    if (query.options.query_total_only || response.sw_ids().empty()) break;
    if (!AddPage(query, response.sw_ids(), &event->descriptors)) return kFailure;
    if (response.sw_ids_size() < static_cast<int>(kPageSize)) break;
  }
  return result;
}

}  // namespace

OrvaResult SyncQuerySpaceWorks(const WorkListQuery& query, AsyncQuerySpaceWorksResult* event) {
  QuerySpaceWorkQos qos;
  qos.result = QueryPages(query, event, &qos);
  qos.Report(query);
  return qos.result;
}

void ReportRefusedQuery(const WorkListQuery& query, OrvaResult result) {
  QuerySpaceWorkQos{.result = result}.Report(query);
}

std::string FillWorkUrl(std::string_view address, OrvaGameID game, OrvaSpaceWorkID work) {
  constexpr size_t kLongestUrl = 2047;
  const uint64_t numbers[] = {game, work};
  std::string url;
  for (uint64_t number : numbers) {
    // These are the placeholders for a 64-bit number on different systems. "%20" and the like are
    // parts of the address.
    size_t place = address.npos, length = 0;
    for (std::string_view form : {"%I64u", "%llu", "%lu", "%u"}) {
      const size_t found = address.find(form);
      if (found < place) place = found, length = form.size();
    }
    if (place == address.npos) break;
    url += address.substr(0, place);
    url += std::to_string(number);
    address.remove_prefix(place + length);
  }
  url += address;
  return url.substr(0, kLongestUrl);
}

}  // namespace pelmo
