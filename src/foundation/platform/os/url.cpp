/*
 * Takes a URL apart and connects a socket to what it names. The scheme picks an entry in a table,
 * whose function opens the socket; the address is then parsed and connected by the socket
 * functions. Parsing fills the output piece by piece, so after a failure it holds the parts that
 * were read before.
 */
#include "platform/os/url.h"

#include <algorithm>

#include "platform/error.h"
#include "platform/os/socket.h"

namespace pelmo::platform {
namespace {

constexpr size_t kMaxScheme = 15, kMaxAddress = 127, kMaxName = 31, kMaxValue = 255;
constexpr size_t kMaxParameters = 16;
constexpr std::string_view kSchemeEnd = "://";

constexpr OsProtocol kProtocols[] = {{"tcp", 1, os_socket_tcp},
                                     {"udp", 2, os_socket_udp},
                                     {"unix", 3, [] { return os_socket_local(kOsStream); }},
                                     {"pipe", 4, nullptr},
                                     {"file", 5, nullptr},
                                     {"shm", 6, nullptr},
                                     {"thttp", 7, os_socket_tcp}};

int Fail() {
  SetLastError(kInvalidParameter);
  return -1;
}

}  // namespace

const OsProtocol* os_find_proto(std::string_view name) {
  const auto* const found = std::ranges::find(kProtocols, name, &OsProtocol::name);
  return found == std::end(kProtocols) ? nullptr : found;
}

int os_socket_by_proto(const OsProtocol& protocol) {
  return protocol.open == nullptr ? Fail() : protocol.open();
}

int os_parse_url(OsUrl* url, std::string_view text) {
  *url = {.scheme = "tcp", .address = {}, .parameters = {}};
  if (const size_t end = text.find(kSchemeEnd); end != text.npos) {
    if (end == 0 || end > kMaxScheme) return Fail();
    url->scheme = text.substr(0, end);
    text.remove_prefix(end + kSchemeEnd.size());
  }
  const size_t end = std::min(text.find('?'), text.size());
  if (end > kMaxAddress) return Fail();
  url->address = text.substr(0, end);
  return end == text.size() ? 0 : os_parse_url_params(url, text.substr(end + 1));
}

int os_parse_url_params(OsUrl* url, std::string_view text) {
  // "a=1&b&&c=2" gives a=1 and b with an empty value, and ends at the second "&" of the pair: `c`
  // is not read.
  while (!text.empty() && text[0] != '&') {
    const std::string_view item = text.substr(0, text.find('&'));
    const std::string_view name = item.substr(0, item.find('='));
    // An item without "=" has no value: for "b" the start is min(2, 1) = 1, the end of the item.
    const std::string_view value = item.substr(std::min(name.size() + 1, item.size()));
    if (name.size() > kMaxName || value.size() > kMaxValue ||
        url->parameters.size() == kMaxParameters) {
      return Fail();
    }
    url->parameters.emplace_back(name, value);
    text.remove_prefix(std::min(item.size() + 1, text.size()));
  }
  return 0;
}

int os_connect_url(std::string_view url, uint32_t timeout) {
  OsUrl parts;
  if (os_parse_url(&parts, url) != 0) return -1;
  const OsProtocol* const protocol = os_find_proto(parts.scheme);
  const int socket = protocol == nullptr ? Fail() : os_socket_by_proto(*protocol);
  if (socket < 0) return -1;
  OsInetAddress address;
  const bool has_address = parts.scheme == "tcp" || parts.scheme == "udp";
  // Not blocking has to come before the connecting, or `timeout` would not limit it. The time for
  // looking up a host's name is not counted in it.
  if (has_address && os_set_nonblocking(socket, true) == 0 &&
      os_parse_inet_addr(parts.address, &address) == 0 &&
      os_connect_timeout(socket, address, timeout) == 0) {
    return socket;
  }
  // Closing may set a last error of its own, which must not hide why the connecting failed.
  const KeepLastError keep;
  os_closesocket(socket);
  return -1;
}

}  // namespace pelmo::platform
