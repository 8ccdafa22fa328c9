// Local sockets that keep messages whole, for pipes and windows. For this folder only.
#pragma once

#include <poll.h>
#include <sys/socket.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <utility>

namespace pelmo::platform {

/// Owns a descriptor.
class Descriptor {
 public:
  explicit Descriptor(int value = -1) : value_(value) {}
  Descriptor(Descriptor&& other) noexcept : value_(other.Release()) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(value_, other.value_);
    return *this;
  }
  ~Descriptor() { Close(); }

  int get() const { return value_; }
  int Release() { return std::exchange(value_, -1); }
  void Close();
  explicit operator bool() const { return value_ >= 0; }

 private:
  int value_;
};

/// A socket that others connect to under the name "SCOPE/USER/" + `name`, `callers` of them before
/// the first `Accept`. Invalid (last error) when the name is taken or too long.
Descriptor Listen(const std::string& name, int callers);
/// Invalid with last error `kFileNotFound` when nobody listens, `kPipeBusy` when others wait.
Descriptor Connect(const std::string& name);
/// The next caller's connection; nothing when none waits. A caller that belongs to another user is
/// refused, and the answer is then a closed descriptor.
std::optional<Descriptor> Accept(const Descriptor& listener);

/// One message: its whole size, also when the buffer holds less; 0 at the end; -1 (`errno`). Does
/// not wait.
ssize_t Receive(int socket, std::span<std::byte> buffer, int flags = 0);

/// Waits for sockets, for one thread at a time.
class SocketWait {
 public:
  static constexpr uint64_t kNever = UINT64_MAX;

  /// `kNoError` when the socket is ready for one of the `events` or broken; `kOperationAborted`
  /// when `stop` came first, `kTimeout` when it is `end` on the clock of `TickCount`.
  uint32_t Wait(const Descriptor& socket, short events, std::stop_token stop,
                uint64_t end = kNever);
  /// The same for any of several. `ready` receives the first one's place.
  uint32_t WaitForAny(std::span<const Descriptor* const> sockets, short events,
                      std::stop_token stop, uint64_t end, size_t* ready);

 private:
  uint32_t Poll(std::span<pollfd> descriptors, std::stop_token stop, uint64_t end);

  Descriptor wake_;
};

}  // namespace pelmo::platform
