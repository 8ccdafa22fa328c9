// Records of works for offline play, a file each: the bytes of a `SpaceWorkItem`. The platform's
// process writes them into the folders of its games, where those look for them.
#pragma once

#include <optional>
#include <string>

#include "orva/share/proto/cs/user_space_message.pb.h"
#include "orva/space_work.h"

namespace pelmo {

/// On the platform's side: the user's folder as that game knows it.
void SetGameFolder(OrvaGameID game, const std::string& folder);

// Both are empty while the folder is not known.

/// Where the platform keeps the works of a game's player.
std::string GetGameFolder(OrvaGameID game);
std::string GetMetaCachePath(OrvaGameID game, OrvaSpaceWorkID work);

std::optional<::orva::SpaceWorkItem> ReadRecordFile(OrvaGameID game, OrvaSpaceWorkID work);
void WriteRecordFile(OrvaGameID game, const ::orva::SpaceWorkItem& item);

}  // namespace pelmo
