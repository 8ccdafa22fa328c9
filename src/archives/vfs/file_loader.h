// Reads files ahead in a thread of its own, so that they are in the page cache when they are asked
// for. It pauses while the archives serve a read.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>

#include "package/path.h"
#include "platform/thread.h"

namespace pelmo::vfs {

class FileLoader {
 public:
  /// Reads a part of a file; the bytes read, or nothing when it cannot be read.
  using ReadPart = std::function<std::optional<uint32_t>(const std::u16string& path,
                                                         uint32_t offset, std::span<std::byte>)>;

  explicit FileLoader(ReadPart read) : read_(std::move(read)) {}
  ~FileLoader() { Stop(); }

  bool Start();
  /// Forgets what is queued. Waits for the thread, so the caller holds no lock that `ReadPart`
  /// needs.
  void Stop();

  /// Queues a file unless it is waiting already.
  void Add(std::u16string_view path, uint32_t size);
  void Pause();
  void Resume();

 private:
  struct Request {
    std::u16string path;
    uint32_t size = 0;
    uint32_t loaded = 0;
  };

  void Run();

  const ReadPart read_;
  std::mutex lock_;
  std::condition_variable wake_;
  std::deque<Request> queue_;  // while the thread runs, only the thread removes requests
  std::set<std::u16string, PathLess> queued_;
  bool is_paused_ = false;
  bool is_stopping_ = false;
  std::optional<platform::Thread> thread_;
};

}  // namespace pelmo::vfs
