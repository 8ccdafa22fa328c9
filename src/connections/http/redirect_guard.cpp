#include "http/redirect_guard.h"

#include <algorithm>
#include <memory>
#include <string_view>

#include "http/curl_library.h"
#include "platform/free_with.h"
#include "platform/text.h"

namespace pelmo {
namespace {

/// A part of the address as libcurl understands it; empty when libcurl refuses the address.
std::string Part(const std::string& url, CURLUPart which) {
  const std::unique_ptr<CURLU, FreeWith<curl_url_cleanup>> parts(curl_url());
  char* text = nullptr;
  if (curl_url_set(parts.get(), CURLUPART_URL, url.c_str(), 0) == CURLUE_OK) {
    curl_url_get(parts.get(), which, &text, 0);
  }
  const std::unique_ptr<char, FreeWith<curl_free>> owner(text);
  return text != nullptr ? text : "";
}

/// Whether the host is an address such as "[::1]" or "127.0.0.1". The last label of a name is never
/// a number.
bool IsIpAddress(std::string_view host) {
  const size_t last_label = host.rfind('.') + 1;
  return host.ends_with(']') ||
         host.find_first_not_of("0123456789", last_label) == std::string_view::npos;
}

bool IsSameOrBelow(std::string_view host, std::string_view home) {
  if (host.size() <= home.size() || IsIpAddress(home)) return platform::SameName(host, home);
  const std::string_view end = host.substr(host.size() - home.size() - 1);
  return end.front() == '.' && platform::SameName(end.substr(1), home);
}

}  // namespace

RedirectGuard::RedirectGuard(const std::string& url, const std::string& host)
    : home_{Part(url, CURLUPART_HOST), host} {}

bool RedirectGuard::Allows(const std::string& url) {
  const bool was_secure = secure_;
  secure_ = Part(url, CURLUPART_SCHEME) == "https";
  const std::string host = Part(url, CURLUPART_HOST);
  return !host.empty() && (secure_ || !was_secure) &&
         std::ranges::any_of(home_, [&](const auto& home) { return IsSameOrBelow(host, home); });
}

}  // namespace pelmo
