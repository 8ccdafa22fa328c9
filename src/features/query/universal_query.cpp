// Calls of any method, with a body that the caller has built.
#include <string>

#include "query/entry_message_wrapper.h"
#include "query/query_protocol_mgr.h"
#include "query/server_query.h"
#include "service/service_invoke.h"

namespace pelmo {
namespace {

InvokeResult DoQueryUniversal(const std::string& method, const std::string& body,
                              OrvaGameID game_id, std::string* reply) {
  if (game_id == 0) return ServiceInvoke::InvokeBufferWithQos(method, body, reply);
  if (const auto ticket = GetGameTicket(game_id)) {
    return ServiceInvoke::InvokeBufferWithQos(method, body, reply, {.game_ticket = &*ticket});
  }
  ORVA_LOG(kError, "[QueryProtocolMgr]DoQueryUniversal, get game:{} ticket failed", game_id);
  return {.error = kClientNoCredential};
}

}  // namespace

uint32_t QueryProtocolMgrImpl::QueryUniversal(const char* method, const void* body, uint32_t length,
                                              OrvaGameID game_id) {
  if (method == nullptr || body == nullptr || length == 0) {
    ORVA_LOG(kError, "[QueryProtocolMgr]QueryUniversal, param invalid");
    return 0;
  }
  ORVA_LOG(kTrace, "[QueryProtocolMgr]QueryUniversal, method = [{}]", method);
  return PostQuery<OrvaQueryUniversalProtoResult>(
      kOrvaQueryUniversalProtoResult,
      [method = std::string(method), body = std::string(static_cast<const char*>(body), length),
       game_id](OrvaQueryUniversalProtoResult* record) {
        std::string reply;
        const InvokeResult call = DoQueryUniversal(method, body, game_id, &reply);
        if (call.ok) {
          record->data = reply;
          return;
        }
        record->result = ResultOf(call);
        ORVA_LOG(kError, "[QueryProtocolMgr]DoQueryUniversal, invoke failed, result = [{}]",
                 record->result);
      });
}

}  // namespace pelmo
