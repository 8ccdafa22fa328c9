// Operations that answer a tag at once, and bring their record to the handler of that tag later.
//
//   return PostTaggedCall<OrvaQueryOrvaIDResult>(
//       kOrvaQueryOrvaIDResult, [=](OrvaQueryOrvaIDResult* record) { record->result = ...; });
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "orva/callback_mgr.h"
#include "tasks/stop.h"
#include "tasks/task.h"

namespace pelmo {

/// Lets a worker fill a record, and fires it under the tag that this answers. 0 once the library
/// has stopped, since no record could come then.
template <class Record, class Fill>
uint32_t PostTaggedCall(uint32_t event_id, Fill fill) {
  if (IsStopping()) return 0;
  const uint32_t tag = CallbackMgr::Instance().NextTag();
  PostAsyncTask([event_id, tag, fill = std::move(fill)] {
    auto record = std::make_shared<Record>();
    if constexpr (requires { record->event_tag; }) {
      record->event_tag = tag;
    } else {
      record->tag = tag;
    }
    fill(record.get());
    CallbackMgr::Instance().FireEvent(event_id, std::move(record), tag);
  });
  return tag;
}

}  // namespace pelmo
