// The frame of all questions to the platform's servers: say what is asked, ask, say what came.
#pragma once

#include <google/protobuf/message.h>

#include <cstdint>
#include <memory>
#include <utility>

#include "base/log.h"
#include "core/unnamed_results.h"
#include "orva/callback_mgr.h"
#include "orva/result.h"
#include "service/invoke_result.h"
#include "tasks/task.h"

namespace pelmo {

/// What a failed call comes to for those who made it: never success.
OrvaResult ResultOf(const InvokeResult& failed_call);

struct ServerQuery {
  const char* operation;
  const char* method;
  // How the log names the parts.
  const char* request_name = "req";
  const char* failure_name = "invoke failed, result = ";
  const char* refusal_name = "invoke failed, result = ";

  /// An error in the response itself is the caller's matter.
  OrvaResult Call(const google::protobuf::Message& request,
                  google::protobuf::Message* response) const;

  /// `kBadReplyResult` when the response has an error.
  template <class Response>
  OrvaResult CallForSuccess(const google::protobuf::Message& request, Response* response) const {
    const OrvaResult result = Call(request, response);
    if (result != kSuccess || response->result() == 0) return result;
    ORVA_LOG(kError, "[QueryProtocolMgr]{}, {}[{}]", operation, refusal_name, response->result());
    return kBadReplyResult;
  }
};

/// Lets a worker fill a record, and brings it to the handler of the tag that is answered.
template <class Record, class Fill>
uint32_t PostQuery(uint32_t event_id, Fill fill) {
  const uint32_t tag = CallbackMgr::Instance().NextTag();
  PostAsyncTask([event_id, tag, fill = std::move(fill)] {
    auto record = std::make_shared<Record>();
    record->event_tag = tag;
    fill(record.get());
    CallbackMgr::Instance().FireEvent(event_id, std::move(record), tag);
  });
  return tag;
}

}  // namespace pelmo
