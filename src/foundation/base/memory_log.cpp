#include "base/memory_log.h"

#include <cstring>

namespace pelmo {
namespace {

constexpr size_t kHeaderSize = 150;
constexpr size_t kRingSize = 3'145'728;
constexpr size_t kEndSize = 12;

}  // namespace

bool MemoryLog::Open(const std::string& path, bool encrypt, const LogServiceKeys& service_keys) {
  std::lock_guard lock(lock_);
  std::optional<platform::File> file =
      platform::File::Open(path, platform::Access::kReadWrite, platform::Share::kSameUser,
                           platform::Disposition::kOpenAlways);
  if (!file) return false;
  auto mapping = platform::FileMapping::Map(*file, kHeaderSize + kRingSize + kEndSize);
  if (!mapping) return false;

  file_ = std::move(*file);
  mapping_ = std::move(*mapping);
  crypt_.emplace(LogCryptMode{.encipher = encrypt, .compress = false}, service_keys);

  char* const view = reinterpret_cast<char*>(mapping_.bytes().data());
  ring_ = {view + kHeaderSize, kRingSize};
  position_ = 0;
  crypt_->header_block().copy(view, kHeaderSize);
  crypt_->end_block().copy(view + kHeaderSize + kRingSize, kEndSize);
  return true;
}

bool MemoryLog::Write(std::span<char> line) {
  std::lock_guard lock(lock_);
  return !ring_.empty() && Write(line, false);
}

bool MemoryLog::Write(std::span<char> text, bool final) {
  const size_t size = crypt_->OutputSize(text.size(), final);
  if (size == 0 || size >= ring_.size()) return false;
  crypt_->EncryptTo(FindPlace(size), text, final);
  return true;
}

/// A place for `size` bytes in one piece: a line is never split at the end of the ring.
char* MemoryLog::FindPlace(size_t size) {
  const size_t room = ring_.size() - position_;
  if (size >= room) {
    std::memset(&ring_[position_], ' ', room);
    position_ = 0;
  }
  char* const place = &ring_[position_];
  position_ += size;
  return place;
}

void MemoryLog::Close() {
  std::lock_guard lock(lock_);
  if (ring_.empty()) return;
  char room[LogCrypt::kRoom];
  Write({std::end(room), 0}, true);  // the last bytes of the last line
  ring_ = {};
  mapping_ = {};
  file_.Close();
}

}  // namespace pelmo
