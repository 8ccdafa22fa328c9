// Remembers which package files were opened, in the order of their first opening.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string_view>
#include <utility>
#include <vector>

#include "package/format.h"

namespace pelmo::vfs {

class FileSequence {
 public:
  void Record(const PackageUuid& package, uint32_t file_index);
  /// The file holds "DATA", then groups of {uuid, u32 count, u32 file index...}; "DATA" is written
  /// last and marks it complete. A new group begins wherever the package changes.
  bool WriteFile(std::u16string_view path, bool group_by_package) const;
  void Clear();

 private:
  using SequenceRecord = std::pair<uint8_t, uint32_t>;  // number of the package, file index

  std::vector<SequenceRecord> records_;
  std::set<SequenceRecord> known_;
  std::map<PackageUuid, uint8_t> packages_;
};

}  // namespace pelmo::vfs
