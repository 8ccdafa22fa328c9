// Small files and folders beside the saves that tell whose they are.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "orva/id.h"
#include "orva/space_work.h"

namespace pelmo {

/// A game's own save folder, and who has his saves there: "GAME_user_id.id" beside it.
std::optional<OrvaID> GetFixedContentUser(const std::string& fixed_folder, OrvaGameID game);
bool SaveFixedContentUser(const std::string& fixed_folder, OrvaGameID game, OrvaID player);

/// Where the platform notes that a game has crashed, seen from the player's "cloud_storage" folder.
std::string GameCrashIdentifyPath(const std::string& storage_root, OrvaGameID game);
bool SaveGameCrashIdentify(const std::string& storage_root, OrvaGameID game);
/// The game in that file; 0 when there is none.
OrvaGameID GetGameCrashIdentifyGameId(const std::string& path);

/// The work that holds the saves, as its folder is called: for when nobody can be asked.
OrvaSpaceWorkID AnalyzeSpaceworkIdFromPath(const std::string& storage_root);
/// Whether saves were kept for this work.
bool HasSaves(const std::string& storage_root, OrvaSpaceWorkID work);

/// Seconds since 1970 of the newest file below a folder; 0 when there is none.
uint64_t GetFixedPathFileLastTimeStamp(const std::string& folder);
/// Whether there may be files below a folder. Files on a disk that isn't plugged in count, too.
bool HasFiles(const std::string& folder);
/// Bytes of all files below it.
uint64_t GetDirectorySize(const std::string& folder);

}  // namespace pelmo
