#include "platform/internet.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <unistd.h>

#include "platform/clock.h"
#include "platform/error.h"
#include "platform/socket.h"

namespace pelmo::platform {
namespace {

using std::chrono::milliseconds;

bool WaitForRoom(int socket, milliseconds limit) {
  const uint64_t end = TickCount() + static_cast<uint64_t>(limit.count());
  pollfd state{socket, POLLOUT, 0};
  int count;
  do {
    const uint64_t now = TickCount();
    count = poll(&state, 1, end > now ? static_cast<int>(end - now) : 0);
  } while (count < 0 && errno == EINTR);
  if (count == 0) SetLastError(kTimeout);
  return count > 0;
}

bool ConnectTo(int socket, const addrinfo& address, milliseconds limit) {
  int error = connect(socket, address.ai_addr, address.ai_addrlen) == 0 ? 0 : errno;
  if (error == EINPROGRESS) {
    if (!WaitForRoom(socket, limit)) return false;
    socklen_t size = sizeof error;
    getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size);
  }
  if (error != 0) SetLastError(ErrorFromErrno(error));
  return error == 0;
}

}  // namespace

std::optional<uint32_t> ParseIpv4(const std::string& text) {
  const in_addr_t address = inet_addr(text.c_str());
  return address == INADDR_NONE ? std::nullopt : std::optional(address);
}

std::unique_ptr<InternetSocket> InternetSocket::Connect(Kind kind, const std::string& host,
                                                        uint16_t port, milliseconds limit) {
  addrinfo* found = nullptr;
  const addrinfo hints{.ai_family = AF_INET,
                       .ai_socktype = kind == Kind::kStream ? SOCK_STREAM : SOCK_DGRAM};
  if (getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &found) != 0) {
    SetLastError(kPathNotFound);
    return nullptr;
  }
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> address(found, freeaddrinfo);
  const int type = address->ai_socktype | SOCK_CLOEXEC | SOCK_NONBLOCK;
  const int descriptor = socket(AF_INET, type, 0);
  if (descriptor < 0) {
    SetLastError(ErrorFromErrno(errno));
    return nullptr;
  }
  std::unique_ptr<InternetSocket> connection(new InternetSocket(descriptor));
  return ConnectTo(descriptor, *address, limit) ? std::move(connection) : nullptr;
}

InternetSocket::~InternetSocket() { close(socket_); }

void InternetSocket::SetSendBuffer(size_t size) {
  const int value = static_cast<int>(size);
  setsockopt(socket_, SOL_SOCKET, SO_SNDBUF, &value, sizeof value);
}

bool InternetSocket::Send(std::string_view bytes, milliseconds limit) {
  while (!bytes.empty()) {
    const ssize_t count = send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (count >= 0) {
      bytes.remove_prefix(static_cast<size_t>(count));
    } else if (errno == EAGAIN) {
      if (!WaitForRoom(socket_, limit)) return false;
    } else if (errno != EINTR) {
      SetLastError(ErrorFromErrno(errno));
      return false;
    }
  }
  return true;
}

}  // namespace pelmo::platform
