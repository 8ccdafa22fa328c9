// One end of a pipe that carries packages, with threads of its own. What happens on it is told on
// the host's thread.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>

#include "codec/byte_reader.h"
#include "link/delivery_gate.h"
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

  /// Once. The peer has `timeout` to come; a server waits as long again after each client. With
  /// `wait` the answer is whether it came.
  bool Start(std::chrono::milliseconds timeout = kForever, bool wait = false);
  /// Ends both threads for good. What is still queued is not sent.
  void Stop();

  /// Queues a package, also before there is a peer. False when it is empty or too large.
  bool SendData(std::string package, bool to_front = false);
  bool SendData(const void* data, uint32_t size, bool to_front);

  // On the host's thread, while the pipe exists. The number is 0 or a system error.
  Signal<BaseNamedPipe&, uint32_t>& ConnectedSignal() { return connected_; }
  Signal<BaseNamedPipe&, uint32_t>& BrokenSignal() { return broken_; }
  Signal<BaseNamedPipe&, const std::string&>& DataSignal() { return data_; }

  const std::string& GetName() const { return name_; }
  bool IsConnected() const { return state_ == kPipeConnected; }

  /// A number of the owner's.
  void SetUserData(uint64_t data) { user_data_ = data; }
  uint64_t GetUserData() const { return user_data_; }

 private:
  BaseNamedPipe(std::string name, bool is_server, PackageTransform transform, bool length_prefixed);

  bool WaitConnect();
  void Pause();
  bool ConnectAsClient();
  void ReadThread();
  /// Answers the error that ended the connection.
  uint32_t ServeConnection();
  uint32_t ReadPackages();
  uint32_t ReadMessage(std::span<std::byte> buffer, size_t* size);
  void WriteThread(std::stop_token stop);
  bool WritePackage(const std::string& package, uint32_t number, std::stop_token stop);

  void NotifyConnected(uint32_t result);
  void NotifyBroken(uint32_t error);
  void NotifyData(std::string package);

  const std::string name_;
  const bool is_server_;
  const PackageTransform transform_;
  const bool length_prefixed_;
  std::chrono::milliseconds timeout_ = kForever;

  std::atomic<uint64_t> user_data_ = 0;
  std::atomic<PipeState> state_ = kPipeIdle;
  std::stop_source stop_;
  std::unique_ptr<platform::MessagePipe> pipe_;
  platform::Thread read_thread_;
  DeliveryGate gate_;

  std::mutex mutex_;  // of the queue, and of changes to the state that somebody waits for
  std::condition_variable_any changed_;
  std::deque<std::string> queue_;

  Signal<BaseNamedPipe&, uint32_t> connected_;
  Signal<BaseNamedPipe&, uint32_t> broken_;
  Signal<BaseNamedPipe&, const std::string&> data_;
};

}  // namespace pelmo
