// How a component begins an event: with the player, the game, the caller's text and kFailure.
#pragma once

#include <memory>
#include <string_view>

#include "core/common_info.h"
#include "orva/event.h"

namespace pelmo {

template <class Event>
std::unique_ptr<Event> NewEvent(std::string_view user_data = {}) {
  auto event = std::make_unique<Event>();
  event->player = CurrentPlayer();
  event->game = CurrentGame();
  event->user_data.assign(user_data);
  event->result = kFailure;
  return event;
}

}  // namespace pelmo
