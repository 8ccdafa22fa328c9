// The layout of packages (docs/archives.md), from bytes and into bytes.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "codec/byte_reader.h"

namespace pelmo::vfs {

using PackageUuid = std::array<uint8_t, 16>;
using KeyDigest = std::array<uint8_t, 16>;

inline constexpr uint32_t kHeadSize = 156;
inline constexpr uint32_t kDirtyOffset = 89;
inline constexpr uint32_t kBlockHeadSize = 16;
inline constexpr uint32_t kLargestNameRecord = 511;
inline constexpr uint32_t kLargestKey = 32;

enum Attribute : uint32_t { kFolder = 0x10, kPlainFile = 0x80, kFilteredFile = 0x800 };

struct PackageHead {
  uint32_t major_version = 2;
  uint32_t minor_version = 1;
  uint32_t block_size = 4096;
  uint64_t data_offset = 4096;
  uint64_t fbl_offset = 0;
  uint64_t fdt_offset = 0;
  uint32_t fdt_size = 0;
  uint64_t name_table_offset = 0;
  uint32_t name_table_size = 0;
  uint8_t compress_type = 0;
  KeyDigest key_digest{};
  PackageUuid uuid{};
  bool dirty = false;
  uint8_t name_table_coding = 1;  // 0: plain names
  PackageUuid writer{};           // identifies the writer of a dirty package, and its backup
};

std::string PackHead(const PackageHead& head);
/// Nothing (last error) when the bytes are no package head, or the head of a version below 2.
std::optional<PackageHead> UnpackHead(ByteView bytes);

/// Consecutive blocks with one head.
struct BlockRun {
  uint64_t offset = 0;
  uint32_t block_count = 0;

  uint64_t size(uint32_t block_size) const { return uint64_t{block_count} * block_size; }
  uint64_t payload(uint32_t block_size) const { return size(block_size) - kBlockHeadSize; }
};

std::string PackBlockHead(uint32_t block_count, uint64_t next_run);

/// A file or folder as the table holds it.
struct FileRecord {
  uint32_t name_index = 0;
  uint32_t origin_size = 0;
  uint32_t saved_size = 0;
  uint32_t attributes = 0;
  uint64_t first_run = 0;
  uint8_t filter_id = 0;
  uint32_t piece_size = 0;

  bool is_folder() const { return (attributes & kFolder) != 0; }
  bool is_filtered() const { return (attributes & kFilteredFile) != 0; }
  bool is_split() const { return is_filtered() && piece_size > 0; }
  uint32_t piece_count() const {
    return static_cast<uint32_t>((uint64_t{origin_size} + piece_size - 1) / piece_size);
  }
  /// The piece that holds a byte of the content. What is not split is one piece.
  uint32_t piece_start_at(uint32_t offset) const {
    return is_split() ? offset / piece_size * piece_size : 0;
  }
  uint32_t piece_size_at(uint32_t offset) const {
    return is_split() ? std::min(piece_size, origin_size - piece_start_at(offset)) : origin_size;
  }
};

std::string PackRecord(const FileRecord& record);
std::optional<FileRecord> UnpackRecord(ByteView bytes);

KeyDigest MakeKeyDigest(std::string_view key);
PackageUuid MakeUuid();

/// "D:\game\ui_VFS_BAK.tmp" for "D:\game\ui.vfs".
std::u16string BackupPath(std::u16string_view package);

/// The key of packages that were made without a key of their own.
const std::string& DefaultKey();
void SetDefaultKey(std::string_view key);
/// The default key when `key` is empty, else `key` itself.
std::string_view KeyOrDefault(std::string_view key);

}  // namespace pelmo::vfs
