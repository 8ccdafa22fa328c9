// Sockets as plain numbers, for programs that only send.
//
// What fails answers -1, with the reason in the last error (platform/error.h). Time-outs are
// milliseconds. No signal is raised when the other end is gone.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace pelmo::platform {

inline constexpr uint32_t kOsNoLimit = UINT32_MAX;  // as a time-out

/// Types of sockets.
enum OsSocketType { kOsStream = 1, kOsPackets = 2 };

struct OsInetAddress {
  uint32_t address = 0;  // the first number in the lowest byte: "10.0.0.1" is 0x0100000A
  uint16_t port = 0;
};

/// 1, or 0 for what is no address, and for "255.255.255.255".
int os_inet_aton(const std::string& text, uint32_t* address);
/// Writes the four bytes as numbers with dots. Null when the text does not fit, and for another
/// `family` than 2.
const char* os_inet_ntop(int family, const void* address, char* text, size_t size);
/// "HOST:PORT" or "HOST". Looks for the address of a host that has a name. 0 or -1.
int os_parse_inet_addr(std::string_view text, OsInetAddress* address);

int os_socket_tcp();
int os_socket_udp();
int os_socket_local(int type);
int os_closesocket(int socket);
inline int os_socket_close(int socket) { return os_closesocket(socket); }

int os_get_socket_type(int socket, int* type);
int os_set_sndbuf(int socket, int size);
int os_set_nonblocking(int socket, bool on);
inline int os_ioctl_nonblocking(int socket, bool on) { return os_set_nonblocking(socket, on); }

/// 0 when the socket takes bytes, 1 after the time-out, -1 when it is broken.
int os_wait_connected(int socket, uint32_t timeout);
/// Also 0 when it is connected already. A socket that blocks takes the time that it wants.
int os_connect_timeout(int socket, const OsInetAddress& address, uint32_t timeout);

/// Sends once, after a wait for room unless `timeout` is 0. How many bytes went out: 0 when there
/// is no room. -1 when the wait fails, -2 when the sending does, -3 when nothing was sent.
int os_send_once(int socket, const void* data, int length, uint32_t timeout);
/// The same until all bytes are out, or no room comes within `timeout`. One of 0 sends once.
int os_send_timeout(int socket, const void* data, int length, uint32_t timeout);
inline int os_send(int socket, const void* data, int length, uint32_t timeout) {
  return os_send_timeout(socket, data, length, timeout);
}

}  // namespace pelmo::platform
