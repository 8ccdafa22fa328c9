// For components that ask the host to do something by firing an event.
#pragma once

#include <cstdint>

namespace pelmo {

/// Whether a handler is registered for the event at present. Without one, nobody will answer.
bool HasEventHandler(uint32_t event_id);

}  // namespace pelmo
