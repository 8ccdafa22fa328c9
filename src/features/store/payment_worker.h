// Helpers of all operations of the payment.
#pragma once

#include <google/protobuf/message.h>

#include <memory>
#include <utility>

#include "core/operation.h"
#include "orva/callback_mgr.h"
#include "service/enum_field.h"
#include "service/server_call.h"

namespace pelmo {

/// Lets a worker fill the record of a tag, and fires it unless `fill` answers false. The caller
/// must read the paying player before, since another one may have signed in when the worker runs.
template <class Record, class Fill>
bool PostPayment(uint32_t event_id, uint32_t tag, Fill fill) {
  return PostOperation([event_id, tag, fill = std::move(fill)] {
           auto record = std::make_shared<Record>();
           record->tag = tag;
           if (fill(record.get())) {
             CallbackMgr::Instance().FireEvent(event_id, std::move(record), tag);
           }
         }) == kSuccess;
}

/// Calls `post` with a new tag and answers the tag; 0 when `post` answers false.
template <class Post>
uint32_t WithNewTag(const Post& post) {
  const uint32_t tag = CallbackMgr::Instance().NextTag();
  return post(tag) ? tag : 0;
}

/// Asks a server. The answer is the server's result, or the failure of the call.
template <class Response>
int32_t AskPayment(const ServerCall& call, const google::protobuf::Message& request,
                   Response* response) {
  const InvokeResult outcome = call.Invoke(request, response);
  return outcome.ok ? static_cast<int32_t>(response->result())
                    : static_cast<int32_t>(outcome.Result());
}

}  // namespace pelmo
