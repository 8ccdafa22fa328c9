// The address under which the overlay opens a page.
#pragma once

#include <string>

#include "orva/id.h"

namespace pelmo {

/// For a page of the platform's own web sites, the address contains what signs the player in there,
/// and tells the page that it is in the overlay. Empty when `url` is empty.
std::string GetJumpUrl(OrvaGameID game_id, const std::string& url);

/// Whether the address's host is the domain or lies below it.
bool IsInDomain(const std::string& url, const std::string& domain);

}  // namespace pelmo
