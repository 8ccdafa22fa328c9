// In the platform's own program: what other parts of the library tell that program, and ask it.
#pragma once

#include <cstdint>

#include "link/game_pipe.h"
#include "orva/id.h"

namespace pelmo {

/// Hands a package of a game that the library doesn't handle to the platform's program. False when
/// the program has set no listener, and in a game.
bool TellPlatformProgram(uint32_t pipe_id, const GameMessage& package);

/// Tells the platform's program how a player has answered a notice above a game.
void TellOfNotice(OrvaGameID game_id, const GameMessage& answer);

/// The game at the other end of a pipe. All zeros when the pipe belongs to no game, and in a game.
struct GameAtPipe {
  OrvaGameID game_id = 0;
  OrvaID player = 0;  // as the platform's program has set it
};
GameAtPipe FindGameAtPipe(uint32_t pipe_id);

}  // namespace pelmo
