// Calls of any method, with a body that the caller has built.
#include <string>

#include "base/log.h"
#include "query/entry_message_wrapper.h"
#include "query/query_protocol_mgr.h"
#include "service/server_call.h"
#include "service/tagged_call.h"

namespace pelmo {
namespace {

OrvaResult DoQueryUniversal(const std::string& method, const std::string& body, OrvaGameID game_id,
                            OrvaBaseString* data) {
  ServerCall call{.name = "[QueryProtocolMgr]DoQueryUniversal",
                  .method = method,
                  .request = "",
                  .response = "",
                  .largest_reply = 16 << 20};  // any method may be called
  std::optional<OrvaServiceGameTicket> ticket;
  if (game_id != 0) {
    ticket = GetGameTicket(game_id);
    if (!ticket) {
      return ORVA_FAIL(static_cast<OrvaResult>(kClientNoCredential),
                       "[QueryProtocolMgr]DoQueryUniversal, get game:{} ticket failed", game_id);
    }
    call.game_ticket = &*ticket;
  }
  std::string reply;
  const InvokeResult result = call.Invoke(body, &reply);
  if (result.ok) *data = reply;
  return result.Result();
}

}  // namespace

uint32_t QueryProtocolMgrImpl::QueryUniversal(const char* method, const void* body, uint32_t length,
                                              OrvaGameID game_id) {
  if (method == nullptr || body == nullptr || length == 0) {
    return ORVA_FAIL(0, "[QueryProtocolMgr]QueryUniversal, param invalid");
  }
  ORVA_LOG(kTrace, "[QueryProtocolMgr]QueryUniversal, method = [{}]", method);
  return PostTaggedCall<OrvaQueryUniversalProtoResult>(
      kOrvaQueryUniversalProtoResult,
      [method = std::string(method), body = std::string(static_cast<const char*>(body), length),
       game_id](OrvaQueryUniversalProtoResult* record) {
        record->result = DoQueryUniversal(method, body, game_id, &record->data);
      });
}

}  // namespace pelmo
