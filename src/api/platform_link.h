// Where the link to the platform meets the rest of the library.
#pragma once

#include "api/platform_factory.h"
#include "orva/id.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {

/// Makes the game known to the connector. From the first frame on, whenever the platform client is
/// there, the game opens its own pipe, and takes from there what the platform knows of it.
void StartPlatformLink(OrvaGameID game_id, const OrvaPlatformFactoryImpl& factory);
void StopPlatformLink();

/// On the platform's side: what is said to a game of its player and of the platform counts here
/// too, for the web pages that open above the game and for calls in its name.
void ApplyToPlatform(const ::orva::orva_game_protocol::OrvaGameInitializeInfo& info);

}  // namespace pelmo
