// From a login at the platform's web site to a player who plays. Both block.
#pragma once

#include <string>

#include "orva/id.h"

namespace pelmo {

/// Asks the login site for the player and his ticket, and signs him in. False when the log says
/// why.
bool SyncQueryOrvaTicket(const std::string& usid);

/// Asks for his name and picture.
bool SyncQueryUserInfo();

/// Tells the platform that he has started the game, which it may know under a number of its own. 0:
/// it does not know it.
void MarkUserStarted(OrvaGameID platform_game_id);

/// With its scheme: "//a/b.png" is "https://a/b.png".
std::string AbsoluteAvatarUrl(const std::string& url);

}  // namespace pelmo
