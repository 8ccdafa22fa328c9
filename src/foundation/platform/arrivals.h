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

  /// Counts what arrives at the socket, until the socket is closed.
  void Watch(int socket);
  /// Counts something that has arrived without a socket.
  void Add() { ++count_; }
  /// Answers the same number as before when nothing has arrived since. Call it before you look into
  /// the sockets: what arrives in between then changes the next answer.
  uint64_t Count() { return is_blind_ ? ++count_ : count_.load(); }

 private:
  Arrivals();
  void Wait();

  const Descriptor sockets_;
  std::atomic<uint64_t> count_ = 0;
  std::atomic<bool> is_blind_ = false;  // the thread has failed: each frame has to look for itself
  Thread thread_;
};

}  // namespace pelmo::platform
