/*
 * Builds addresses and cookies for requests to the login site, and picks single values out of the
 * cookies and headers that it sends back.
 */
#include "account/login_site.h"

#include <ranges>

#include "base/common.h"
#include "core/settings.h"
#include "http/http_text.h"

namespace pelmo {

std::string LoginSiteUrl(std::string_view path) {
  return "https://" + SettingText(Setting::kLoginHost) + std::string(path);
}

std::string UsidCookie(const std::string& usid) { return "usid=" + usid; }

bool FindCookie(const std::string& cookies, std::string_view name, std::string* value) {
  const std::string start = std::string(name) + "=";
  const size_t at = cookies.find(start);
  if (at == cookies.npos) return false;
  // Without a ";" the search gives npos, and the length is then still larger than the rest of the
  // text, so substr takes everything to the end.
  const size_t begin = at + start.size();
  *value = cookies.substr(begin, cookies.find(';', begin) - begin);
  return true;
}

// Searching the lines backwards turns the first match into the last header. Trimming removes the
// line break that the lines may still carry.
std::string LastHeader(const std::vector<std::string>& lines, std::string_view name) {
  return std::string(Common::Trim(FindHeader(std::views::reverse(lines), name).value_or("")));
}

}  // namespace pelmo
