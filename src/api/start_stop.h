// Everything that the library starts, pumps and stops, in its order.
#pragma once

#include "api/platform_factory.h"
#include "orva/id.h"

namespace pelmo {

void StartLog();
bool StartWindows();
void StartServices(OrvaGameID game_id, const OrvaPlatformFactoryImpl& factory);

/// Does the library's work for one frame. Called on the host's thread.
void Pump(OrvaPlatformFactoryImpl& factory);

void StopWindows();
void StopServices();
void StopLog();

}  // namespace pelmo
