// One package file: its tables in memory, its contents in block runs.
//
// A process can be killed at any moment while it changes a package. So a backup of the tables lies
// beside a package that is open for writing, and from the first changed byte on a mark in the
// package says that the backup is needed. The next process that loads the package then restores the
// old state.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "package/block_area.h"
#include "package/byte_stream.h"
#include "package/filter.h"
#include "package/format.h"
#include "package/package_tables.h"

namespace pelmo::vfs {

/// How a new package is made.
struct PackageParameters {
  uint32_t block_size = 4096;  // a multiple of 512
  uint64_t data_offset = 0;    // 0: the usual place
  uint8_t compress_type = 0;   // the filter of new files that ask for none: 1 zlib, 2 LZMA
  std::string key;             // empty: the default key
};

struct VFSInfo {
  uint16_t majorVersion = 0;
  uint16_t minorVersion = 0;
  uint8_t compressType = 0;
  uint8_t customKey = 0;  // 1: not the default key
  uint32_t blockSize = 0;
  uint64_t dataOffset = 0;
  uint32_t freeBytes = 0;
  PackageUuid uuid{};
};

/// Is told how far the conversion of an old package has come.
class IVFSUpgradeListener {
 public:
  virtual ~IVFSUpgradeListener() = default;
  virtual void OnStart() = 0;
  virtual void OnProgress(uint32_t percent) = 0;
  virtual void OnResult(bool success, const char16_t* text) = 0;
};

class VFileSysBase {
 public:
  VFileSysBase() = default;
  ~VFileSysBase() { Close(); }
  VFileSysBase(const VFileSysBase&) = delete;
  VFileSysBase& operator=(const VFileSysBase&) = delete;

  /// Writes the head of a new package. Its root folder is the first thing to create.
  static bool Create(std::u16string_view path, const PackageParameters& parameters);

  /// `filters` must hold the package's key, and stay until the package is closed. After a repair
  /// the last error is `kErrorRepaired`, and the load a success.
  bool Load(RWFilterMgr* filters, std::u16string_view path, std::string_view key, bool read_only,
            uint32_t* name_count);
  /// Writes a changed package back. False, and the old state comes back at the next load, when that
  /// fails.
  bool Close();

  /// Files and folders, and how to find them.
  PackageTables& tables() { return tables_; }
  const PackageTables& tables() const { return tables_; }

  /// Stored bytes, before any filter.
  bool ReadData(PackageEntry& entry, uint64_t position, std::span<std::byte> buffer);
  /// The same into a buffer, which is made only when there are as many bytes.
  bool ReadData(PackageEntry& entry, uint64_t position, uint32_t size, Buffer* out);

  bool CreateFile(std::u16string_view path, bool is_folder, uint8_t filter_id, uint32_t piece_size);
  /// Appends stored bytes, which stand for `content_part` bytes of a file of `content_total`.
  bool WriteFile(std::u16string_view path, std::span<const std::byte> data, uint32_t content_total,
                 uint32_t content_part);
  /// Writes over bytes that are stored already.
  bool OverwriteData(PackageEntry& entry, uint64_t position, std::span<const std::byte> data);
  bool DeleteFile(std::u16string_view path);

  /// The tables will be written under the filters' new key.
  void SetKeyDigest(const KeyDigest& digest);
  bool HasFilesWithFilter(uint8_t filter_id) const;

  bool GetPackageInfo(VFSInfo* info) const;
  static bool GetPackageInfoByPath(std::u16string_view path, VFSInfo* info);
  static bool GetVFSInfoV1(std::u16string_view path, VFSInfo* info);

  /// Converts a package of version 1: a copy first, which then takes its place.
  static bool UpgradeToVer2(std::u16string_view path, bool wide_names, std::string_view key,
                            IVFSUpgradeListener* listener);

 private:
  struct PendingWrite {
    OpenChain chain;
    uint32_t content_done = 0;
  };

  std::unique_ptr<VFS_IO> OpenKnown(std::u16string_view path, bool write);
  std::unique_ptr<VFS_IO> OpenWhole(std::u16string_view path, bool write, bool* repaired);
  bool LoadTables(std::string_view key, bool read_only);
  bool ReadTable(uint64_t offset, uint32_t size, std::string* table) const;
  void PlaceTablesLast();

  bool LocateRuns(PackageEntry& entry);
  bool MarkDirty(bool dirty);
  bool Flush();
  void Unload();

  RWFilterMgr* filters_ = nullptr;
  std::u16string path_;
  PackageHead head_;
  std::unique_ptr<VFS_IO> io_;
  std::unique_ptr<VFS_IO> backup_;  // exists while the package is open for writing
  PackageTables tables_;
  BlockArea blocks_;
  std::map<std::u16string, PendingWrite, PathLess> pending_;
  bool loaded_ = false;
  bool modified_ = false;      // the tables differ from those in the file
  bool marked_dirty_ = false;  // the mark has surely been written to the file
  bool needs_backup_ = false;  // the mark may have been written to the file
};

}  // namespace pelmo::vfs
