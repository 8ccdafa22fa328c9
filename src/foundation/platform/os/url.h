// Places to connect to: "tcp://HOST:PORT?NAME=VALUE&NAME=VALUE".
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace pelmo::platform {

struct OsProtocol {
  std::string_view name;
  int number;
  int (*open)();  // null when there are no sockets of this kind
};

/// Null for an unknown name. Case matters.
const OsProtocol* os_find_proto(std::string_view name);
/// The new socket, or -1.
int os_socket_by_proto(const OsProtocol& protocol);

struct OsUrl {
  std::string scheme;
  std::string address;
  std::vector<std::pair<std::string, std::string>> parameters;
};

/// A URL without a scheme has "tcp". 0, or -1 when a part is too long, or there are more than 16
/// parameters.
int os_parse_url(OsUrl* url, std::string_view text);
/// Adds what stands behind the "?", up to an empty item.
int os_parse_url_params(OsUrl* url, std::string_view text);

/// A connected socket that does not block, or -1. For "tcp" and "udp" only.
int os_connect_url(std::string_view url, uint32_t timeout);

}  // namespace pelmo::platform
