// Tells whether other users of the machine could have put something in a file's place.
#pragma once

#include "platform/file.h"

namespace pelmo::platform {

/// Whether only this user and root decide what a path leads to: the file, all folders above it and
/// all links on the way belong to them, and nobody else may write there. A folder such as /tmp does
/// no harm: all may make files in it, but nobody can replace another user's. False also when the
/// file is missing.
bool IsSafeFromOthers(const PathText& path);

}  // namespace pelmo::platform
