/*
 * Carries messages between two processes over a local socket that is found by a name. The side
 * that creates the pipe listens at once and takes a single client; the other side connects.
 * Reading and writing try first and wait only when the socket would block, until a stop is asked
 * for. Accepting a client closes the listener, so waiting for another one first makes it again.
 * The public methods pass their calls on to the implementation.
 */
#include "platform/pipe.h"

#include <cerrno>
#include <string>
#include <vector>

#include "platform/clock.h"
#include "platform/socket.h"

namespace pelmo::platform {
namespace {

std::string SocketName(std::string_view name) {
  constexpr std::string_view kPrefix = "\\\\.\\pipe\\";
  // \\.\pipe\log and plain log both lead to the socket pipe/log.
  if (name.substr(0, kPrefix.size()) == kPrefix) name.remove_prefix(kPrefix.size());
  return "pipe/" + std::string(name);
}

bool WouldBlock(int error) { return error == EAGAIN || error == EWOULDBLOCK; }

}  // namespace

class MessagePipe::Impl {
 public:
  Impl(std::string name, PipeDirection direction, size_t buffer_size)
      : name_(std::move(name)), direction_(direction), buffer_size_(buffer_size) {}
  ~Impl() { Disconnect(); }

  /// Makes the pipe's socket unless there is one. False (last error) when the name is taken.
  bool StartListening() {
    if (!listener_) listener_ = Listen(name_, 1);
    return static_cast<bool>(listener_);
  }

  bool ConnectToListener() {
    Adopt(platform::Connect(name_));
    return static_cast<bool>(connection_);
  }

  void Adopt(Descriptor connection) {
    connection_ = std::move(connection);
    // Messages that the peer has not read yet lie in the sender's buffer. The system may allow a
    // smaller one than is asked for.
    int size = static_cast<int>(buffer_size_);
    if (connection_) setsockopt(connection_.get(), SOL_SOCKET, SO_SNDBUF, &size, sizeof size);
  }

  uint32_t WaitForClient(std::stop_token stop, std::chrono::milliseconds limit) {
    // Computed once, so clients that are refused do not lengthen the wait.
    const uint64_t end =
        limit == kForever ? SocketWait::kNever : TickCount() + static_cast<uint64_t>(limit.count());
    while (!connection_) {
      // Inside the loop, as a refused client leaves no listener behind.
      if (!StartListening()) return LastError();
      if (uint32_t error = read_wait_.Wait(listener_, POLLIN, stop, end)) return error;
      AcceptClient();
    }
    return kNoError;
  }

  static uint32_t WaitForAnyClient(std::span<MessagePipe* const> pipes, std::stop_token stop,
                                   size_t* taken) {
    // Borrowed from the first pipe for all of them, so `pipes` must not be empty.
    SocketWait& wait = pipes[0]->impl_->read_wait_;
    for (;;) {
      // Collected again in each round: a refused client has closed the listener of its pipe, and
      // `StartListening` makes a new one.
      std::vector<const Descriptor*> listeners;
      for (MessagePipe* pipe : pipes) {
        if (!pipe->impl_->StartListening()) return LastError();
        listeners.push_back(&pipe->impl_->listener_);
      }
      uint32_t error = wait.WaitForAny(listeners, POLLIN, stop, SocketWait::kNever, taken);
      if (error != kNoError) return error;
      Impl& chosen = *pipes[*taken]->impl_;
      chosen.AcceptClient();
      // Empty when the client was refused; then all pipes go on listening.
      if (chosen.connection_) return kNoError;
    }
  }

  ReadResult Read(std::span<std::byte> buffer, std::stop_token stop) {
    if (direction_ == PipeDirection::kOutbound) return {kAccessDenied};
    for (;;) {
      // A stop goes before messages that are ready.
      if (stop.stop_requested()) return {kOperationAborted};
      const ssize_t size = Receive(connection_.get(), buffer);
      // Cannot be a message, since `TryWrite` refuses empty ones: the other end has closed.
      if (size == 0) return {kBrokenPipe};
      if (size > 0) {
        const auto length = static_cast<size_t>(size);
        // `size` is the length of the message even when it did not fit: 150 bytes for a buffer of
        // 100 give kMoreData with 100.
        return length <= buffer.size() ? ReadResult{kNoError, length}
                                       : ReadResult{kMoreData, buffer.size()};
      }
      if (!WouldBlock(errno)) return {ErrorFromErrno(errno)};
      if (uint32_t error = read_wait_.Wait(connection_, POLLIN, stop)) return {error};
    }
  }

