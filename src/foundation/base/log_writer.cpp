#include "base/log_writer.h"

#include "base/catch_all.h"
#include "platform/error.h"

namespace pelmo {
namespace {

constexpr std::chrono::milliseconds kStopLimit{2000};
constexpr size_t kMaxIdleBuffer = 1 << 20;

}  // namespace

LogWriter::LogWriter(std::unique_ptr<TextFileSink> sink, bool synchronous)
    : sink_(std::move(sink)), synchronous_(synchronous || !thread_.Start([this] { Run(); })) {}

void LogWriter::Write(std::string_view line) {
  std::lock_guard lock(lock_);
  if (stopping_) return;
  if (synchronous_) {
    const platform::KeepLastError keep;
    sink_->Write(line);
    return;
  }
  const bool writer_waits = queue_.empty();
  queue_.append(line);
  if (writer_waits) changed_.notify_one();
}

void LogWriter::Run() {
  std::string lines;
  std::unique_lock lock(lock_);
  while (true) {
    changed_.wait(lock, [this] { return stopping_ || !queue_.empty(); });
    if (queue_.empty()) break;
    lines.clear();
    if (lines.capacity() > kMaxIdleBuffer) lines.shrink_to_fit();
    lines.swap(queue_);

    lock.unlock();
    CatchAll("[logger]WriterThread", [&] { sink_->Write(lines); });
    lock.lock();
  }
  lock.unlock();
  CatchAll("[logger]WriterThread", [&] { sink_->Close(); });
}

void LogWriter::Stop() {
  std::unique_lock lock(lock_);
  if (stopping_) return;
  stopping_ = true;
  if (synchronous_) {
    sink_->Close();
    return;
  }
  changed_.notify_one();
  lock.unlock();
  thread_.JoinFor(kStopLimit);
}

}  // namespace pelmo
