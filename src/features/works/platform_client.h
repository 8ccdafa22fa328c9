// Requests to the platform's client: it installs mods, and asks the creator of a mod to confirm
// that it becomes public.
#pragma once

#include <functional>

#include "link/game_pipe.h"
#include "orva/space_work.h"
#include "work_records/work_caller.h"

namespace pelmo {

/// `kSuccess` when the request was sent. No event follows.
OrvaResult SyncForDownload(const WorkCaller& caller, OrvaSpaceWorkID work);
void ShowShareLevelChangeTip(const WorkCaller& caller, OrvaSpaceWorkID work);

/// In the platform's own process, requests go to this function instead of a pipe.
using TellProgram = std::function<bool(OrvaGameID game, const GameMessage& message)>;
void SetPlatformProgram(TellProgram tell);

}  // namespace pelmo
