// The platform's web site where players sign in.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "http/http_client.h"

namespace pelmo {

/// "https://HOST" and the path with its query.
std::string LoginSiteUrl(std::string_view path);

/// The cookie that carries the player's login.
std::string UsidCookie(const std::string& usid);

/// Finds the value of a cookie in a text of "name=value" pairs with ";" between them. False when
/// there is no such cookie; the value of one that is there may be empty.
bool FindCookie(const std::string& cookies, std::string_view name, std::string* value);

/// The value of the last header of that name, in any case. Empty when there is none.
std::string LastHeader(const std::vector<std::string>& lines, std::string_view name);

}  // namespace pelmo
