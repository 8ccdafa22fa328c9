// Questions to the login site for the player who is signed in there.
#pragma once

#include <json/value.h>

#include <string>
#include <string_view>

namespace pelmo {

/// Asks the site with a player's login. False unless the answer's result is 0. `name` begins the
/// log lines, which never show the answer.
bool AskLoginSite(std::string_view name, std::string_view path, const std::string& usid,
                  Json::Value* answer);

}  // namespace pelmo
