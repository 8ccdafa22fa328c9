// From players to accounts, and back.
#include <algorithm>

#include "base/log.h"
#include "orva/share/proto/cs/orva_id_message.pb.h"
#include "query/batch.h"
#include "query/query_protocol_mgr.h"
#include "service/server_call.h"
#include "service/session_stamp.h"
#include "service/tagged_call.h"

namespace pelmo {
namespace {

OrvaResult QueryOrvaID(std::string_view name, uint64_t hvb_id, OrvaGameID game_id,
                       OrvaID* orva_id) {
  ORVA_LOG(kTrace, "{}, hvb_id = [{}], game_id = [{}]", name, hvb_id, game_id);
  if (orva_id == nullptr) return kErrorInvalidParam;
  ::orva::QueryOrvaidRequest request;
  ::orva::QueryOrvaidResponse response;
  request.set_game_id(game_id);
  request.set_hvb_id(hvb_id);
  const OrvaResult result = ServerCall{name, "OrvaIDServer.QueryOrvaid"}.Ask(request, &response);
  if (result == kSuccess) *orva_id = response.orvaid();
  return result;
}

}  // namespace

OrvaResult QueryProtocolMgrImpl::SyncQueryHVBID(OrvaGameID game_id, OrvaID open_id,
                                                uint64_t* hvb_id) {
  constexpr ServerCall kCall{"[QueryProtocolMgr]SyncQueryHVBID", "OrvaIDServer.GetHvbid"};
  if (hvb_id == nullptr) return kErrorInvalidParam;
  ::orva::GetHvbidRequest request;
  ::orva::GetHvbidResponse response;
  request.set_openid(open_id);
  request.set_game_id(game_id);
  const OrvaResult result = kCall.Ask(request, &response);
  if (result == kSuccess) *hvb_id = response.hvb_id();
  return result;
}

OrvaResult QueryProtocolMgrImpl::SyncBatchQueryHVBID(OrvaGameID game_id,
                                                     const OrvaArray<OrvaID>& open_ids,
                                                     OrvaArray<uint64_t>* hvb_ids) {
  constexpr ServerCall kCall{.name = "[QueryProtocolMgr]SyncBatchQueryHVBID",
                             .method = "OrvaIDServer.GetBatchHvbid",
                             .failure = ", invoke failed[{}]",
                             .refusal = ", invoke failed[{}]",
                             .largest_reply = kBatch * 256};
  if (hvb_ids == nullptr) return kFailure;
  ORVA_LOG(kTrace, "[QueryProtocolMgr]SyncBatchQueryHVBID, game_id = [{}], orva_id size= [{}]",
           game_id, open_ids.count());
  for (uint32_t first = 0; first < open_ids.count() && !IsStopping(); first += kBatch) {
    const uint32_t count = std::min(kBatch, open_ids.count() - first);
    ::orva::GetBatchHvbidRequest request;
    ::orva::GetBatchHvbidResponse response;
    request.set_game_id(game_id);
    FillSessionStamp(&request);
    request.mutable_openid()->Add(open_ids.begin() + first, open_ids.begin() + first + count);
    if (kCall.Ask(request, &response) == kSuccess) {
      for (const ::orva::IdInfo& found : response.success_ids()) {
        if (found.has_hvb_id()) hvb_ids->PushBack(found.hvb_id());
      }
    }
    if (first + count < open_ids.count()) PauseBetweenBatches();
  }
  if (!hvb_ids->empty()) return kSuccess;
  ORVA_LOG(kTrace, "[QueryProtocolMgr]SyncBatchQueryHVBID, query failed");
  return kFailure;
}

OrvaResult QueryProtocolMgrImpl::SyncQueryOrvaID(uint64_t hvb_id, OrvaGameID game_id,
                                                 OrvaID* orva_id) {
  return QueryOrvaID("[QueryProtocolMgr]SyncQueryOrvaID", hvb_id, game_id, orva_id);
}

uint32_t QueryProtocolMgrImpl::AsyncQueryOrvaID(uint64_t hvb_id, OrvaGameID game_id) {
  return PostTaggedCall<OrvaQueryOrvaIDResult>(
      kOrvaQueryOrvaIDResult, [hvb_id, game_id](OrvaQueryOrvaIDResult* record) {
        record->game_id = game_id;
        record->hvb_id = hvb_id;
        record->result =
            QueryOrvaID("[QueryProtocolMgr]DoQueryOrvaID", hvb_id, game_id, &record->orva_id);
      });
}

}  // namespace pelmo
