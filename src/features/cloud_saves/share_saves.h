// Shares the player's saves with other players, as a new work.
#pragma once

#include "orva/storage.h"

namespace pelmo {

/// Takes all saves of the game that runs. Fails while an earlier call is under way. Answered by a
/// `ShareStorageToSpaceWorkResult`.
OrvaResult ShareSavesToSpaceWork(const OrvaShareStorageToSpaceWorkOption& option,
                                 const OrvaBaseString& user_data);

}  // namespace pelmo
