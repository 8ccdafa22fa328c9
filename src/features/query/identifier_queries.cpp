// From players to accounts, and back.
#include <algorithm>
#include <random>

#include "orva/share/proto/cs/orva_id_message.pb.h"
#include "query/query_protocol_mgr.h"
#include "query/server_query.h"
#include "service/session_stamp.h"
#include "tasks/stop.h"

namespace pelmo {
namespace {

constexpr uint32_t kBatch = 50;

/// A little while between two batches, so that many libraries do not ask in step.
void PauseBetweenBatches() {
  std::random_device random;
  WaitForStop(std::chrono::milliseconds(200) * std::uniform_int_distribution(1, 5)(random));
}

OrvaResult QueryOrvaID(const char* operation, uint64_t hvb_id, OrvaGameID game_id,
                       OrvaID* orva_id) {
  ORVA_LOG(kTrace, "[QueryProtocolMgr]{}, hvb_id = [{}], game_id = [{}]", operation, hvb_id,
           game_id);
  ::orva::QueryOrvaidRequest request;
  ::orva::QueryOrvaidResponse response;
  request.set_game_id(game_id);
  request.set_hvb_id(hvb_id);
  const OrvaResult result =
      ServerQuery{operation, "OrvaIDServer.QueryOrvaid"}.Call(request, &response);
  if (result == kSuccess) *orva_id = response.orvaid();
  return result;
}

}  // namespace

OrvaResult QueryProtocolMgrImpl::SyncQueryHVBID(OrvaGameID game_id, OrvaID open_id,
                                                uint64_t* hvb_id) {
  ::orva::GetHvbidRequest request;
  ::orva::GetHvbidResponse response;
  request.set_openid(open_id);
  request.set_game_id(game_id);
  const OrvaResult result =
      ServerQuery{"SyncQueryHVBID", "OrvaIDServer.GetHvbid"}.Call(request, &response);
  if (result == kSuccess) *hvb_id = response.hvb_id();
  return result;
}

OrvaResult QueryProtocolMgrImpl::SyncBatchQueryHVBID(OrvaGameID game_id,
                                                     const OrvaArray<OrvaID>& open_ids,
                                                     OrvaArray<uint64_t>* hvb_ids) {
  constexpr ServerQuery kQuery{.operation = "SyncBatchQueryHVBID",
                               .method = "OrvaIDServer.GetBatchHvbid",
                               .failure_name = "invoke failed"};
  if (hvb_ids == nullptr) return kFailure;
  ORVA_LOG(kTrace, "[QueryProtocolMgr]SyncBatchQueryHVBID, game_id = [{}], orva_id size= [{}]",
           game_id, open_ids.count());
  for (uint32_t first = 0; first < open_ids.count() && !IsStopping(); first += kBatch) {
    const uint32_t count = std::min(kBatch, open_ids.count() - first);
    ::orva::GetBatchHvbidRequest request;
    ::orva::GetBatchHvbidResponse response;
    request.set_game_id(game_id);
    request.mutable_stamp()->mutable_session_id()->set_guid(NewGuidText());
    request.mutable_openid()->Add(open_ids.begin() + first, open_ids.begin() + first + count);
    if (kQuery.Call(request, &response) != kSuccess) continue;
    for (const ::orva::IdInfo& found : response.success_ids()) {
      if (found.has_hvb_id()) hvb_ids->PushBack(found.hvb_id());
    }
    if (first + count < open_ids.count()) PauseBetweenBatches();
  }
  if (!hvb_ids->empty()) return kSuccess;
  ORVA_LOG(kTrace, "[QueryProtocolMgr]SyncBatchQueryHVBID, query failed");
  return kFailure;
}

OrvaResult QueryProtocolMgrImpl::SyncQueryOrvaID(uint64_t hvb_id, OrvaGameID game_id,
                                                 OrvaID* orva_id) {
  return QueryOrvaID("SyncQueryOrvaID", hvb_id, game_id, orva_id);
}

uint32_t QueryProtocolMgrImpl::AsyncQueryOrvaID(uint64_t hvb_id, OrvaGameID game_id) {
  return PostQuery<OrvaQueryOrvaIDResult>(
      kOrvaQueryOrvaIDResult, [hvb_id, game_id](OrvaQueryOrvaIDResult* record) {
        record->game_id = game_id;
        record->hvb_id = hvb_id;
        record->result = QueryOrvaID("DoQueryOrvaID", hvb_id, game_id, &record->orva_id);
      });
}

}  // namespace pelmo
