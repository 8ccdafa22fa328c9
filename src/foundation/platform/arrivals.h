// Tells in each frame whether something has arrived at the sockets of this process, without a
// system call: a thread waits for them all, and counts. For this folder only.
#pragma once

#include <atomic>
#include <cstdint>

#include "platform/socket.h"
#include "platform/thread.h"

namespace pelmo::platform {

class Arrivals {
 public:
  static Arrivals& Instance();

  /// Until the socket is closed.
  void Watch(int socket);
  /// For what arrives without a socket.
  void Add() { ++count_; }
  /// The same as before when nothing has arrived since. Read it before you look into the sockets.
  uint64_t Count() { return is_blind_ ? ++count_ : count_.load(); }

 private:
  Arrivals();
  void Wait();

  const Descriptor sockets_;
  std::atomic<uint64_t> count_ = 0;
  std::atomic<bool> is_blind_ = false;  // everything may have arrived
  Thread thread_;
};

}  // namespace pelmo::platform
