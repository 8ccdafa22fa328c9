// Sharing the player's saves with others, as a work of his.
#pragma once

#include "orva/storage.h"

namespace pelmo {

/// All saves of the game that runs, one share at a time. Answered by a
/// `ShareStorageToSpaceWorkResult`.
OrvaResult ShareSavesToSpaceWork(const OrvaShareStorageToSpaceWorkOption& option,
                                 const OrvaBaseString& user_data);

}  // namespace pelmo
