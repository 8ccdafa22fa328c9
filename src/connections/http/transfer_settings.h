// What all transfers have in common when they leave the machine: the certificate that they show,
// and the proxy that they go through.
//
// The platform's client tells a game about them. What is set counts from the next transfer on.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace pelmo {

/// How an HTTPS transfer shows who it is.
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
};

void SetCertificateInfo(CertificateInfo info);
CertificateInfo GetCertificateInfo();
bool IsUseCertificateVerify();

/// The proxy of all transfers, whatever their address. Without one it is switched off.
void SetProxyInfo(std::optional<ProxyInfo> info);
std::optional<ProxyInfo> GetProxyInfo();
bool IsProxyEnable();

/// Whether transfers to the server of an address have needed the system's proxy.
void SetNeedProxy(std::string_view url, bool need);
bool IsNeedProxy(std::string_view url);

/// Scheme and authority of an address ("https://host:port"). Empty when it has no path, or does
/// not begin with "http://" or "https://".
std::string GetRootUrl(std::string_view url);

}  // namespace pelmo
