// Where additional content meets the game pipes on the platform's side.
#pragma once

#include <cstdint>

#include "link/game_pipe.h"

namespace pelmo {

/// Games ask for lists, installations and removals. False when the package is something else.
bool TakeDlcRequest(uint32_t pipe_id, const GameMessage& package);

}  // namespace pelmo
