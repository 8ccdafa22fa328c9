// The memory log: the last lines of a process, in a file that is mapped into memory and written
// round and round. What was logged is there even when the process dies (docs/logs.md).
#pragma once

#include <mutex>
#include <optional>
#include <span>
#include <string>

#include "base/log_crypt.h"
#include "platform/file.h"

namespace pelmo {

/// Any thread may call it at any time.
class MemoryLog {
 public:
  /// False when another process writes the same file, when the file is a link or belongs to another
  /// user, or when the disk is full. Lines are dropped then.
  bool Open(const std::string& path, bool encrypt, const LogServiceKeys& service_keys);
  /// The line has `LogCrypt::kRoom` bytes in front of it that may be written to.
  bool Write(std::span<char> line);
  void Close();

 private:
  bool Write(std::span<char> text, bool final);
  char* FindPlace(size_t size);

  std::mutex lock_;
  platform::File file_;
  platform::FileMapping mapping_;
  std::span<char> ring_;
  size_t position_ = 0;
  std::optional<LogCrypt> crypt_;
};

}  // namespace pelmo
