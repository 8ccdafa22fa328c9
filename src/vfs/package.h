// One package file: its tables in memory, its contents in block runs.
//
// Whoever changes a package can be killed at any moment. A backup of the tables lies beside a
// package that is open for writing, and a mark in the package says from the first changed byte on
// that it is needed; the next one to load the package puts the old state back.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "vfs/byte_stream.h"
#include "vfs/filter.h"
#include "vfs/format.h"
#include "vfs/i_file_sys.h"
#include "vfs/path.h"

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

/// Follows the conversion of an old package.
class IVFSUpgradeListener {
 public:
  virtual ~IVFSUpgradeListener() = default;
  virtual void OnStart() = 0;
  virtual void OnProgress(uint32_t percent) = 0;
  virtual void OnResult(bool success, const char16_t* text) = 0;
};

/// In the order of their chain. Runs come and go at its front.
using BlockRuns = std::deque<BlockRun>;

struct PackageEntry {
  FileRecord record;
  /// Where the stored bytes lie, once somebody has asked: the end of each run within the file.
  struct PlacedRun {
    uint64_t end;
    BlockRun run;
  };
  std::vector<PlacedRun> runs;
};

class VFileSysBase {
 public:
  using Entries = std::map<std::u16string, PackageEntry, PathLess>;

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

  PackageEntry* FindEntry(std::u16string_view path);
  PackageEntry* GetEntry(uint32_t name_index);
  bool GetFileIndex(std::u16string_view path, uint32_t* name_index);
  /// Also of deleted entries.
  bool GetFileName(uint32_t name_index, std::u16string* path) const;

  /// The entry behind `previous` in the folder, or the first one. The path is that of the entry.
  const Entries::value_type* FindChild(std::u16string_view folder, std::u16string_view previous);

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
  struct Name {
    std::u16string path;
    Entries::iterator entry;  // end() when it was deleted
  };
  struct PendingWrite {
    BlockRuns runs;
    uint64_t spare = 0;  // bytes free at the end of the last run
    uint32_t content_done = 0;
  };

  static std::optional<PackageHead> ReadHead(const VFS_IO& io);
  static bool Repair(std::u16string_view path, const PackageHead& head);
  static bool RestoreFrom(const VFS_IO& backup, const PackageHead& head, VFS_IO* package);
  std::unique_ptr<VFS_IO> OpenKnown(std::u16string_view path, bool write);
  std::unique_ptr<VFS_IO> OpenWhole(std::u16string_view path, bool write, bool* repaired);

  bool LoadTables(std::string_view key, bool read_only);
  bool ReadTable(uint64_t offset, uint32_t size, std::string* table) const;
  bool ParseNameTable(std::string_view table);
  bool ParseFDT(std::string_view table);
  bool HasParents() const;
  void PlaceTablesLast();
  bool WriteBackup(std::string_view fdt, std::string_view names);
  bool IsBackupNeededElsewhere(std::u16string_view backup) const;

  bool ReadRunChain(uint64_t first, uint64_t limit, BlockRuns* runs) const;
  bool LocateRuns(PackageEntry& entry);
  bool MarkDirty();
  bool WriteDirtyByte(bool dirty);
  bool WriteRuns(const BlockRuns& runs, std::span<const std::byte> data);
  static bool WriteFreeChain(const BlockRuns& runs, VFS_IO* io);
  uint64_t AllocateFromFreeList(uint64_t need, BlockRuns* runs);
  BlockRuns Allocate(uint64_t size, uint64_t* capacity);

  bool ReadTableV1(const VFS_IO& io, bool wide_names, std::string_view key);
  bool ConvertV1(const VFS_IO& source, std::u16string_view path, bool wide_names,
                 std::string_view key, IVFSUpgradeListener* listener);

  std::optional<std::string> PackName(std::u16string_view path) const;
  bool BuildTables(std::string* fdt, std::string* names) const;
  bool Flush();
  void Unload();

  RWFilterMgr* filters_ = nullptr;
  std::u16string path_;
  PackageHead head_;
  std::unique_ptr<VFS_IO> io_;
  std::unique_ptr<VFS_IO> backup_;  // held, so that nobody else takes its place
  Entries entries_;
  std::vector<Name> names_;
  BlockRuns free_runs_;
  BlockRuns released_runs_;  // not used again before the package is closed
  std::map<std::u16string, PendingWrite, PathLess> pending_;
  uint64_t new_runs_end_ = 0;  // of those placed at the end since the load
  bool loaded_ = false;
  bool modified_ = false;      // the tables differ from those in the file
  bool marked_dirty_ = false;  // in the file
};

}  // namespace pelmo::vfs
