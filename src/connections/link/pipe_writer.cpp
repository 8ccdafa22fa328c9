#include "link/pipe_writer.h"

#include <algorithm>

#include "base/log.h"
#include "codec/byte_reader.h"
#include "platform/error.h"

namespace pelmo {

void PipeWriter::Open(platform::MessagePipe& pipe) {
  std::lock_guard lock(mutex_);
  pipe_ = &pipe;
  stop_ = {};
  if (!waiting_.empty()) StartThread();
}

void PipeWriter::Close() {
  platform::Thread thread;
  {
    std::lock_guard lock(mutex_);
    pipe_ = nullptr;
    stop_.request_stop();
    std::swap(thread, thread_);
  }
  thread.Join();
  // When the first part of a package has been written to the old partner, the next one can't use
  // the rest.
  std::lock_guard lock(mutex_);
  waiting_.erase(waiting_.begin(), FirstOfPackage());
}

void PipeWriter::Clear() {
  std::lock_guard lock(mutex_);
  waiting_.clear();
}

uint32_t PipeWriter::Write(std::span<std::string> messages, bool to_front) {
  std::lock_guard lock(mutex_);
  bool is_first = true;
  while (pipe_ && waiting_.empty() && !thread_writes_) {
    const uint32_t error = pipe_->TryWrite(ByteView(messages.front()));
    if (error == platform::kPipeBusy) break;
    messages = messages.subspan(1);
    if (error != 0 || messages.empty()) return error;
    is_first = false;
  }
  auto place = to_front ? FirstOfPackage() : waiting_.end();
  for (std::string& text : messages) {
    place = waiting_.insert(place, {std::move(text), std::exchange(is_first, false)}) + 1;
  }
  if (pipe_) StartThread();
  return 0;
}

/// The first message of a package of which nothing has been written yet. Before it there may be the
/// rest of a package that was begun.
std::deque<PipeWriter::Message>::iterator PipeWriter::FirstOfPackage() {
  return std::ranges::find(waiting_, true, &Message::is_first);
}

void PipeWriter::StartThread() {
  if (thread_.id() != 0) return changed_.notify_all();
  if (!thread_.Start(
          [this, pipe = pipe_, stop = stop_.get_token()] { WriteWaiting(*pipe, stop); })) {
    ORVA_LOG(kError, "{}no thread", place_);
  }
}

void PipeWriter::WriteWaiting(platform::MessagePipe& pipe, std::stop_token stop) {
  std::unique_lock lock(mutex_);
  while (changed_.wait(lock, stop, [this] { return !waiting_.empty(); }) &&
         !stop.stop_requested()) {
    const std::string text = std::move(waiting_.front().text);
    waiting_.pop_front();
    thread_writes_ = true;
    lock.unlock();
    const uint32_t error = pipe.Write(ByteView(text), stop);
    lock.lock();
    thread_writes_ = false;
    if (error == platform::kBrokenPipe) {
      ORVA_LOG(kNotice, "{}pipe broken", place_);
      return;
    }
    if (error != 0 && !stop.stop_requested()) {
      ORVA_LOG(kError, "{}write failed error={}", place_, error);
    }
  }
}

}  // namespace pelmo
