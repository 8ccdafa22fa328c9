// The platform's own program, as the rest of the library sees it.
#pragma once

#include <cstdint>

#include "link/game_pipe.h"
#include "orva/id.h"

namespace pelmo {

/// For packages of games that nobody here handles. False when there is nobody to tell, as in a
/// game.
bool TellPlatformProgram(uint32_t pipe_id, const GameMessage& package);

/// How a player has answered a notice above a game.
void TellOfNotice(OrvaGameID game_id, const GameMessage& answer);

/// Zeros when it is no game's pipe, and in a game.
struct GameAtPipe {
  OrvaGameID game_id = 0;
  OrvaID player = 0;  // as the platform's program has said
};
GameAtPipe FindGameAtPipe(uint32_t pipe_id);

}  // namespace pelmo
