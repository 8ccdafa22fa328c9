// What works leave to the platform's client: it installs mods, and asks a mod's maker whether it
// shall really be public.
#pragma once

#include <functional>

#include "link/game_pipe.h"
#include "orva/space_work.h"
#include "work_records/work_caller.h"

namespace pelmo {

/// Success when the client has been asked. Nothing else comes of it here.
OrvaResult SyncForDownload(const WorkCaller& caller, OrvaSpaceWorkID work);
void ShowShareLevelChangeTip(const WorkCaller& caller, OrvaSpaceWorkID work);

/// On the platform's side, where no pipe leads to the client: this is how its program is told.
using TellProgram = std::function<bool(OrvaGameID game, const GameMessage& message)>;
void SetPlatformProgram(TellProgram tell);

}  // namespace pelmo