  uint32_t Write(std::span<const std::byte> message, std::stop_token stop) {
    while (!stop.stop_requested()) {
      // Only a full buffer leads to a wait; success and all other errors end the call.
      if (uint32_t error = TryWrite(message); error != kPipeBusy) return error;
      if (uint32_t error = write_wait_.Wait(connection_, POLLOUT, stop)) return error;
    }
    return kOperationAborted;
  }

  uint32_t TryWrite(std::span<const std::byte> message) {
    if (direction_ == PipeDirection::kInbound) return kAccessDenied;
    if (message.empty()) return kInvalidParameter;  // would look like the end
    ssize_t size;
    do {
      size = send(connection_.get(), message.data(), message.size(), MSG_NOSIGNAL);
    } while (size < 0 && errno == EINTR);
    return size >= 0 ? kNoError : WouldBlock(errno) ? kPipeBusy : ErrorFromErrno(errno);
  }

  void Disconnect() {
    // `shutdown` ends the connection even when a child process of the host holds a copy of the
    // socket.
    for (Descriptor* socket : {&connection_, &listener_}) {
      if (*socket) shutdown(socket->get(), SHUT_RDWR);
      socket->Close();
    }
  }

 private:
  /// Takes the next client and refuses those behind it. There is no client afterwards when it
  /// belonged to another user.
  void AcceptClient() {
    // Comes before the accept, so that no further client can queue up, while one that already
    // waits can still be taken.
    shutdown(listener_.get(), SHUT_RDWR);
    // A failed or refused accept leaves an empty connection, which tells the waiting loops to go
    // on.
    Adopt(Accept(listener_).value_or(Descriptor()));
    listener_.Close();
  }

  const std::string name_;
  const PipeDirection direction_;
  const size_t buffer_size_;
  Descriptor listener_;
  Descriptor connection_;
  // Used for clients and for reading, the other for writing, so a thread that reads and one that
  // writes do not share a wait.
  SocketWait read_wait_;
  SocketWait write_wait_;
};

std::unique_ptr<MessagePipe> MessagePipe::Create(std::string_view name, PipeDirection direction,
                                                 size_t buffer_size) {
  auto impl = std::make_unique<Impl>(SocketName(name), direction, buffer_size);
  // Listening begins here, so clients can connect before `WaitForClient` is called.
  if (!impl->StartListening()) return nullptr;
  return std::unique_ptr<MessagePipe>(new MessagePipe(std::move(impl)));
}

std::unique_ptr<MessagePipe> MessagePipe::Connect(std::string_view name, PipeDirection direction,
                                                  size_t buffer_size) {
  auto impl = std::make_unique<Impl>(SocketName(name), direction, buffer_size);
  if (!impl->ConnectToListener()) return nullptr;
  return std::unique_ptr<MessagePipe>(new MessagePipe(std::move(impl)));
}

MessagePipe::MessagePipe(std::unique_ptr<Impl> impl) : impl_(std::move(impl)) {}
// Stands here because `Impl` is complete only in this file.
MessagePipe::~MessagePipe() = default;

uint32_t MessagePipe::WaitForClient(std::stop_token stop, std::chrono::milliseconds limit) {
  return impl_->WaitForClient(stop, limit);
}
uint32_t MessagePipe::WaitForAnyClient(std::span<MessagePipe* const> pipes, std::stop_token stop,
                                       size_t* taken) {
  return Impl::WaitForAnyClient(pipes, stop, taken);
}
MessagePipe::ReadResult MessagePipe::Read(std::span<std::byte> buffer, std::stop_token stop) {
  return impl_->Read(buffer, stop);
}
uint32_t MessagePipe::Write(std::span<const std::byte> message, std::stop_token stop) {
  return impl_->Write(message, stop);
}
uint32_t MessagePipe::TryWrite(std::span<const std::byte> message) {
  return impl_->TryWrite(message);
}
void MessagePipe::Disconnect() { impl_->Disconnect(); }

}  // namespace pelmo::platform
