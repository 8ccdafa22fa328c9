// What every asynchronous operation of a game consists of: work on a worker thread, and one event.
//
//   return PostOperation([self = shared_from_this(), product_id, tag = std::string(user_data)] {
//     auto event = NewEvent<PriceResult>(tag);
//     event->result = self->QueryPrice(product_id, &event->price);
//     CallbackMgr::Instance().FireEvent(std::move(event));
//   });
#pragma once

#include <memory>
#include <string_view>
#include <utility>

#include "core/common_info.h"
#include "orva/event.h"
#include "orva/result.h"
#include "tasks/stop.h"
#include "tasks/task.h"

namespace pelmo {

/// A new event that holds the current player and game, the caller's text, and `kFailure` as its
/// result until the operation has a better one.
template <class Event>
std::unique_ptr<Event> NewEvent(std::string_view user_data = {}) {
  auto event = std::make_unique<Event>();
  event->player = CurrentPlayer();
  event->game = CurrentGame();
  event->user_data.assign(user_data);
  event->result = kFailure;
  return event;
}

/// `kFailure` once the library has stopped: no event could follow.
inline OrvaResult PostOperation(Task work) {
  if (IsStopping()) return kFailure;
  PostAsyncTask(std::move(work));
  return kSuccess;
}

}  // namespace pelmo
