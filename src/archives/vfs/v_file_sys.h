// A package as a mounted file system: contents go through their filters, reads through the cache.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "package/package.h"
#include "vfs/i_file_sys.h"
#include "vfs/id_pool.h"
#include "vfs/page_cache.h"

namespace pelmo::vfs {

class VFileSys : public IFileSys {
 public:
  /// The pools and the cache belong to the facade and outlive the file system.
  VFileSys(IdPool& file_sys_ids, IdPool& file_ids, PageCache& cache);
  ~VFileSys() override;

  /// Makes a package, loads it for writing and gives it its root folder.
  uint32_t CreatePackage(std::u16string_view path, const PackageParameters& parameters);
  static bool GetPackageInfoByPath(std::u16string_view path, VFSInfo* info);
  static bool GetVFSInfoV1(std::u16string_view path, VFSInfo* info);
  static bool UpgradeToVer2(std::u16string_view path, bool wide_names, std::string_view key,
                            IVFSUpgradeListener* listener);

  bool GetPackageInfo(VFSInfo* info) const;
  bool GetFileIndex(std::u16string_view path, uint32_t* index);
  bool GetFileName(uint32_t index, std::u16string* path) const;

  /// Refused while the package holds contents that are enciphered with its key.
  bool UpdateKey(std::string_view key);

  /// Whole files as they are stored, to copy them without coding them anew. The target must have
  /// been created with the same filter and piece size.
  bool ReadStoredFile(std::u16string_view path, std::vector<std::byte>* out);
  bool WriteStoredFile(std::u16string_view path, std::span<const std::byte> stored, uint32_t size);

  uint32_t Load(std::u16string_view path, std::string_view key, bool read_only,
                uint32_t* file_count) override;
  bool Unload() override;
  bool IsLoaded() const override { return id_ != 0; }

  uint32_t OpenFile(std::u16string_view path) override;
  bool CloseFile(uint32_t file) override;
  bool ReadFile(uint32_t file, std::span<std::byte> buffer, uint32_t* read) override;
  int32_t SeekFile(uint32_t file, int32_t offset, uint32_t origin) override;
  uint32_t GetFileSizeByPath(std::u16string_view path) override;
  uint32_t GetFileSize(uint32_t file) override;

  bool FileExists(std::u16string_view path) override;
  bool GetFileInfo(std::u16string_view path, VFSFileInfo* info) override;
  std::unique_ptr<IFileIterator> FindFirstChild(std::u16string_view path,
                                                VFSFileInfo* info) override;
  bool FindNextChild(IFileIterator& iterator, VFSFileInfo* info) override;

  bool CreateFile(std::u16string_view path, bool is_folder, uint8_t filter_id,
                  uint32_t piece_size) override;
  bool FillFile(std::u16string_view path, std::span<const std::byte> data,
                uint32_t total_size) override;
  bool DeleteFile(std::u16string_view path) override;

  FileSysType GetFileSysType() const override { return FileSysType::kPackage; }

 private:
  struct OpenFileRecord {
    uint32_t name_index = 0;
    uint32_t position = 0;
    std::vector<uint32_t> piece_ends;  // of a split file, once it was read from: in stored bytes
    /// The piece that was decoded last, when the cache doesn't keep it: so many small reads decode
    /// it only once.
    Buffer piece;
    uint32_t piece_start = 0;
  };
  struct FillState {
    uint32_t total = 0;
    uint32_t written = 0;
    std::vector<uint32_t> piece_sizes;
  };

  PackageEntry* FileAt(std::u16string_view path);  // null (last error) for folders too
  PackageEntry* EntryOf(uint32_t file, OpenFileRecord** open);

  bool ReadDecoded(PackageEntry& entry, OpenFileRecord* open, std::span<std::byte> buffer,
                   uint32_t* read);
  bool ReadUncached(PackageEntry& entry, OpenFileRecord* open, std::span<std::byte> buffer,
                    uint32_t* read);
  bool ReadWholePiece(PackageEntry& entry, OpenFileRecord* open, uint32_t start,
                      std::span<std::byte> destination);
  bool InternalReadFile(PackageEntry& entry, OpenFileRecord* open, uint32_t offset, Buffer* piece);
  bool ReadPieceTable(PackageEntry& entry, std::vector<uint32_t>* ends);
  bool Decode(PackageEntry& entry, uint32_t stored_start, uint32_t stored_size, uint32_t size,
              Buffer* out);

  static bool Fits(const FileRecord& record, const FillState& state, size_t size);
  bool Fill(std::u16string_view path, PackageEntry& entry, std::span<const std::byte> data,
            FillState* state);
  bool EncodePieces(const FileRecord& record, std::span<const std::byte> data, FillState* state,
                    std::vector<std::byte>* stored);

  IdPool& file_sys_ids_;
  IdPool& file_ids_;
  PageCache& cache_;
  uint32_t id_ = 0;  // 0 while nothing is loaded
  std::string key_;
  RWFilterMgr filters_;
  VFileSysBase package_;
  std::map<uint32_t, OpenFileRecord> open_files_;
  std::map<std::u16string, FillState, PathLess> fills_;
};

}  // namespace pelmo::vfs
