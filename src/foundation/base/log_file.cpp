#include "base/log_file.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/log_time.h"
#include "platform/process.h"
#include "platform/text.h"

namespace pelmo {
namespace {

// `failbit`, with the number that this text has always shown.
constexpr int kFailedStream = 2;

// A burst of lines is compressed in one piece. The limit lets a new header block, from which a
// reader can begin, come often enough.
constexpr size_t kMaxPiece = 262'144;

/// The name of the log file with the number of this process, for when a program of the same name
/// has started at the same moment.
std::string WithProcess(std::string_view file_name) {
  const std::string_view stem = file_name.substr(0, file_name.rfind(".log"));
  return fmt::format("{}.{}.log", stem, platform::CurrentProcessId());
}

}  // namespace

std::string LogFileName(std::string_view name, bool time_in_name) {
  std::string file_name = "orva";
  if (!name.empty()) file_name.append(".").append(name);
  if (time_in_name) file_name += FormatLogTime(LogTimeNow(), ".%Y%m%d-%H%M%S-%f");
  return file_name + ".log";
}

std::string JoinLogPath(std::string_view folder, std::string_view file_name) {
  std::string path(folder);
  std::replace(path.begin(), path.end(), '\\', '/');
  const size_t last = path.find_last_not_of("/ ");
  if (last != std::string::npos) path.resize(last + 1);
  if (!path.empty()) path += '/';
  return path.append(file_name);
}

TextFileSink::TextFileSink(std::string_view folder, std::string_view file_name, bool encrypt,
                           const LogServiceKeys& service_keys)
    : crypt_({.encipher = encrypt, .compress = encrypt}, service_keys) {
  if (!Open(JoinLogPath(folder, file_name)) &&
      !(platform::PathExists(path_) && Open(JoinLogPath(folder, WithProcess(file_name))))) {
    platform::DebugOutput(fmt::format("Cannot write log file to location [{}]", path_));
    if (!Open(JoinLogPath(".", file_name))) {
      platform::DebugOutput(fmt::format("cannot open log file at startup [{}]", path_));
      return;
    }
  }
  AddLogFileHeader();
}

void TextFileSink::AddLogFileHeader() {
  const std::string text = fmt::format(
      "\xEF\xBB\xBFlog created at: {}\n"
      "LOG format: [YYYY-MM-DD_hh:mm:ss.xxxxxxx][tid][LEVEL][FILE(LINE)]FUNCTION\tmessage",
      FormatLogTime(LogTimeNow()));
  if (!crypt_.Encrypt(text, &piece_)) return;
  piece_.insert(0, crypt_.header_block());
  Save();
}

bool TextFileSink::Open(std::string path) {
  path_ = std::move(path);
  platform::DeleteFile(path_);  // without a time in its name, the log of the last start lies there
  std::optional<platform::File> file =
      platform::File::Open(path_, platform::Access::kWrite, platform::Share::kSameUser,
                           platform::Disposition::kCreateNew);
  if (!file) {
    platform::DebugOutput(
        fmt::format("FILE ERROR: could not open log file:[{}]\n\t\t std::ios_base state = {}",
                    path_, kFailedStream));
    return false;
  }
  file_ = std::move(*file);
  return true;
}

void TextFileSink::Write(std::string_view lines) {
  if (!file_.is_open()) return;
  CatchUp();
  while (piece_.empty() && !lines.empty()) {
    size_t size = lines.size();
    if (size > kMaxPiece) {
      size = lines.rfind('\n', kMaxPiece);
      if (size == 0 || size == std::string_view::npos) size = kMaxPiece;
    }
    Add(lines.substr(0, size));
    lines.remove_prefix(size);
  }
  missing_lines_ += static_cast<size_t>(std::count(lines.begin(), lines.end(), '\n'));
}

void TextFileSink::Close() {
  if (!file_.is_open()) return;
  CatchUp();
  const std::string text = "\nlog shutdown at: " + FormatLogTime(LogTimeNow());
  if (piece_.empty() && crypt_.Encrypt(text, &piece_, true)) {
    piece_.append(crypt_.end_block());
    Save();
  }
  file_.Close();
}

void TextFileSink::Add(std::string_view text) {
  if (crypt_.Encrypt(text, &piece_)) Save();
}

/// Writes the piece. When the disk is full the piece is kept and tried again, since a reader can't
/// decipher anything behind a gap.
bool TextFileSink::Save() {
  const uint64_t start = file_.Position();
  const bool is_saved = file_.Write(piece_);
  piece_.erase(0, file_.Position() - start);
  return is_saved;
}

/// Called after the disk was full: writes the piece that waits, and how many lines are missing.
void TextFileSink::CatchUp() {
  if (!Save() || missing_lines_ == 0) return;
  Add(fmt::format("\nlog continued at: {}, lines missing: {}", FormatLogTime(LogTimeNow()),
                  std::exchange(missing_lines_, 0)));
}

}  // namespace pelmo
