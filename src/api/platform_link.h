// In a game: hands on what arrives over the link to the platform.
#pragma once

#include "api/platform_factory.h"
#include "orva/id.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {

/// Tells the connector which game this is. From the first frame on, the game opens its own pipe
/// whenever the platform's client runs, and gets its settings and its player from there.
void StartPlatformLink(OrvaGameID game_id, const OrvaPlatformFactoryImpl& factory);
void StopPlatformLink();

/// In the platform's program: what a game is told of its player and of the platform is also set
/// here, for the web pages that open above the game and for calls in the game's name.
void ApplyToPlatform(const ::orva::orva_game_protocol::OrvaGameInitializeInfo& info);

}  // namespace pelmo
