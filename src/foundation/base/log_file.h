// The log file: one for each start of the library (docs/logs.md).
#pragma once

#include <string>
#include <string_view>

#include "base/log_crypt.h"
#include "platform/file.h"

namespace pelmo {

/// "orva.NAME.log", or "orva.NAME.TIME.log" with the current time.
std::string LogFileName(std::string_view name, bool time_in_name);
/// Folder and file name, with "/" between all names.
std::string JoinLogPath(std::string_view folder, std::string_view file_name);

/// One thread at a time may use it.
class TextFileSink {
 public:
  /// When no file can be made in `folder`, the log goes to the current folder. When that fails too,
  /// all lines are dropped.
  TextFileSink(std::string_view folder, std::string_view file_name, bool encrypt,
               const LogServiceKeys& service_keys);

  /// The path that was tried last.
  const std::string& path() const { return path_; }

  /// Writes whole lines, each with its line break in front. They are in the file when the call
  /// returns. When the disk is full, lines are dropped; the log goes on once there is room, and
  /// says how many are missing.
  void Write(std::string_view lines);
  /// Writes the shutdown line.
  void Close();

 private:
  bool Open(std::string path);
  void AddLogFileHeader();
  void Add(std::string_view text);
  bool Save();
  void CatchUp();

  std::string path_;
  platform::File file_;
  LogCrypt crypt_;
  std::string piece_;  // enciphered bytes that are not in the file yet
  size_t missing_lines_ = 0;
};

}  // namespace pelmo
