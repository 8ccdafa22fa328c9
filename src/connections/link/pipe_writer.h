// What goes out over a pipe, in order. While the partner keeps up it is written at once; what he is
// too slow for waits here, and a thread writes it.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <span>
#include <stop_token>
#include <string>
#include <utility>

#include "platform/pipe.h"
#include "platform/thread.h"

namespace pelmo {

class PipeWriter {
 public:
  /// `place` begins its log lines.
  explicit PipeWriter(std::string place = {}) : place_(std::move(place)) {}
  ~PipeWriter() { Close(); }

  /// Writes to `pipe` from now on, first what waits already.
  void Open(platform::MessagePipe& pipe);
  /// Nothing is written any more. What waits is kept for the next pipe.
  void Close();
  /// Drops what waits.
  void Clear();

  /// Sends messages that stay together. 0 also when they still wait; their texts are gone then.
  uint32_t Write(std::span<std::string> messages, bool to_front = false);

 private:
  struct Message {
    std::string text;
    bool is_first = true;  // of those that stay together
  };

  std::deque<Message>::iterator FirstOfPackage();
  void StartThread();
  void WriteWaiting(platform::MessagePipe& pipe, std::stop_token stop);

  const std::string place_;

  std::mutex mutex_;
  std::condition_variable_any changed_;
  std::deque<Message> waiting_;
  platform::MessagePipe* pipe_ = nullptr;
  bool thread_writes_ = false;
  std::stop_source stop_;
  platform::Thread thread_;
};

}  // namespace pelmo
