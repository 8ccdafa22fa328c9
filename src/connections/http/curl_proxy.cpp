/*
 * Sets a transfer's proxy, either from the transfer settings or from what the machine names for
 * the address. Both write the same libcurl option, so whichever runs last wins.
 */
#include "http/curl_proxy.h"

#include <algorithm>

#include "base/log.h"
#include "base/redact.h"
#include "codec/url.h"
#include "http/curl_library.h"
#include "http/proxy_helper.h"
#include "http/transfer_settings.h"

namespace pelmo {

bool SetCurlProxy(CURL* easy, const std::string& url) {
  ORVA_LOG(kTrace, "[OrvaSDKGlobal]SetCurlProxy, url = {}", Redact(url));
  const std::optional<ProxyInfo> proxy = GetProxyInfo();
  if (!proxy) return ORVA_FAIL(false, "[OrvaSDKGlobal]SetCurlProxy, proxy_info_ hasn't been");
  const std::string address = proxy->Address();
  if (address.empty()) return false;
  CURLcode code = curl_easy_setopt(easy, CURLOPT_PROXY, address.c_str());
  // A name without a password, or the reverse, is left out, and the proxy is used without a login.
  if (code == CURLE_OK && !proxy->user_name.empty() && !proxy->password.empty()) {
    // libcurl percent-decodes the name and the password.
    const std::string login =
        Common::UrlEncode(proxy->user_name) + ":" + Common::UrlEncode(proxy->password);
    // Encoding also keeps a colon in the name apart from the one that ends it: "a:b" with "c"
    // becomes "a%3Ab:c".
    code = curl_easy_setopt(easy, CURLOPT_PROXYUSERPWD, login.c_str());
  }
  return code == CURLE_OK;
}

void SetSystemProxy(CURL* easy, const std::string& url) {
  const std::string root = GetRootUrl(url);
  const std::string& server = root.empty() ? url : root;
  std::vector<std::string> proxies;
  OrvaProxyHelper::Instance().GetProxyForUrl(server, &proxies);
  ORVA_LOG(kTrace,
           "[OrvaSDKGlobal][SetSystemProxy] proxys size:{}, url:{}, url_tmp:{}, use_root_url:{}",
           proxies.size(), Redact(url), Redact(server), true);

  auto first = std::ranges::find_if(proxies, [](const auto& proxy) { return !proxy.empty(); });
  // Leaves the option as the caller set it, so a proxy from the settings stays in use.
  if (first == proxies.end()) return;
  const bool success = curl_easy_setopt(easy, CURLOPT_PROXY, first->c_str()) == CURLE_OK;
  ORVA_LOG(kTrace, "[OrvaSDKGlobal][SetSystemProxy] set_proxy_ok:{:d}, url:{}", success, *first);
}

}  // namespace pelmo
