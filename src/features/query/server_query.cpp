#include "query/server_query.h"

#include "base/redact.h"
#include "service/service_invoke.h"

namespace pelmo {

OrvaResult ResultOf(const InvokeResult& failed_call) {
  constexpr uint32_t kFirstOwnNumber = 1'000'000;
  const uint32_t error = failed_call.error;
  if (error == 0) return kFailure;
  return static_cast<OrvaResult>(error < kFirstOwnNumber ? error + kFirstOwnNumber : error);
}

OrvaResult ServerQuery::Call(const google::protobuf::Message& request,
                             google::protobuf::Message* response) const {
  ORVA_LOG(kTrace, "[QueryProtocolMgr]{}, {} = [{}]", operation, request_name,
           Redact(request.ShortDebugString()));
  const InvokeResult call = ServiceInvoke::InvokeWithQos(method, request, response);
  if (!call.ok) {
    const OrvaResult result = ResultOf(call);
    ORVA_LOG(kError, "[QueryProtocolMgr]{}, {}[{}]", operation, failure_name,
             static_cast<int32_t>(result));
    return result;
  }
  ORVA_LOG(kTrace, "[QueryProtocolMgr]{}, rsp = [{}]", operation,
           Redact(response->ShortDebugString()));
  return kSuccess;
}

}  // namespace pelmo
