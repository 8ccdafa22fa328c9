#include "base/memory_log.h"

#include "platform/error.h"

namespace pelmo {
namespace {

constexpr size_t kHeaderSize = 150;
constexpr size_t kRingSize = 3'145'728;

bool WriteAt(platform::File& file, size_t offset, std::string_view bytes) {
  return file.WriteAt(offset, std::as_bytes(std::span(bytes)));
}

}  // namespace

bool MemoryLog::Open(const std::string& path, bool encrypt, const LogServiceKeys& service_keys) {
  std::lock_guard lock(lock_);
  std::optional<platform::File> file =
      platform::File::Open(path, platform::Access::kReadWrite, platform::Share::kSameUser,
                           platform::Disposition::kOpenAlways);
  if (!file) return false;
  crypt_.emplace(LogCryptMode{.encipher = encrypt, .compress = false}, service_keys);
  if (!WriteAt(*file, kHeaderSize + kRingSize, crypt_->end_block()) ||
      !WriteAt(*file, 0, crypt_->header_block())) {
    return false;
  }
  file_ = std::move(*file);
  position_ = 0;
  return true;
}

bool MemoryLog::Write(std::string_view line) {
  std::lock_guard lock(lock_);
  return file_.is_open() && Write(line, false);
}

bool MemoryLog::Write(std::string_view text, bool final) {
  if (!crypt_->Encrypt(text, &piece_, final)) return false;
  if (piece_.empty() || piece_.size() >= kRingSize) return false;
  const size_t room = kRingSize - position_;
  if (piece_.size() >= room) {  // a line is never split at the end of the ring
    Put(std::string(room, ' '));
    position_ = 0;
  }
  return Put(piece_);
}

/// Ends the log when the disk is full.
bool MemoryLog::Put(std::string_view bytes) {
  const platform::KeepLastError keep;
  if (!WriteAt(file_, kHeaderSize + position_, bytes)) {
    file_ = {};
    return false;
  }
  position_ += bytes.size();
  return true;
}

void MemoryLog::Close() {
  std::lock_guard lock(lock_);
  if (file_.is_open()) Write({}, true);  // the last bytes of the last line
  file_ = {};
}

}  // namespace pelmo
