// The archives as their users see them: packages and folders mounted into one tree of paths.
//
// `VFSHelper::CreateVFS` makes one. A failed operation answers false, 0 or 0xFFFFFFFF, and
// `GetLastError` says why (error.h). Paths are taken as they are written on disk ("D:\game\ui") or
// relative to the work directory, up to 512 characters.
#pragma once

#include <cstdint>

namespace pelmo::vfs {

struct PackageParameters;
struct VFSFileInfo;
struct VFSInfo;
class IVFSUpgradeListener;

/// Is told how far `VFS::CopyFiles` has come.
class ICopyFilesListener {
 public:
  virtual ~ICopyFilesListener() = default;
  virtual void OnCopyBegin(uint32_t file_count) = 0;
  /// `file_number` counts from 1.
  virtual void OnCopyProgress(uint32_t file_number, const char16_t* path, uint32_t file_size) = 0;
  virtual void OnCopyEnd(bool success) = 0;
};

/// The order of the operations is part of the interface.
class VFS {
 public:
  virtual ~VFS() = default;

  /// Must be called before anything is mounted. With a cache of 0 bytes every read goes to the
  /// files.
  virtual bool Init(uint32_t cache_bytes) = 0;
  /// Closes and unmounts everything.
  virtual bool Uninit() = 0;
  virtual bool IsInitialized() = 0;
  virtual void SetCacheSize(uint32_t cache_bytes) = 0;
  virtual bool SetWorkDirectory(const char16_t* path) = 0;
  /// Which mounts are asked first for a path: packages, as at the start, or folders.
  virtual void SetVFSFirst(bool first) = 0;

  /// The files that are opened between both calls are remembered under the number. The next time a
  /// program begins the same set, they are read into the cache ahead.
  virtual bool BeginLoadFileSet(uint32_t file_set_id) = 0;
  virtual bool EndLoadFileSet(uint32_t file_set_id) = 0;
  /// Writes a list of all files that were opened so far, grouped by package.
  virtual bool OutputSequenceFile(const char16_t* path) = 0;

  /// Mounts a package, a folder or a package inside a ZIP file ("D:\a.zip:ui.vfs"). Without a key
  /// the default one is used. The result names the mount.
  virtual uint32_t Mount(const char16_t* path, const char16_t* mount_path, const char* key,
                         uint32_t key_length, bool read_only) = 0;
  /// Also closes the files of the mount. A changed package is written now.
  virtual bool Unmount(uint32_t vfs_root) = 0;
  virtual bool GetVFSInfo(const char16_t* package_path, VFSInfo* info) = 0;

  virtual uint32_t OpenFile(const char16_t* path) = 0;
  virtual bool CloseFile(uint32_t file) = 0;
  /// At the end of the file it succeeds with 0 bytes.
  virtual bool ReadFile(uint32_t file, void* buffer, uint32_t size, uint32_t* bytes_read) = 0;
  /// Origin 0 is the start, 1 the position, 2 the end.
  virtual uint32_t SeekFile(uint32_t file, int32_t offset, uint32_t origin) = 0;
  virtual uint32_t GetFileSize(uint32_t file) = 0;
  virtual uint32_t GetFileSizeByPath(const char16_t* path) = 0;
  virtual bool FileExists(const char16_t* path) = 0;
  virtual bool GetFileInfo(const char16_t* path, VFSFileInfo* info) = 0;

  /// 0 when the folder is missing or empty, else `info` is the first child.
  virtual uint32_t FindFirstChild(const char16_t* path, VFSFileInfo* info) = 0;
  virtual bool FindNextChild(uint32_t listing, VFSFileInfo* info) = 0;
  virtual bool FindClose(uint32_t listing) = 0;

  /// Reads a file into the cache in the background.
  virtual void PreLoad(const char16_t* path) = 0;
  virtual uint32_t GetLastError() = 0;

  /// Makes a new package and mounts it for writing. The operations below take paths inside the
  /// mount.
  virtual uint32_t CreateVFSFile(const char16_t* path, const PackageParameters* parameters,
                                 const char16_t* mount_path) = 0;
  /// Makes an empty file, or a folder, with its parents. Filter 0 is the package's own,
  /// 0xFFFFFFFF none. The piece size is a multiple of 4096; 0 keeps the file in one piece.
  virtual bool CreateFile(uint32_t vfs_root, const char16_t* path, bool is_folder,
                          uint32_t filter_id, uint32_t piece_size) = 0;
  /// Fills a new file in one call.
  virtual bool AppendFile(uint32_t vfs_root, const char16_t* path, const void* data,
                          uint32_t size) = 0;
  /// Fills a new file in several calls, whose sizes must add up to `file_size`.
  virtual bool AppendFile(uint32_t vfs_root, const char16_t* path, const void* data, uint32_t size,
                          uint32_t file_size) = 0;
  /// Removes a file, or a folder with all that is in it.
  virtual bool DeleteFile(uint32_t vfs_root, const char16_t* path) = 0;
  /// Copies a file or a whole folder, within a mount or between two. Existing files are replaced,
  /// and folders behind links are not entered.
  virtual bool CopyFiles(uint32_t source_root, const char16_t* source_path, uint32_t target_root,
                         const char16_t* target_path, ICopyFilesListener* listener) = 0;
  virtual bool UpdateKey(uint32_t vfs_root, const char* key, uint32_t key_length) = 0;
  /// Converts a package of the old format, which must not be mounted.
  virtual bool UpgradeToV2(const char16_t* path, bool wide_names, const char* key,
                           uint32_t key_length, IVFSUpgradeListener* listener) = 0;
};

}  // namespace pelmo::vfs
