// Settings of all transfers: the client certificate that they send, and the proxy that they use.
//
// The platform's client tells a game about them. A change counts from the next transfer on.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace pelmo {

/// The client certificate of HTTPS transfers.
struct CertificateInfo {
  bool use_verify = false;
  std::string key_password;
  std::string certificate_file;
  std::string key_file;
};

struct ProxyInfo {
  std::string scheme;
  std::string host;
  std::string port;
  std::string user_name;
  std::string password;

  bool operator==(const ProxyInfo&) const = default;
  /// "scheme://host:port"; empty when one of them is missing.
  std::string Address() const;
};

void SetCertificateInfo(CertificateInfo info);
CertificateInfo GetCertificateInfo();
bool IsUseCertificateVerify();

/// Sets the proxy of all transfers, whatever their address. An empty `info` switches it off.
void SetProxyInfo(std::optional<ProxyInfo> info);
std::optional<ProxyInfo> GetProxyInfo();
bool IsProxyEnable();

/// Remember for the server of an address whether transfers to it need the system's proxy.
void SetNeedProxy(std::string_view url, bool need);
bool IsNeedProxy(std::string_view url);

/// Scheme and authority of an address ("https://host:port"). Empty when it has no path, or does
/// not begin with "http://" or "https://".
std::string GetRootUrl(std::string_view url);

}  // namespace pelmo
