/*
 * Keeps the settings of all transfers in one process-wide object whose values are guarded singly,
 * so any thread may read or change them. Getters hand out copies, which a later change doesn't
 * touch. Setting the certificate or the proxy also closes the kept connections, since those were
 * made under the old settings. The need for a proxy is only remembered per server and closes
 * nothing.
 */
#include "http/transfer_settings.h"

#include <map>
#include <utility>

#include "base/guarded.h"
#include "base/log.h"
#include "base/redact.h"
#include "http/connection_pool.h"

namespace pelmo {
namespace {

struct Settings {
  Guarded<CertificateInfo> certificate;
  Guarded<std::optional<ProxyInfo>> proxy;
  Guarded<std::map<std::string, bool>> need_proxy;  // by root address
};

Settings& GetSettings() {
  // Never deleted, so that threads still running while the process exits can go on using it.
  static Settings& settings = *new Settings;
  return settings;
}

/// The key under which the need for a proxy is remembered: the address's server, or the whole
/// address.
std::string ServerOf(std::string_view url) {
  std::string root = GetRootUrl(url);
  return root.empty() ? std::string(url) : root;
}

}  // namespace

void SetCertificateInfo(CertificateInfo info) {
  GetSettings().certificate.Set(std::move(info));
  // Closed after the new value is stored. In the other order, a transfer between the two steps
  // could leave behind a connection made with the old certificate.
  CloseKeptConnections();
}

CertificateInfo GetCertificateInfo() { return GetSettings().certificate.Get(); }

bool IsUseCertificateVerify() {
  const bool use = GetCertificateInfo().use_verify;
  ORVA_LOG(kTrace, "[OrvaSDKGlobal]IsUseCertificateVerify, ret = [{:d}]", use);
  return use;
}

std::string ProxyInfo::Address() const {
  if (scheme.empty() || host.empty() || port.empty()) return {};
  return scheme + "://" + host + ":" + port;
}

void SetProxyInfo(std::optional<ProxyInfo> info) {
  GetSettings().proxy.Set(std::move(info));
  CloseKeptConnections();
}

std::optional<ProxyInfo> GetProxyInfo() { return GetSettings().proxy.Get(); }

bool IsProxyEnable() {
  const bool enable = GetProxyInfo().has_value();
  ORVA_LOG(kTrace, "[OrvaSDKGlobal]IsProxyEnable, enable = {:d}", enable);
  return enable;
}

void SetNeedProxy(std::string_view url, bool need) {
  const std::string server = ServerOf(url);
  GetSettings().need_proxy.With([&](auto& table) { table[server] = need; });
  ORVA_LOG(kTrace, "[OrvaSDKGlobal]SetNeedProxy rooturl:{}, url:{}, need_proxy:{}", Redact(server),
           Redact(url), need);
}

bool IsNeedProxy(std::string_view url) {
  ORVA_LOG(kTrace, "[OrvaSDKGlobal]IsNeedProxy call, url:{}", Redact(url));
  const std::string server = ServerOf(url);
  const bool need = GetSettings().need_proxy.With([&](const auto& table) {
    // Looks up without inserting, so asking about unknown servers doesn't make the table grow.
    // They count as needing no proxy.
    auto known = table.find(server);
    return known != table.end() && known->second;
  });
  ORVA_LOG(kTrace, "[OrvaSDKGlobal]IsNeedProxy url:{}, need_proxy:{}", Redact(server), need);
  return need;
}

std::string GetRootUrl(std::string_view url) {
  for (std::string_view scheme : {"http://", "https://"}) {
    if (!url.starts_with(scheme)) continue;
    size_t path = url.find('/', scheme.size());
    return path == url.npos ? std::string() : std::string(url.substr(0, path));
  }
  return {};
}

}  // namespace pelmo
