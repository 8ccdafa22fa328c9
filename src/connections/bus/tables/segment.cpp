#include "bus/tables/segment.h"

#include <fmt/core.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <string>
#include <thread>

#include "base/common.h"
#include "platform/clock.h"
#include "platform/error.h"
#include "platform/random.h"

namespace pelmo::bus {
namespace {

constexpr uint32_t kMagic = 0x18790314;
constexpr size_t kMaxFolder = 99;
constexpr uint64_t kPatience = 2'000;  // ms

/// In front of a segment's bytes.
struct Header {
  uint32_t magic;
  uint32_t version;
  int32_t key;
  uint32_t id;
  uint32_t size;  // with the header
  uint32_t attached;
};
static_assert(sizeof(Header) == 24);

std::string DataFolder() {
  const char* const folder = std::getenv("HSX_DATA_PATH");
  const bool is_set = folder != nullptr && *folder != 0 && std::strlen(folder) <= kMaxFolder;
  return is_set ? folder : platform::SystemFolder() + "\\HSX_DATA";
}

std::string FileOf(uint32_t number, const char* extension) {
  return DataFolder() + fmt::format("\\hsx_{:08X}{}", number, extension);
}
std::string SegmentFile(uint32_t id) { return FileOf(id, ".mmf"); }
std::string KeyFile(int32_t key) { return FileOf(static_cast<uint32_t>(key), ".mmk"); }

Header& HeaderOf(const platform::SharedFile& file) {
  return *reinterpret_cast<Header*>(file.bytes().data());
}

}  // namespace

SegmentLock::SegmentLock() {
  const std::string path = DataFolder() + "\\hsx.lock";
  Common::CreateParentFolder(path);
  const uint64_t start = platform::TickCount();
  do {
    file_ = platform::File::Open(path, platform::Access::kWrite, platform::Share::kSameUser,
                                 platform::Disposition::kOpenAlways);
    if (file_ || platform::LastError() != platform::kSharingViolation) return;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  } while (platform::TickCount() - start < kPatience);
}

std::optional<uint32_t> Segment::Make(int32_t key, uint32_t size, const Fill& fill) {
  uint32_t id = 0;
  if (!platform::SecureRandom(std::as_writable_bytes(std::span(&id, 1)))) return std::nullopt;
  const uint32_t whole = size + static_cast<uint32_t>(sizeof(Header));
  const auto file =
      platform::SharedFile::Create(SegmentFile(id), whole, [&](std::span<std::byte> bytes) {
        const Header header{kMagic, 1, key, id, whole, 1};
        std::memcpy(bytes.data(), &header, sizeof header);
        fill(id, bytes.subspan(sizeof header));
      });
  if (!file) return std::nullopt;
  if (key == kPrivate) return id;
  const std::string_view number(reinterpret_cast<const char*>(&id), sizeof id);
  return platform::ReplaceFile(KeyFile(key), number) ? std::optional(id) : std::nullopt;
}

std::optional<uint32_t> Segment::Find(int32_t key) {
  const auto number = platform::ReadWholeFile(KeyFile(key), sizeof(uint32_t));
  uint32_t id = 0;
  if (!number || number->size() != sizeof id) return std::nullopt;
  std::memcpy(&id, number->data(), sizeof id);
  return platform::FileExists(SegmentFile(id)) ? std::optional(id) : std::nullopt;
}

std::unique_ptr<Segment> Segment::Attach(uint32_t id) {
  auto file = platform::SharedFile::Open(SegmentFile(id));
  if (!file || file->bytes().size() < sizeof(Header)) return nullptr;
  const Header& header = HeaderOf(*file);
  if (header.magic != kMagic || header.size != file->bytes().size()) return nullptr;
  return std::unique_ptr<Segment>(new Segment(id, std::move(file)));
}

Segment::Segment(uint32_t id, std::unique_ptr<platform::SharedFile> file)
    : id_(id), file_(std::move(file)) {
  ++std::atomic_ref(HeaderOf(*file_).attached);
}

Segment::~Segment() {
  const int32_t key = HeaderOf(*file_).key;
  const bool is_last = --std::atomic_ref(HeaderOf(*file_).attached) == 0;
  file_.reset();
  if (!is_last || !platform::DeleteFile(SegmentFile(id_))) return;
  if (key != kPrivate) platform::DeleteFile(KeyFile(key));
}

std::span<std::byte> Segment::bytes() const { return file_->bytes().subspan(sizeof(Header)); }

void Segment::Remove() { --std::atomic_ref(HeaderOf(*file_).attached); }

}  // namespace pelmo::bus
