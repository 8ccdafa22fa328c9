/*
 * Opens IPv4 and local sockets, connects them and sends over them, on top of the POSIX calls.
 * Socket calls that fail go through one helper that turns `errno` into the last error and answers
 * -1. Connecting and sending share one wait, since a connection that is still being made and a
 * full send buffer both show as a socket that is not writable yet. Only the sending functions
 * answer with other negative numbers, and they set the last error for -1 and -2 but not for -3.
 */
#include "platform/os/socket.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <memory>
#include <thread>

#include "platform/clock.h"
#include "platform/error.h"

namespace pelmo::platform {
namespace {

using std::chrono::milliseconds;

constexpr size_t kMaxHost = 127;

// The default is evaluated at the call, so `errno` must still be that of the failed call: nothing
// that may change it can stand in between.
int Fail(int error = errno) {
  SetLastError(ErrorFromErrno(error));
  return -1;
}

int Check(int result) { return result == 0 ? 0 : Fail(); }

int OpenSocket(int family, int type) {
  const int result = socket(family, type | SOCK_CLOEXEC, 0);
  return result < 0 ? Fail() : result;
}

sockaddr_in SystemAddress(const OsInetAddress& address) {
  return {.sin_family = AF_INET,
          .sin_port = htons(address.port),
          .sin_addr = {address.address},
          .sin_zero = {}};
}

int FindHost(const std::string& host, uint32_t* address) {
  addrinfo* found = nullptr;
  const addrinfo hints{.ai_family = AF_INET, .ai_socktype = SOCK_STREAM};
  // The lookup reports failures by its own codes, and they all become ENOENT here. `hints` asks
  // for IPv4 only, which the cast below relies on.
  if (getaddrinfo(host.c_str(), nullptr, &hints, &found) != 0) return Fail(ENOENT);
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> first(found, freeaddrinfo);
  *address = reinterpret_cast<const sockaddr_in*>(first->ai_addr)->sin_addr.s_addr;
  return 0;
}

}  // namespace

int os_inet_aton(const std::string& text, uint32_t* address) {
  const in_addr_t value = inet_addr(text.c_str());
  if (value == INADDR_NONE) return 0;
  *address = value;
  return 1;
}

const char* os_inet_ntop(int family, const void* address, char* text, size_t size) {
  if (family != AF_INET || address == nullptr || text == nullptr) return nullptr;
  return inet_ntop(AF_INET, address, text, static_cast<socklen_t>(size));
}

int os_parse_inet_addr(std::string_view text, OsInetAddress* address) {
  const std::string host(text.substr(0, text.find(':')));
  if (host.size() > kMaxHost) return Fail(EINVAL);
  const std::string port(text.substr(std::min(host.size() + 1, text.size())));
  address->port = static_cast<uint16_t>(std::strtoul(port.c_str(), nullptr, 10));
  if (host.find_first_not_of("1234567890.") != host.npos) return FindHost(host, &address->address);
  return os_inet_aton(host, &address->address) == 1 ? 0 : Fail(EINVAL);
}

int os_socket_tcp() { return OpenSocket(AF_INET, SOCK_STREAM); }

int os_socket_udp() { return OpenSocket(AF_INET, SOCK_DGRAM); }

int os_socket_local(int type) { return OpenSocket(AF_UNIX, type); }

int os_closesocket(int socket) { return Check(close(socket)); }

int os_get_socket_type(int socket, int* type) {
  socklen_t size = sizeof *type;
  return Check(getsockopt(socket, SOL_SOCKET, SO_TYPE, type, &size));
}

int os_set_sndbuf(int socket, int size) {
  return Check(setsockopt(socket, SOL_SOCKET, SO_SNDBUF, &size, sizeof size));
}

int os_set_nonblocking(int socket, bool on) {
  const int flags = fcntl(socket, F_GETFL);
  if (flags < 0) return Fail();
  return Check(fcntl(socket, F_SETFL, on ? flags | O_NONBLOCK : flags & ~O_NONBLOCK));
}

int os_wait_connected(int socket, uint32_t timeout) {
  // Fixed once, so that a wait that a signal interrupts goes on with the time that is left instead
  // of starting anew.
  const uint64_t end = timeout == kOsNoLimit ? UINT64_MAX : TickCount() + timeout;
  pollfd state{socket, POLLOUT, 0};
  int count;
  do {
    const uint64_t now = TickCount();
    const uint64_t left = end > now ? end - now : 0;
    count = poll(&state, 1,
                 end == UINT64_MAX ? -1 : static_cast<int>(std::min<uint64_t>(left, INT32_MAX)));
  } while (count < 0 && errno == EINTR);
  if (count < 0) return Fail();
  if (count == 0) return SetLastError(kTimeout), 1;
  if ((state.revents & (POLLERR | POLLHUP | POLLNVAL)) == 0) return 0;
  // Stays when the query below fails, as it does for a number that is no open socket (POLLNVAL).
  int error = EBADF;
  socklen_t size = sizeof error;
  getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size);
  return Fail(error);
}

int os_connect_timeout(int socket, const OsInetAddress& address, uint32_t timeout) {
  const sockaddr_in to = SystemAddress(address);
  if (connect(socket, reinterpret_cast<const sockaddr*>(&to), sizeof to) == 0) return 0;
  if (errno == EISCONN) return 0;
  // A socket that does not block is still connecting after these two errors, EALREADY being for a
  // repeated call. The wait then sets the last error itself, also for a time-out, which becomes -1
  // here.
  if (errno != EINPROGRESS && errno != EALREADY) return Fail();
  return os_wait_connected(socket, timeout) == 0 ? 0 : -1;
}

int os_send_once(int socket, const void* data, int length, uint32_t timeout) {
  if (timeout != 0) {
    if (const int result = os_wait_connected(socket, timeout)) return result < 0 ? -1 : 0;
  }
  const ssize_t count = send(socket, data, static_cast<size_t>(length), MSG_NOSIGNAL);
  if (count > 0) return static_cast<int>(count);
  if (count == 0) return -3;
  if (errno != EAGAIN) return Fail(), -2;
  if (timeout != 0) std::this_thread::sleep_for(milliseconds(200));
  return 0;
}

int os_send_timeout(int socket, const void* data, int length, uint32_t timeout) {
  if (timeout == 0) return os_send_once(socket, data, length, 0);
  int sent = 0;
  while (sent < length) {
    // The time-out is for each wait and not for the whole: it begins again whenever some bytes
    // went out. When it passes, the answer is what was sent so far; a broken socket gives -1 even
    // after some bytes.
    if (const int result = os_wait_connected(socket, timeout)) return result < 0 ? -1 : sent;
    const ssize_t count = send(socket, static_cast<const std::byte*>(data) + sent,
                               static_cast<size_t>(length - sent), MSG_NOSIGNAL);
    if (count > 0) {
      sent += static_cast<int>(count);
    } else if (count == 0) {
      return sent > 0 ? sent : -3;
    } else if (errno == EAGAIN) {
      std::this_thread::sleep_for(milliseconds(20));
    } else if (errno != EINTR) {
      return Fail(), -2;
    }
  }
  return sent;
}

}  // namespace pelmo::platform
