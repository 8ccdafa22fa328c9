// Takes the lines of all threads and brings them into the log file, on a thread of its own.
#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "base/log_file.h"
#include "platform/thread.h"

namespace pelmo {

/// The object has to outlive its thread, which may be left behind when the library stops.
class LogWriter {
 public:
  /// With `synchronous` there is no thread: each line is in the file when `Write` returns. The same
  /// happens when the system refuses to start a thread.
  LogWriter(std::unique_ptr<TextFileSink> sink, bool synchronous);

  void Write(std::string_view line);
  /// Lines that wait are still written, then the file is closed.
  void Stop();

 private:
  void Run();

  const std::unique_ptr<TextFileSink> sink_;
  std::mutex lock_;
  std::condition_variable changed_;
  std::string queue_;
  bool stopping_ = false;
  platform::Thread thread_;
  const bool synchronous_;
};

}  // namespace pelmo
