// Turns a login at the platform's web site into a signed-in player. The functions wait for the
// servers.
#pragma once

#include <string>

#include "orva/id.h"

namespace pelmo {

/// Asks the login site for the player and the player's game ticket, and signs the player in. When
/// that fails, the answer is false and the log says why.
bool SyncQueryOrvaTicket(const std::string& usid);

/// Asks the login site for a new game ticket of the player who is signed in. When that fails, the
/// answer is false and the log says why.
bool SyncRenewGameTicket(const std::string& usid);

/// Asks for the player's name and picture.
bool SyncQueryUserInfo();

/// Tells the platform that the player has started the game. `platform_game_id` is the number under
/// which the platform lists the game; 0 when it lists none.
void MarkUserStarted(OrvaGameID platform_game_id);

/// Adds the missing scheme to an address: "//a/b.png" becomes "https://a/b.png".
std::string AbsoluteAvatarUrl(const std::string& url);

}  // namespace pelmo
