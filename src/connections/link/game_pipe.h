// The pipe between a game and the platform. It carries `OrvaGameMessage` packages both ways.
//
// The host offers three ways to connect, and takes the one that its guest chooses: one pipe with
// framed packages, one pipe with bare packages, or a pipe for each direction.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>

#include "codec/byte_reader.h"
#include "link/host_queue.h"
#include "link/pipe_writer.h"
#include "platform/pipe.h"
#include "platform/thread.h"

namespace orva::orva_game_protocol {
class OrvaGameMessage;
}

namespace pelmo {

using GameMessage = ::orva::orva_game_protocol::OrvaGameMessage;

enum class PipeRole { kHost, kGuest };

/// Is told what happens on a pipe.
class IOrvaPipeListener {
 public:
  // These are called on the host's thread, in the order in which things happened.
  virtual void OnPipeConnected(uint32_t pipe_id) = 0;
  virtual void OnPackage(uint32_t pipe_id, const GameMessage& package) = 0;
  virtual void OnPipeDisconnected(uint32_t pipe_id) = 0;

  // These are called at once, on the pipe's thread: a worker waits for the answer to a relayed
  // call, and the host's thread may be waiting for that worker.
  virtual void OnAnswer(uint32_t pipe_id, const GameMessage& answer) = 0;
  virtual void OnNoMoreAnswers(uint32_t pipe_id) = 0;

 protected:
  ~IOrvaPipeListener() = default;
};

/// The pipe serves one partner after the other, until it is finalized.
class OrvaNamedPipe {
 public:
  static constexpr size_t kLargestPackage = 102'392;

  OrvaNamedPipe(uint32_t pipe_id, PipeRole role, IOrvaPipeListener& listener);
  ~OrvaNamedPipe() { Finalize(); }
  OrvaNamedPipe(const OrvaNamedPipe&) = delete;
  OrvaNamedPipe& operator=(const OrvaNamedPipe&) = delete;

  /// Can be called once. A host then waits for its guest, and a guest tries until a host waits for
  /// it.
  bool Initialize();
  /// From then on the listener is not called. Not to be called on the pipe's thread.
  void Finalize();

  bool IsAvailable() const { return available_; }
  /// True when the package is on its way.
  bool SendPackage(const GameMessage& message);

 private:
  enum class Mode { kSliced, kDuplex, kSplit };

  bool CreateAsHost();
  bool WaitForGuest();
  bool ConnectAsGuest();
  void SetConnected(Mode mode);

  void ThreadProcRead();
  void ServePartner();
  void ReadMessages();
  bool Receive(ByteView message);
  bool ReceivePackage(ByteView body);
  void Notify(void (IOrvaPipeListener::*event)(uint32_t));

  const uint32_t pipe_id_;
  const PipeRole role_;
  IOrvaPipeListener& listener_;

  std::unique_ptr<platform::MessagePipe> sliced_, duplex_, from_host_, from_guest_;
  platform::MessagePipe* read_pipe_ = nullptr;
  platform::MessagePipe* write_pipe_ = nullptr;
  bool framed_ = true;
  uint64_t frames_read_ = 0;

  std::mutex send_lock_;  // guards the members below, and is held while a connection is ended
  std::string frame_;
  uint64_t frames_sent_ = 0;
  PipeWriter writer_{"[OrvaNamedPipe]ThreadProcWrite, "};
  std::atomic<bool> available_ = false;

  std::stop_source stop_;
  platform::Thread read_thread_;
  const std::shared_ptr<HostQueue> events_ = std::make_shared<HostQueue>();
};

}  // namespace pelmo
