// One end of a pipe that carries packages. It has a thread of its own, and reports on the host's
// thread what happens.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>

#include "codec/byte_reader.h"
#include "link/host_queue.h"
#include "link/pipe_writer.h"
#include "link/signal.h"
#include "platform/pipe.h"
#include "platform/thread.h"

namespace pelmo {

enum PipeState { kPipeIdle, kPipeConnecting, kPipeConnectFailed, kPipeConnected, kPipeClosed };

class BaseNamedPipe : public std::enable_shared_from_this<BaseNamedPipe> {
 public:
  static constexpr uint32_t kLargestPackage = 128 * 1024;
  static constexpr std::chrono::milliseconds kForever = platform::MessagePipe::kForever;

  /// Changes packages before they are written (`encode`) and after they were read.
  using PackageTransform = std::string (*)(ByteView package, bool encode);

  /// With `length_prefixed`, a package travels as two messages: its length, then itself.
  static std::shared_ptr<BaseNamedPipe> Create(std::string name, bool is_server,
                                               PackageTransform transform, bool length_prefixed);
  ~BaseNamedPipe() { Stop(); }
  BaseNamedPipe(const BaseNamedPipe&) = delete;
  BaseNamedPipe& operator=(const BaseNamedPipe&) = delete;

  /// Can be called once. The peer must connect within `timeout`; after a client has gone, a server
  /// waits as long again for the next one. With `wait` the call lasts until the peer has connected,
  /// and the answer is whether it did.
  bool Start(std::chrono::milliseconds timeout = kForever, bool wait = false);
  /// Ends the pipe for good. Packages that are still queued are not sent.
  void Stop();

  /// Sends a package, or keeps it until there is a peer. False when it is empty or too large.
  bool SendData(std::string package, bool to_front = false);

  // The handlers of these signals are called on the host's thread, while the pipe exists. The
  // number is 0 or a system error.
  Signal<BaseNamedPipe&, const uint32_t&>& ConnectedSignal() { return connected_; }
  Signal<BaseNamedPipe&, const uint32_t&>& BrokenSignal() { return broken_; }
  Signal<BaseNamedPipe&, const std::string&>& DataSignal() { return data_; }

  const std::string& GetName() const { return name_; }
  bool IsConnected() const { return state_ == kPipeConnected; }

 private:
  BaseNamedPipe(std::string name, bool is_server, PackageTransform transform, bool length_prefixed);

  bool WaitConnect();
  bool ConnectAsClient();
  void ReadThread();
  /// Answers the error that ended the connection.
  uint32_t ReadPackages();
  uint32_t ReadMessage(std::span<std::byte> buffer, size_t* size);

  void NotifyConnected(uint32_t result);
  /// Gives a signal on the host's thread, if the pipe still exists by then.
  template <typename Value>
  bool Notify(Signal<BaseNamedPipe&, const Value&> BaseNamedPipe::*signal, Value value,
              size_t size = 0);

  const std::string name_;
  const bool is_server_;
  const PackageTransform transform_;
  const bool length_prefixed_;
  std::chrono::milliseconds timeout_ = kForever;

  std::atomic<PipeState> state_ = kPipeIdle;
  std::mutex mutex_;  // guards the state for which `Start` waits
  std::condition_variable_any changed_;
  std::stop_source stop_;
  std::unique_ptr<platform::MessagePipe> pipe_;
  platform::Thread read_thread_;
  PipeWriter writer_;

  const std::shared_ptr<HostQueue> events_ = std::make_shared<HostQueue>();
  Signal<BaseNamedPipe&, const uint32_t&> connected_;
  Signal<BaseNamedPipe&, const uint32_t&> broken_;
  Signal<BaseNamedPipe&, const std::string&> data_;
};

}  // namespace pelmo
