// The address under which the overlay opens a page.
#pragma once

#include <string>

#include "orva/id.h"

namespace pelmo {

/// Pages of the platform's own web sites open with the player signed in, and know that they are in
/// the overlay. Empty without an address.
std::string GetJumpUrl(OrvaGameID game_id, const std::string& url);

/// Whether the address leads to the domain, or to a part of it.
bool IsInDomain(const std::string& url, const std::string& domain);

}  // namespace pelmo
