/*
 * Converts package heads, block heads and file records between structs and bytes, and makes the
 * small values that go with a package: key digest, uuid, backup path and default key. Nothing in
 * the bytes names a field, so each pair of pack and unpack functions must keep the same order and
 * widths. The unpack functions read all fields first and ask the reader afterwards whether the
 * input was long enough.
 */
#include "package/format.h"

#include "codec/digest.h"
#include "package/error.h"
#include "platform/clock.h"
#include "platform/random.h"

namespace pelmo::vfs {
namespace {

constexpr std::string_view kMagic = "vfs ";

// Copies no more than both sides hold. A short source leaves the rest of the array as it was.
template <size_t kSize>
void Copy(ByteView from, std::array<uint8_t, kSize>* to) {
  for (size_t i = 0; i < kSize && i < from.size(); ++i) (*to)[i] = static_cast<uint8_t>(from[i]);
}

std::string& KeyText() {
  // The string is never deleted, so it stays usable while other static objects are destroyed at
  // exit. `SetDefaultKey` changes this same object.
  static std::string& key = *new std::string("(PKG_BLNWRQ_ZMT_HOLD)");
  return key;
}

}  // namespace

std::string PackHead(const PackageHead& head) {
  std::string bytes = ByteWriter()
                          .Bytes(kMagic)
                          .U32(head.major_version)
                          .U32(head.block_size)
                          .U32(head.minor_version)
                          .U64(head.data_offset)
                          .U64(head.fbl_offset)
                          .U64(head.fdt_offset)
                          .U32(head.fdt_size)
                          .U64(head.name_table_offset)
                          .U32(head.name_table_size)
                          .U8(head.compress_type)
                          .Bytes(head.key_digest)
                          .Bytes(head.uuid)
                          .U8(head.dirty)
                          .U8(head.name_table_coding)
                          .Bytes(head.writer)
                          .Take();
  // Fills the head up with zeros to its fixed size. It would also cut a longer one, so new fields
  // must fit into `kHeadSize`.
  bytes.resize(kHeadSize);
  return bytes;
}

std::optional<PackageHead> UnpackHead(ByteView bytes) {
  ByteReader in(bytes);
  if (in.Text(kMagic.size()) != kMagic) {
    SetLastError(kErrorNoPackage);
    return std::nullopt;
  }
  PackageHead head;
  head.major_version = in.U32();
  head.block_size = in.U32();
  head.minor_version = in.U32();
  head.data_offset = in.U64();
  head.fbl_offset = in.U64();
  head.fdt_offset = in.U64();
  head.fdt_size = in.U32();
  head.name_table_offset = in.U64();
  head.name_table_size = in.U32();
  head.compress_type = in.U8();
  Copy(in.Bytes(head.key_digest.size()), &head.key_digest);
  Copy(in.Bytes(head.uuid.size()), &head.uuid);
  head.dirty = in.U8() != 0;
  head.name_table_coding = in.U8();
  Copy(in.Bytes(head.writer.size()), &head.writer);
  // The version is judged before completeness, so an old head is reported as old even when later
  // fields are missing.
  if (head.major_version < 2) {
    SetLastError(kErrorOldVersion);
    return std::nullopt;
  }
  // A block that is no larger than its head would have no room for content.
  if (!in.ok() || head.block_size <= kBlockHeadSize) {
    SetLastError(kErrorNoPackage);
    return std::nullopt;
  }
  return head;
}

std::string PackBlockHead(uint32_t block_count, uint64_t next_run) {
  return ByteWriter().Bytes("data").U32(block_count).U64(next_run).Take();
}

std::string PackRecord(const FileRecord& record) {
  constexpr size_t kRecordSize = 45;
  std::string bytes = ByteWriter()
                          .U32(record.name_index)
                          .U32(record.origin_size)
                          .U32(record.saved_size)
                          .U32(record.attributes)
                          .U64(record.first_run)
                          .U8(record.filter_id)
                          .U32(record.piece_size)
                          .Take();
  // The fields take 29 bytes; the other 16 are zeros, which `UnpackRecord` doesn't read.
  bytes.resize(kRecordSize);
  return bytes;
}

std::optional<FileRecord> UnpackRecord(ByteView bytes) {
  ByteReader in(bytes);
  FileRecord record;
  record.name_index = in.U32();
  record.origin_size = in.U32();
  record.saved_size = in.U32();
  record.attributes = in.U32();
  record.first_run = in.U64();
  record.filter_id = in.U8();
  record.piece_size = in.U32();
  // Only the length is checked here, not whether the values make sense.
  if (!in.ok()) return std::nullopt;
  return record;
}

KeyDigest MakeKeyDigest(std::string_view key) { return Md5Digest(key); }

PackageUuid MakeUuid() {
  // Seconds are scaled to thousands and the tick count is added, so the sum is no exact time but
  // can differ within one second. With 8 bytes of it, 4 random and 4 zero ones, the result has 16.
  uint64_t time = static_cast<uint64_t>(platform::UnixSeconds()) * 1000 +
                  static_cast<uint32_t>(platform::TickCount());
  std::string bytes = ByteWriter().U64(time).U32(platform::SmallRandom()).U32(0).Take();
  PackageUuid uuid{};
  Copy(bytes, &uuid);
  return uuid;
}

std::u16string BackupPath(std::u16string_view package) {
  size_t separator = package.rfind(u'\\');
  if (separator == package.npos) separator = package.rfind(u'/');
  size_t dot = package.rfind(u'.');
  bool has_extension = dot != package.npos && (separator == package.npos || dot > separator);
  return std::u16string(package.substr(0, has_extension ? dot : package.npos)) + u"_VFS_BAK.tmp";
}

const std::string& DefaultKey() { return KeyText(); }

void SetDefaultKey(std::string_view key) {
  // An empty or too long key leaves the present default in place, without telling the caller.
  if (!key.empty() && key.size() <= kLargestKey) KeyText() = key;
}

// The view points into the caller's key or the shared default, so it must not outlive the former
// or be kept across `SetDefaultKey`.
std::string_view KeyOrDefault(std::string_view key) { return key.empty() ? DefaultKey() : key; }

}  // namespace pelmo::vfs
