/*
 * Connects processes of one user through sockets in Linux's abstract namespace. Both sides build
 * the same address from scope, user number and name, and each connection is kept only if the
 * kernel reports the same user at its other end. The sockets never block, so waiting is left to
 * `SocketWait`, which polls an event descriptor beside them to let a stop token end the wait.
 * `Listen` and `Connect` report failures through the last error, the waits through their result.
 */
#include "platform/socket.h"

#include <sys/eventfd.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstddef>
#include <cstring>
#include <optional>
#include <vector>

#include "platform/clock.h"
#include "platform/error.h"
#include "platform/process.h"

namespace pelmo::platform {
namespace {

std::string FullName(const std::string& name) {
  return Scope() + "/" + std::to_string(CurrentUserId()) + "/" + name;
}

struct Address {
  sockaddr_un value{.sun_family = AF_UNIX, .sun_path = {}};
  socklen_t size = 0;
};

/// An abstract address: a zero byte and the name, nothing behind it.
std::optional<Address> MakeAddress(const std::string& name) {
  std::string full = FullName(name);
  Address address;
  // With `>=` one byte stays free for the leading zero: of Linux's 108 bytes a name may fill 107.
  if (full.size() >= sizeof address.value.sun_path) {
    SetLastError(kNameTooLong);
    return std::nullopt;
  }
  std::memcpy(address.value.sun_path + 1, full.data(), full.size());
  // The size must end with the name, since in an abstract address every byte within it counts,
  // zeros too. A full name of 10 characters gives 2 + 1 + 10 = 13.
  address.size = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + full.size());
  return address;
}

Descriptor NewSocket() {
  return Descriptor(socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
}

bool IsOwnUser(const Descriptor& socket) {
  ucred peer;
  socklen_t size = sizeof peer;
  return getsockopt(socket.get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 &&
         peer.uid == CurrentUserId();
}

Descriptor Fail(uint32_t error) {
  SetLastError(error);
  return Descriptor();
}

}  // namespace

void Descriptor::Close() {
  // `Release` sets the value to -1 first, so a second `Close` does nothing.
  if (value_ >= 0) close(Release());
}

Descriptor Listen(const std::string& name, int callers) {
  std::optional<Address> address = MakeAddress(name);
  if (!address) return Descriptor();
  // An abstract name vanishes with its socket, so no file of a dead listener can be in the way of
  // `bind`.
  Descriptor listener = NewSocket();
  if (!listener ||
      bind(listener.get(), reinterpret_cast<sockaddr*>(&address->value), address->size) ||
      listen(listener.get(), callers - 1)) {  // the system takes one more
    return Fail(ErrorFromErrno(errno));
  }
  return listener;
}

Descriptor Connect(const std::string& name) {
  std::optional<Address> address = MakeAddress(name);
  if (!address) return Descriptor();
  Descriptor socket = NewSocket();
  if (!socket) return Fail(ErrorFromErrno(errno));
  if (connect(socket.get(), reinterpret_cast<sockaddr*>(&address->value), address->size) != 0) {
    // A socket that doesn't block gets EAGAIN when the listener's queue is full. ECONNREFUSED is
    // the answer for an abstract name that nobody has bound.
    return Fail(errno == EAGAIN         ? kPipeBusy
                : errno == ECONNREFUSED ? kFileNotFound
                                        : ErrorFromErrno(errno));
  }
  return IsOwnUser(socket) ? std::move(socket) : Fail(kAccessDenied);
}

std::optional<Descriptor> Accept(const Descriptor& listener) {
  Descriptor socket;
  do {
    // The assignment swaps, so the temporary ends with the old -1 and closes nothing. `errno` is
    // therefore still that of `accept4` in the condition below.
    socket = Descriptor(accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
  } while (!socket && errno == EINTR);
  if (!socket) return std::nullopt;
  return IsOwnUser(socket) ? std::move(socket) : Descriptor();
}

ssize_t Receive(int socket, std::span<std::byte> buffer, int flags) {
  // Allows one retry after ECONNRESET. A second one is returned as -1, whereas interruptions are
  // retried without limit.
  bool was_reset = false;
  for (;;) {
    ssize_t size = recv(socket, buffer.data(), buffer.size(), flags | MSG_TRUNC | MSG_DONTWAIT);
    if (size >= 0) return size;
    // When a peer has gone and left messages of ours unread, the system reports that once before it
    // hands out the peer's last messages.
    if (errno == ECONNRESET && !std::exchange(was_reset, true)) continue;
    if (errno != EINTR) return size;
  }
}

uint32_t SocketWait::Wait(const Descriptor& socket, short events, std::stop_token stop,
                          uint64_t end) {
  pollfd descriptors[] = {{}, {socket.get(), events, 0}};
  return Poll(descriptors, std::move(stop), end);
}

uint32_t SocketWait::WaitForAny(std::span<const Descriptor* const> sockets, short events,
                                std::stop_token stop, uint64_t end, size_t* ready) {
  std::vector<pollfd> descriptors(1);
  for (const Descriptor* socket : sockets) descriptors.push_back({socket->get(), events, 0});
  // Without an error, at least one entry behind the first has `revents` set, which is what ends
  // the search below.
  if (uint32_t error = Poll(descriptors, std::move(stop), end)) return error;
  *ready = 0;
  while (descriptors[*ready + 1].revents == 0) ++*ready;
  return kNoError;
}

/// `descriptors[0]` is left free by the caller, for the descriptor that wakes the wait.
uint32_t SocketWait::Poll(std::span<pollfd> descriptors, std::stop_token stop, uint64_t end) {
  if (!wake_) wake_ = Descriptor(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
  if (!wake_) return kTooManyFiles;
  descriptors[0] = {wake_.get(), POLLIN, 0};
  // If the stop was requested before, the callback runs right here and the loop is never entered.
  // Its destructor waits for a callback that is still running, so none touches `wake_` after the
  // return.
  std::stop_callback on_stop(stop, [this] { eventfd_write(wake_.get(), 1); });
  while (!stop.stop_requested()) {
    // Computed anew in each round, so interruptions don't prolong the wait. Past the end it is 0
    // and doesn't wrap: with `end` 500 at tick 700, 500 - 500.
    const uint64_t left = end - std::min(end, TickCount());
    const int limit = end == kNever ? -1 : static_cast<int>(std::min<uint64_t>(left, INT_MAX));
    const int count = poll(descriptors.data(), descriptors.size(), limit);
    if (count == 0) return kTimeout;
    if (count < 0 && errno != EINTR) return ErrorFromErrno(errno);
    if (count < 0) continue;
    const bool woken = descriptors[0].revents != 0;
    // `count` includes the wake-up's entry. With both the wake-up and one socket ready it is 2,
    // and the socket wins over the stop.
    if (count > (woken ? 1 : 0)) return kNoError;
    // The wake-up may come from the stop of an earlier wait, which had ended before it saw it.
    eventfd_t wakes;
    // Sets the counter back to 0, without which each further `poll` would return at once. The
    // loop's condition then tells whether this wait's own token was stopped.
    eventfd_read(wake_.get(), &wakes);
  }
  return kOperationAborted;
}

}  // namespace pelmo::platform
