// The facade over all mounts: finds the mount that serves a path, hands out handles, and writes.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "package/package.h"
#include "vfs/facade.h"
#include "vfs/file_loader.h"
#include "vfs/file_sequence.h"
#include "vfs/i_file_sys.h"
#include "vfs/id_pool.h"
#include "vfs/page_cache.h"

namespace pelmo::vfs {

class VFileSys;

// One source on disk and the place where it appears. Both paths are stored full and normalized, so
// lookups don't depend on a later work directory. Owning the file system makes it movable but not
// copyable.
struct MountInfo {
  // What callers get as `vfs_root`; 0 stands for no mount.
  uint32_t id = 0;
  std::u16string source_path;
  std::u16string mount_path;
  bool read_only = false;
  std::unique_ptr<IFileSys> file_sys;
  VFileSys* package = nullptr;  // the same file system when it is a package, else null
  // Filled by AddMount for packages only; a folder keeps the defaults.
  VFSInfo info;
};

// Mounts, files and listings are named by nonzero numbers, and 0 from Mount, OpenFile or
// FindFirstChild means failure. Sizes and positions use kInvalidSize for that instead.
class VFSHelper final : public VFS {
 public:
  static VFS* CreateVFS();
  static bool DestroyVFS(VFS* vfs);

  VFSHelper();
  ~VFSHelper() override;

  bool Init(uint32_t cache_bytes) override;
  bool Uninit() override;
  bool IsInitialized() override;
  void SetCacheSize(uint32_t cache_bytes) override;
  bool SetWorkDirectory(const char16_t* path) override;
  void SetVFSFirst(bool first) override;

  bool BeginLoadFileSet(uint32_t file_set_id) override;
  bool EndLoadFileSet(uint32_t file_set_id) override;
  bool OutputSequenceFile(const char16_t* path) override;

  uint32_t Mount(const char16_t* path, const char16_t* mount_path, const char* key,
                 uint32_t key_length, bool read_only) override;
  bool Unmount(uint32_t vfs_root) override;
  bool GetVFSInfo(const char16_t* package_path, VFSInfo* info) override;

  uint32_t OpenFile(const char16_t* path) override;
  bool CloseFile(uint32_t file) override;
  bool ReadFile(uint32_t file, void* buffer, uint32_t size, uint32_t* bytes_read) override;
  uint32_t SeekFile(uint32_t file, int32_t offset, uint32_t origin) override;
  uint32_t GetFileSize(uint32_t file) override;
  uint32_t GetFileSizeByPath(const char16_t* path) override;
  bool FileExists(const char16_t* path) override;
  bool GetFileInfo(const char16_t* path, VFSFileInfo* info) override;

  // `info` receives the first child here and the following ones from FindNextChild. Close a
  // listing only if the result isn't 0.
  uint32_t FindFirstChild(const char16_t* path, VFSFileInfo* info) override;
  bool FindNextChild(uint32_t listing, VFSFileInfo* info) override;
  bool FindClose(uint32_t listing) override;

  void PreLoad(const char16_t* path) override;
  uint32_t GetLastError() override;

  uint32_t CreateVFSFile(const char16_t* path, const PackageParameters* parameters,
                         const char16_t* mount_path) override;
  bool CreateFile(uint32_t vfs_root, const char16_t* path, bool is_folder, uint32_t filter_id,
                  uint32_t piece_size) override;
  bool AppendFile(uint32_t vfs_root, const char16_t* path, const void* data,
                  uint32_t size) override;
  bool AppendFile(uint32_t vfs_root, const char16_t* path, const void* data, uint32_t size,
                  uint32_t file_size) override;
  bool DeleteFile(uint32_t vfs_root, const char16_t* path) override;
  bool CopyFiles(uint32_t source_root, const char16_t* source_path, uint32_t target_root,
                 const char16_t* target_path, ICopyFilesListener* listener) override;
  bool UpdateKey(uint32_t vfs_root, const char* key, uint32_t key_length) override;
  bool UpgradeToV2(const char16_t* path, bool wide_names, const char* key, uint32_t key_length,
                   IVFSUpgradeListener* listener) override;

