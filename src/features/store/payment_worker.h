// What all operations of the payment do.
#pragma once

#include <google/protobuf/message.h>

#include <memory>
#include <utility>

#include "core/operation.h"
#include "orva/callback_mgr.h"
#include "service/enum_field.h"
#include "service/server_call.h"

namespace pelmo {

/// Lets a worker fill the record of a tag, and brings it, unless `fill` answers false. Who pays is
/// settled before: another player may have signed in when it runs.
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

/// 0 when `post` refuses the new tag.
template <class Post>
uint32_t WithNewTag(const Post& post) {
  const uint32_t tag = CallbackMgr::Instance().NextTag();
  return post(tag) ? tag : 0;
}

/// What the server says, or else what became of the call.
template <class Response>
int32_t AskPayment(const ServerCall& call, const google::protobuf::Message& request,
                   Response* response) {
  const InvokeResult outcome = call.Invoke(request, response);
  return outcome.ok ? static_cast<int32_t>(response->result())
                    : static_cast<int32_t>(outcome.Result());
}

}  // namespace pelmo
