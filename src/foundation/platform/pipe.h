// Message pipes between processes of one user.
//
// The pipe "\\.\pipe\NAME" is an abstract Unix socket of type SOCK_SEQPACKET with the address
// "orva/USER/pipe/NAME" (docs/processes.md). One write is one message, whole and in order.
// It can be connected to as soon as it is created, and takes one client at a time. Both ends
// refuse a partner of another user.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <stop_token>
#include <string_view>

#include "platform/error.h"

namespace pelmo::platform {

enum class PipeDirection { kDuplex, kInbound, kOutbound };

class MessagePipe {
 public:
  /// A listening end. Null (last error) when the name is taken. `buffer_size` is what may be
  /// under way in each direction before a write waits.
  static std::unique_ptr<MessagePipe> Create(std::string_view name, PipeDirection direction,
                                             size_t buffer_size);
  /// A client's end. Does not wait: `kFileNotFound` when nobody listens, as while the pipe has its
  /// client; `kPipeBusy` when another client is just being let in.
  static std::unique_ptr<MessagePipe> Connect(std::string_view name, PipeDirection direction,
                                              size_t buffer_size);
  ~MessagePipe();
  MessagePipe(const MessagePipe&) = delete;
  MessagePipe& operator=(const MessagePipe&) = delete;

  // The waits below end with `kOperationAborted` when `stop` is requested. One thread may read
  // while another writes.

  static constexpr std::chrono::milliseconds kForever{-1};

  /// For a listening end: 0 once a client is there, `kTimeout` when none came.
  uint32_t WaitForClient(std::stop_token stop, std::chrono::milliseconds limit = kForever);
  /// The same for several ends of which a client will take one. `taken` receives its place; the
  /// others go on listening until they are disconnected.
  static uint32_t WaitForAnyClient(std::span<MessagePipe* const> pipes, std::stop_token stop,
                                   size_t* taken);

  struct ReadResult {
    uint32_t error = kNoError;
    size_t size = 0;
  };
  /// One message. What the peer wrote before it went is still read, then `kBrokenPipe`. A message
  /// longer than the buffer is `kMoreData`, and its rest is lost.
  ReadResult Read(std::span<std::byte> buffer, std::stop_token stop);

  /// Sends one message, which must not be empty, and waits while the peer is slow. 0 when the
  /// message is on its way.
  uint32_t Write(std::span<const std::byte> message, std::stop_token stop);

  /// The same, but never waits: `kPipeBusy` when the peer is slow.
  uint32_t TryWrite(std::span<const std::byte> message);

  /// Ends the connection to the client, and refuses others until `WaitForClient` is called again.
  void Disconnect();

 private:
  class Impl;
  explicit MessagePipe(std::unique_ptr<Impl> impl);
  std::unique_ptr<Impl> impl_;
};

}  // namespace pelmo::platform
