// Small files and folders beside the saves that tell whose they are.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "orva/id.h"
#include "orva/space_work.h"

namespace pelmo {

/// The player whose saves lie in a game's own folder, as the file "GAME_user_id.id" beside it says.
std::optional<OrvaID> GetFixedContentUser(const std::string& fixed_folder, OrvaGameID game);
bool SaveFixedContentUser(const std::string& fixed_folder, OrvaGameID game, OrvaID player);

/// Where the platform notes that a game has crashed, seen from the player's "cloud_storage" folder.
std::string GameCrashIdentifyPath(const std::string& storage_root, OrvaGameID game);
bool SaveGameCrashIdentify(const std::string& storage_root, OrvaGameID game);
/// The game in that file; 0 when there is none.
OrvaGameID GetGameCrashIdentifyGameId(const std::string& path);

/// The work whose folder on this machine has the saves, for when the servers can't be asked. 0
/// without one.
OrvaSpaceWorkID AnalyzeSpaceworkIdFromPath(const std::string& storage_root);
/// Whether this machine has saves in the work's folder.
bool HasSaves(const std::string& storage_root, OrvaSpaceWorkID work);
/// The work in whose folder this machine has saves; 0 when there is none.
OrvaSpaceWorkID FindWorkWithSaves(const std::string& storage_root);

/// Seconds since 1970 of the newest file below a folder; 0 when there is none.
uint64_t GetFixedPathFileLastTimeStamp(const std::string& folder);
/// Whether there may be files below a folder. Files on a disk that isn't plugged in count, too.
bool HasFiles(const std::string& folder);
/// Bytes of all files below a folder.
uint64_t GetDirectorySize(const std::string& folder);

}  // namespace pelmo
