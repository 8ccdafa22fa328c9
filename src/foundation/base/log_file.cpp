#include "base/log_file.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/log_time.h"
#include "platform/text.h"

namespace pelmo {
namespace {

// `failbit`, with the number that this text has always shown.
constexpr int kFailedStream = 2;

// A burst of lines is compressed together, but a stretch must be able to end in time.
constexpr size_t kMaxPiece = 262'144;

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
  if (!Open(JoinLogPath(folder, file_name))) {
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
  if (crypt_.Encrypt(text, &piece_)) Save(piece_.insert(0, crypt_.header_block()));
}

bool TextFileSink::Open(std::string path) {
  path_ = std::move(path);
  std::optional<platform::File> file =
      platform::File::Open(path_, platform::Access::kWrite, platform::Share::kRead,
                           platform::Disposition::kCreateAlways);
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
  while (file_.is_open() && !lines.empty()) {
    size_t size = lines.size();
    if (size > kMaxPiece) {
      size = lines.rfind('\n', kMaxPiece);
      if (size == 0 || size == std::string_view::npos) size = kMaxPiece;
    }
    if (crypt_.Encrypt(lines.substr(0, size), &piece_)) Save(piece_);
    lines.remove_prefix(size);
  }
}

void TextFileSink::Close() {
  if (!file_.is_open()) return;
  const std::string text = "\nlog shutdown at: " + FormatLogTime(LogTimeNow());
  if (crypt_.Encrypt(text, &piece_, true)) Save(piece_.append(crypt_.end_block()));
  file_.Close();
}

/// After a failure the log ends: nobody could read what follows a gap.
void TextFileSink::Save(std::string_view bytes) {
  if (file_.is_open() && !file_.Write(bytes)) file_.Close();
}

}  // namespace pelmo
