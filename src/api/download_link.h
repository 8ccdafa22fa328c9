// In the platform's program: downloads that games ask for, for themselves and for their dedicated
// servers.
#pragma once

#include <cstdint>

#include "link/game_pipe.h"

namespace pelmo {

/// True when it was such a request, and this is the platform's program.
bool TakeDownloadRequest(uint32_t pipe_id, const GameMessage& package);
void EndDownloads(uint32_t pipe_id);

}  // namespace pelmo
