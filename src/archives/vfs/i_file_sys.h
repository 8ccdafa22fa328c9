// What every mounted source looks like: a native folder (`WinFileSys`) or a package (`VFileSys`).
//
// Paths are relative to the mount and begin with "\"; the root is "\". A failed operation answers
// false, 0, null or -1 and sets the last error of the archives (error.h); success leaves it alone.
// Nothing here locks: the facade lets one thread in at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

namespace pelmo::vfs {

struct VFSFileInfo {
  char16_t name[512] = {};  // ends with a zero; longer names are cut
  uint32_t size = 0;
  uint32_t index = 0;       // the entry's number in a package
  uint32_t attributes = 0;  // 0x10 folder, 0x80 plain file, 0x800 filtered file
  uint32_t pieceSize = 0;   // 0 when the file is not split
  uint8_t filterId = 0;

  void SetName(std::u16string_view text);
  bool is_folder() const { return (attributes & 0x10) != 0; }
};

inline constexpr uint32_t kInvalidSize = 0xFFFFFFFF;

enum class FileSysType : uint32_t { kFolder = 0, kPackage = 1 };

/// The position of a listing. Destroying it ends the listing.
class IFileIterator {
 public:
  virtual ~IFileIterator() = default;
};

class IFileSys {
 public:
  virtual ~IFileSys() = default;

  /// The id of the file system, 0 on failure. An empty key means the default one.
  virtual uint32_t Load(std::u16string_view path, std::string_view key, bool read_only,
                        uint32_t* file_count) = 0;
  virtual bool Unload() = 0;
  virtual bool IsLoaded() const = 0;

  virtual uint32_t OpenFile(std::u16string_view path) = 0;
  virtual bool CloseFile(uint32_t file) = 0;
  /// Reading at or behind the end succeeds with 0 bytes.
  virtual bool ReadFile(uint32_t file, std::span<std::byte> buffer, uint32_t* read) = 0;
  /// The new position, which may lie behind the end, or -1. Origin 0 start, 1 position, 2 end.
  virtual int32_t SeekFile(uint32_t file, int32_t offset, uint32_t origin) = 0;
  virtual uint32_t GetFileSizeByPath(std::u16string_view path) = 0;
  virtual uint32_t GetFileSize(uint32_t file) = 0;

  virtual bool FileExists(std::u16string_view path) = 0;
  virtual bool GetFileInfo(std::u16string_view path, VFSFileInfo* info) = 0;
  /// Null when the folder is missing or empty; else `info` is the first child. Only a folder that
  /// is there and cannot be read sets the last error.
  virtual std::unique_ptr<IFileIterator> FindFirstChild(std::u16string_view path,
                                                        VFSFileInfo* info) = 0;
  virtual bool FindNextChild(IFileIterator& iterator, VFSFileInfo* info) = 0;

  virtual bool CreateFile(std::u16string_view path, bool is_folder, uint8_t filter_id,
                          uint32_t piece_size) = 0;
  /// Appends the next piece of a new file that will have `total_size` bytes.
  virtual bool FillFile(std::u16string_view path, std::span<const std::byte> data,
                        uint32_t total_size) = 0;
  virtual bool DeleteFile(std::u16string_view path) = 0;

  virtual FileSysType GetFileSysType() const = 0;
};

}  // namespace pelmo::vfs
