// Where the link to the platform meets the rest of the library.
#pragma once

#include "api/platform_factory.h"
#include "orva/id.h"

namespace pelmo {

/// Makes the game known to the connector. From the first frame on, whenever the platform client is
/// there, the game opens its own pipe, and takes from there what the platform knows of it.
void StartPlatformLink(OrvaGameID game_id, const OrvaPlatformFactoryImpl& factory);
void StopPlatformLink();

}  // namespace pelmo
