// The pipe between a game and the platform. It carries `OrvaGameMessage` packages both ways.
//
// The host offers three ways to connect, and takes the one that its guest chooses: one pipe with
// framed packages, one pipe with bare packages, or a pipe for each direction.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>
#include <vector>

#include "codec/byte_reader.h"
#include "link/delivery_gate.h"
#include "link/message_queue.h"
#include "platform/pipe.h"
#include "platform/thread.h"

namespace orva::orva_game_protocol {
class OrvaGameMessage;
}

namespace pelmo {

using GameMessage = ::orva::orva_game_protocol::OrvaGameMessage;

enum class PipeRole { kHost, kGuest };

/// There is no second connection: a pipe that broke stays so.
class OrvaNamedPipe : public std::enable_shared_from_this<OrvaNamedPipe> {
 public:
  /// All are called on the host's thread, in the order in which things happened, with no lock
  /// held. Only answers to relayed calls come at once, on the pipe's thread: a worker waits for
  /// them, and perhaps the host's thread for the worker.
  struct Owner {
    std::function<void()> on_connected;
    std::function<void(const GameMessage& package)> on_package;
    std::function<void()> on_ended;  // once, after `on_connected` and the last package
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
  /// It had its partner, or will never have one.
  bool HasEnded() const { return !read_thread_.is_running(); }
  /// True when the package is on its way. It may have 102,392 bytes.
  bool SendPackage(const GameMessage& message);

 private:
  enum class Mode { kSliced, kDuplex, kSplit };
  using Packages = std::vector<std::unique_ptr<GameMessage>>;

  bool CreateAsHost();
  bool ConnectAsGuest();
  bool WaitForGuest();
  void SetConnected(Mode mode);

  void ThreadProcRead();
  uint32_t ReadMessages();
  bool IsAnswer(ByteView message) const;
  void DeliverReceived();
  void Deliver(ByteView message);
  Packages Parse(ByteView message);
  static bool ParsePackage(ByteView body, Packages* packages);

  bool Send(size_t size);
  void ThreadProcWrite();
  uint32_t WriteWaiting();

  const uint32_t pipe_id_;
  const PipeRole role_;
  const Owner owner_;

  std::unique_ptr<platform::MessagePipe> sliced_, duplex_, from_host_, from_guest_;
  platform::MessagePipe* read_pipe_ = nullptr;
  platform::MessagePipe* write_pipe_ = nullptr;
  bool framed_ = true;
  std::atomic<bool> available_ = false;

  std::stop_source stop_;
  std::atomic<bool> finalized_ = false;
  std::atomic<uint64_t> frames_read_ = 0;
  std::atomic<uint64_t> frames_sent_ = 0;

  DeliveryGate gate_;
  MessageQueue received_;
  std::mutex send_lock_;  // keeps packages in order, and the pipe open while one is written
  MessageQueue to_send_;  // what the partner is too slow for
  platform::Thread read_thread_;
  platform::Thread write_thread_;
};

}  // namespace pelmo
