// The memory log: the last lines of a process, in a file that is written round and round. Each line
// is given to the system at once, and so is there even when the process dies (docs/logs.md).
//
// The file isn't mapped into memory: on a full disk, some file systems would then end the process.
#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/log_crypt.h"
#include "platform/file.h"

namespace pelmo {

/// Any thread may call it at any time.
class MemoryLog {
 public:
  /// False when another process writes the same file, when the file is a link or belongs to another
  /// user, or when the disk is full. Lines are dropped then.
  bool Open(const std::string& path, bool encrypt, const LogServiceKeys& service_keys);
  /// The log ends when the disk has no room for a line.
  bool Write(std::string_view line);
  void Close();

 private:
  bool Write(std::string_view text, bool final);
  bool Put(std::string_view bytes);

  std::mutex lock_;
  platform::File file_;
  size_t position_ = 0;
  std::optional<LogCrypt> crypt_;
  std::string piece_;  // what a line adds to the file
};

}  // namespace pelmo
