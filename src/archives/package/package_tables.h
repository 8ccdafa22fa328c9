// The two tables of a package: the paths of everything that was ever in it, and a record for each
// file and folder that still is.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "package/block_area.h"
#include "package/filter.h"
#include "package/format.h"
#include "package/path.h"

namespace pelmo::vfs {

struct PackageEntry {
  FileRecord record;
  PlacedRuns runs;  // where the stored bytes lie; filled in at the first read
};

/// The root has no parent.
std::u16string_view ParentInPackage(std::u16string_view path);

/// Operations that fail set the last error of the archives.
class PackageTables {
 public:
  using Entries = std::map<std::u16string, PackageEntry, PathLess>;

  PackageTables() = default;
  PackageTables(const PackageTables&) = delete;
  PackageTables& operator=(const PackageTables&) = delete;

  /// The names come first, since the records refer to them. `coding` 1 means enciphered names.
  bool ParseNameTable(std::string_view table, uint8_t coding, AESFilter& cipher);
  bool ParseFDT(std::string_view table, AESFilter& cipher);
  /// Whether everything lies in a folder that is there too.
  bool HasParents() const;

  bool BuildNameTable(uint8_t coding, AESFilter& cipher, std::string* table) const;
  bool BuildFDT(AESFilter& cipher, std::string* table) const;
  /// The record of a name as the table holds it; nothing when it would be too long.
  static std::optional<std::string> PackName(std::u16string_view path, uint8_t coding,
                                             AESFilter& cipher);

  const Entries& entries() const { return entries_; }
  uint32_t name_count() const { return static_cast<uint32_t>(names_.size()); }

  PackageEntry* FindEntry(std::u16string_view path);
  PackageEntry* GetEntry(uint32_t name_index);
  /// The path that has this number in the name table, where deleted entries keep theirs.
  bool GetFileName(uint32_t name_index, std::u16string* path) const;
  /// The entry behind `previous` in the folder, or the first one.
  const Entries::value_type* FindChild(std::u16string_view folder,
                                       std::u16string_view previous) const;

  /// Adds the path to the names, and an entry unless the path has one already.
  void Add(std::u16string_view path, FileRecord record);
  /// Removes the entry. Its name stays in the table, so that the other names keep their numbers.
  void Remove(std::u16string_view path);
  void Clear();

 private:
  struct Name {
    std::u16string path;
    Entries::iterator entry;  // end() when it was deleted
  };

  Entries entries_;
  std::vector<Name> names_;
};

}  // namespace pelmo::vfs
