#include "query/query_protocol_mgr.h"

#include "query/entry_message_wrapper.h"

namespace pelmo {

QueryProtocolMgr& QueryProtocolMgr::Instance() { return QueryProtocolMgrImpl::Instance(); }

QueryProtocolMgrImpl& QueryProtocolMgrImpl::Instance() {
  static QueryProtocolMgrImpl& manager = *new QueryProtocolMgrImpl;
  return manager;
}

IOrvaEntryMessageWrapper* QueryProtocolMgrImpl::CreateEntryMessageWrapper(
    const OrvaBaseString& method, const OrvaBaseString& body, OrvaGameID game_id) {
  return new OrvaEntryMessageWrapper(std::string(method), body, game_id);
}

void QueryProtocolMgrImpl::OnCsProtocolQueryTaskResponse(
    const OrvaQueryUniversalProtoResult& response) {
  partners_.answer_relayed_call(response.event_tag, std::string(response.data),
                                static_cast<uint32_t>(response.result));
}

}  // namespace pelmo
