// Packages of the old layout: what can be read from them.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "package/byte_stream.h"
#include "package/filter.h"
#include "package/package_tables.h"

namespace pelmo::vfs {

struct HeadV1 {
  uint32_t block_size = 0;
  uint32_t minor_version = 0;
  uint32_t free_block_count = 0;
  uint32_t fbl_offset = 0;
  uint32_t fdt_offset = 0;  // 0 when there are no entries
  uint8_t compress_type = 0;
  uint8_t entry_coding = 0;
  uint8_t coder_seed_id = 0;

  /// The filter of all files.
  FilterId filter() const;
  bool has_name_coder() const { return entry_coding == 1; }
  /// Whether the entries are enciphered with the key of the package.
  bool needs_key() const { return entry_coding > 1; }
};

/// Nothing (last error) when the file is no package of version 1.
std::optional<HeadV1> ReadHeadV1(const VFS_IO& io);

/// The entries as the present format has them, with full paths and below a root of their own.
/// `wide_names` says that names are UTF-16, else they are in the system's code page.
bool ReadTablesV1(const VFS_IO& io, const HeadV1& head, bool wide_names, std::string_view key,
                  PackageTables* tables);

}  // namespace pelmo::vfs
