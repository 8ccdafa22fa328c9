// Writes messages to a pipe in their order. As long as the partner keeps up, they are written at
// once; otherwise they wait here, and a thread writes them.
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
  /// The writer's log lines begin with `place`.
  explicit PipeWriter(std::string place = {}) : place_(std::move(place)) {}
  ~PipeWriter() { Close(); }

  /// Writes to `pipe` from now on, first the messages that wait already.
  void Open(platform::MessagePipe& pipe);
  /// Stops writing. Messages that wait are kept for the next pipe.
  void Close();
  /// Drops the messages that wait.
  void Clear();

  /// Sends messages that belong together, with no others between them. 0 when they were written or
  /// are waiting; the texts are moved from then.
  uint32_t Write(std::span<std::string> messages, bool to_front = false);

 private:
  struct Message {
    std::string text;
    bool is_first = true;  // the first of the messages that belong together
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