 private:
  // An iterator works only with the file system that made it, so the mount is kept beside it.
  // CloseFilesOf drops the entry before that mount goes.
  struct Listing {
    MountInfo* mount = nullptr;
    std::unique_ptr<IFileIterator> iterator;
  };

  std::u16string GetFullPath(std::u16string_view path) const;
  /// The full path of an argument; empty when the argument is null, too long or leads nowhere.
  std::u16string FullPathOf(const char16_t* argument) const;

  // A null key gives an empty text whatever the length says.
  static std::string_view KeyText(const char* key, uint32_t length) {
    return key ? std::string_view(key, length) : std::string_view();
  }
  /// Reports an argument that makes no sense, and is false.
  static bool InvalidArgument(std::string_view operation);

  void AddMount(MountInfo mount);
  MountInfo* FindMount(uint32_t vfs_root);
  /// Null (last error) for a mount that is read-only. `kind` is what the log calls the mount.
  MountInfo* FindWritable(uint32_t vfs_root, std::string_view operation, std::string_view kind);
  bool MayMount(std::u16string_view source, std::u16string_view mount_path, bool read_only);
  bool CloseFilesOf(const MountInfo* mount);  // null: of all
  bool Reset();

  template <typename Ask>
  bool AskMounts(std::u16string_view path, const Ask& ask);
  template <typename Ask>
  bool Search(std::u16string_view path, const Ask& ask);
  MountInfo* OwnerOf(uint32_t file);

  // Static: it works on the two mounts it is given and can't reach the tables.
  static bool CopyTree(MountInfo& from, const std::u16string& source, const VFSFileInfo& info,
                       MountInfo& to, const std::u16string& target, ICopyFilesListener* listener);

  uint32_t OpenFileInternal(std::u16string_view path, bool record);
  uint32_t GetFileSizeInternal(std::u16string_view path);
  // Gives the number of bytes read, 0 when reading ahead wouldn't pay, and nullopt on failure.
  std::optional<uint32_t> ReadFileForPreLoad(std::u16string_view path, uint32_t offset,
                                             std::span<std::byte> buffer);
  void RecordOpening(const MountInfo& mount, std::u16string_view path);

  bool IsWorthKeeping(const MountInfo& mount, std::u16string_view path) const;
  void QueueForPreLoad(std::u16string_view path);
  bool ParseFileSetFile(std::u16string_view path, std::vector<std::u16string>* files) const;

  // Recursive because locked methods call each other, as ReadFileForPreLoad does with CloseFile.
  // Don't hold it while stopping the loader, whose thread may be waiting for it.
  std::recursive_mutex lock_;
  bool is_initialized_ = false;
  std::u16string work_directory_;
  bool packages_first_ = true;

  // The pools and the cache are handed to the file systems in mounts_. Being declared ahead of it,
  // they are destroyed after it.
  IdPool file_sys_ids_;
  IdPool file_ids_;
  IdPool listing_ids_;
  PageCache cache_;
  std::map<uint32_t, MountInfo> mounts_;
  // Points into mounts_, so entries must go before their mount is erased.
  std::map<uint32_t, MountInfo*> open_files_;
  std::map<uint32_t, Listing> listings_;

  // kNoFileSet except between BeginLoadFileSet and a successful EndLoadFileSet.
  uint32_t file_set_id_;
  // Runs on through file sets and is emptied only by Reset, while file_set_openings_ starts anew
  // with each set.
  FileSequence all_openings_;
  FileSequence file_set_openings_;
  // Declared last, so it is built after and destroyed before the members its callback uses.
  FileLoader loader_;
};

}  // namespace pelmo::vfs
