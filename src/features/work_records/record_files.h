// Files with the records of works for offline play. Each contains the bytes of a `SpaceWorkItem`.
// The platform's process writes them to the games' folders, and games read them there.
#pragma once

#include <optional>
#include <string>

#include "orva/share/proto/cs/user_space_message.pb.h"
#include "orva/space_work.h"

namespace pelmo {

/// Sets the user's folder of a game. Used in the platform's process.
void SetGameFolder(OrvaGameID game, const std::string& folder);

// These are empty while the folder is unknown.

/// The folder with the works of a game's player.
std::string GetGameFolder(OrvaGameID game);
std::string GetMetaCachePath(OrvaGameID game, OrvaSpaceWorkID work);

std::optional<::orva::SpaceWorkItem> ReadRecordFile(OrvaGameID game, OrvaSpaceWorkID work);
void WriteRecordFile(OrvaGameID game, const ::orva::SpaceWorkItem& item);

}  // namespace pelmo
