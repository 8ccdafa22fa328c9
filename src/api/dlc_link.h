// In the platform's program: connects additional content to the pipes of games.
#pragma once

#include <cstdint>

#include "link/game_pipe.h"

namespace pelmo {

/// Handles a game's request for its list, an installation or a removal. False when the package is
/// something else.
bool TakeDlcRequest(uint32_t pipe_id, const GameMessage& package);

}  // namespace pelmo
