// Messages on their way from one thread to another. They lie in pieces of memory that are used
// again: steady traffic allocates nothing, small messages take little room, large ones are not
// copied.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <span>
#include <stop_token>
#include <vector>

#include "codec/byte_reader.h"

namespace pelmo {

class MessageQueue {
 public:
  static constexpr size_t kLargestMessage = 102'400;

  // For one thread at a time: it writes a message into the buffer and adds it from there.

  std::span<std::byte> buffer() const;
  /// The buffer is another one afterwards. True when all earlier messages have been taken.
  bool Add(size_t size);
  /// Whether the other side is done with all that was added.
  bool IsIdle() const;
  /// Nothing is added any more.
  void Close();

  // For the one thread that takes them out.

  /// Makes what was added until now ready for `Next`.
  void Take();
  /// Waits for something to take. False when the queue is closed and empty, and with `stop`.
  bool WaitAndTake(std::stop_token stop);
  /// Empty at the end. Valid until the next call.
  ByteView Next();

 private:
  using Size = uint32_t;  // stands before each message

  struct Memory {
    std::byte bytes[sizeof(Size) + kLargestMessage];
  };
  struct Piece {
    std::unique_ptr<Memory> memory;
    size_t end = 0;
    size_t taken = 0;
  };

  std::unique_ptr<Memory> NewMemory();
  void TakeAll();

  std::unique_ptr<Memory> buffer_ = std::make_unique_for_overwrite<Memory>();
  std::deque<Piece> taken_;  // of the taking thread

  mutable std::mutex mutex_;
  std::condition_variable_any changed_;
  std::deque<Piece> added_;
  size_t pieces_taken_ = 0;
  bool closed_ = false;
  std::vector<std::unique_ptr<Memory>> spare_;
};

}  // namespace pelmo
