// The platform's own program, as the rest of the library sees it.
#pragma once

#include <cstdint>

#include "link/game_pipe.h"

namespace pelmo {

/// For packages of games that nobody here handles. Nothing happens in a game.
void TellPlatformProgram(uint32_t pipe_id, const GameMessage& package);

}  // namespace pelmo
