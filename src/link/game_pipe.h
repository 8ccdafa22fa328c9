// The pipe between a game and the platform. It carries `OrvaGameMessage` packages both ways.
//
// The host offers three ways to connect, and takes the one that its guest chooses: one pipe with
// framed packages, one pipe with bare packages, or a pipe for each direction.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>

#include "base/byte_reader.h"
#include "link/delivery_gate.h"
#include "platform/pipe.h"
#include "platform/thread.h"

namespace orva::orva_game_protocol {
class OrvaGameMessage;
}

namespace pelmo {

using GameMessage = ::orva::orva_game_protocol::OrvaGameMessage;

enum class PipeRole { kHost, kGuest };

/// There is no second connection: a pipe that broke stays so.
class OrvaNamedPipe {
 public:
  /// Both are called on the pipe's own threads, with no lock held. A package that has arrived
  /// counts until `PackageDone`: too many of them hold the sender back.
  struct Owner {
    std::function<void()> on_connected;
    std::function<void(std::unique_ptr<GameMessage> package, size_t size)> on_package;
  };

  OrvaNamedPipe(uint32_t pipe_id, PipeRole role, Owner owner);
  ~OrvaNamedPipe();
  OrvaNamedPipe(const OrvaNamedPipe&) = delete;
  OrvaNamedPipe& operator=(const OrvaNamedPipe&) = delete;

  /// Once. A host then waits for its guest; a guest needs a host that waits.
  bool Initialize();
  /// Ends both threads. Not to be called on one of them.
  void Finalize();

  bool IsAvailable() const { return available_; }
  /// True when the package is queued. It may have 102,392 bytes.
  bool SendPackage(const GameMessage& message);
  void PackageDone(size_t size) { gate_.Leave(size); }

 private:
  enum class Mode { kSliced, kDuplex, kSplit };

  bool CreateAsHost();
  bool ConnectAsGuest();
  bool WaitForGuest();
  void SetConnected(Mode mode);
  void SetDisconnected();

  void ThreadProcRead();
  bool TakeFrames(ByteView bytes);
  bool TakeBare(ByteView bytes);
  bool Deliver(std::unique_ptr<GameMessage> package, size_t size);
  void ThreadProcWrite();

  const uint32_t pipe_id_;
  const PipeRole role_;
  const Owner owner_;

  std::unique_ptr<platform::MessagePipe> sliced_, duplex_, from_host_, from_guest_;
  platform::MessagePipe* read_pipe_ = nullptr;
  platform::MessagePipe* write_pipe_ = nullptr;
  bool framed_ = true;
  std::atomic<bool> available_ = false;

  std::stop_source stop_;
  DeliveryGate gate_;
  std::mutex mutex_;  // of the queue
  std::condition_variable_any changed_;
  std::deque<std::string> queue_;  // frames with their heads
  platform::Thread read_thread_;
  platform::Thread write_thread_;
};

}  // namespace pelmo
