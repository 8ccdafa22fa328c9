// The operations of the facade that change packages and folders.
#include <algorithm>
#include <deque>
#include <iterator>
#include <utility>

#include "package/error.h"
#include "package/path.h"
#include "platform/file.h"
#include "platform/text.h"
#include "vfs/v_file_sys.h"
#include "vfs/vfs_helper.h"

namespace pelmo::vfs {
namespace {

using platform::WideToUtf8;

constexpr uint32_t kStoreUnfiltered = 0xFFFFFFFF;
constexpr uint32_t kPieceSize = 4 << 20;
constexpr uint32_t kLargestChunk = 64 << 20;

/// A path inside a mount as its file system wants it. Empty for an argument that is none.
std::u16string PathInMount(const char16_t* argument) {
  std::u16string path = argument ? VFS_NormalizePath(argument) : std::u16string();
  if (!path.empty() && path.front() != u'\\') path.insert(path.begin(), u'\\');
  return path;
}

/// Calls `visit` with each child of a folder until `visit` answers false. The answer is also false
/// for a folder that can't be read, so that it isn't taken for an empty one.
template <typename Visit>
bool ForEachChild(IFileSys& files, const std::u16string& folder, const Visit& visit) {
  VFSFileInfo info;
  const uint32_t error = GetLastError();
  SetLastError(kErrorNone);
  const auto listing = files.FindFirstChild(folder, &info);
  if (!listing && GetLastError() != kErrorNone) return false;
  SetLastError(error);
  for (bool more = listing != nullptr; more; more = files.FindNextChild(*listing, &info)) {
    if (!visit(VFS_JoinPath(folder, info.name), info)) return false;
  }
  return true;
}

/// Creates a folder and its missing parents.
bool CreateFolders(IFileSys& files, const std::u16string& folder) {
  const std::u16string parent = VFS_GetParentPath(folder);
  return (parent.empty() || files.FileExists(parent) || CreateFolders(files, parent)) &&
         files.CreateFile(folder, true, kNoFilter, 0);
}

/// Whether the entry is a folder and no link to one: copies and removals don't enter links, which
/// may lead to any place, even to a folder above.
bool IsOwnFolder(const VFSFileInfo& info) {
  return info.is_folder() && (info.attributes & platform::kAttributeLink) == 0;
}

bool DeleteTree(IFileSys& files, const std::u16string& path, const VFSFileInfo& info) {
  const bool emptied =
      !IsOwnFolder(info) ||
      ForEachChild(files, path, [&](const std::u16string& child, const VFSFileInfo& child_info) {
        return DeleteTree(files, child, child_info);
      });
  return emptied && files.DeleteFile(path);
}

uint32_t CountFiles(IFileSys& files, const std::u16string& folder) {
  uint32_t count = 0;
  ForEachChild(files, folder, [&](const std::u16string& path, const VFSFileInfo& info) {
    if (IsOwnFolder(info)) count += CountFiles(files, path);
    if (!info.is_folder()) ++count;
    return true;
  });
  return count;
}

/// Copies single entries from one mount to another.
class Copier {
 public:
  Copier(MountInfo& source, MountInfo& target)
      : source_(source), target_(target), from_(*source.file_sys), to_(*target.file_sys) {}

  bool Copy(const std::u16string& source, const VFSFileInfo& info, const std::u16string& target) {
    return info.is_folder() ? CopyFolder(target) : CopyFile(source, info, target);
  }

 private:
  bool CopyFolder(const std::u16string& target) {
    if (!to_.FileExists(target) && !MakeFolder(target)) return false;
    VFSFileInfo info;
    if (to_.GetFileInfo(target, &info) && info.is_folder()) return true;
    VFS_LogError("VFSHelper::CopyFile() 复制文件失败，目标路径{}已存在且为文件",
                 WideToUtf8(target));
    return Fail(kErrorFolderOntoFile);
  }

  bool MakeFolder(const std::u16string& folder) {
    if (CreateFolders(to_, folder)) return true;
    VFS_LogError("VFSHelper::CopyFile() 在目标中创建目录{}失败", WideToUtf8(folder));
    return false;
  }

  bool CopyFile(const std::u16string& source, const VFSFileInfo& info,
                const std::u16string& target) {
    if (!MakeRoom(source, target)) return false;
    uint8_t filter = info.filterId;
    uint32_t piece_size = info.pieceSize;
    if (!source_.package || !target_.package) {
      filter = target_.info.compressType;  // 0 for folders
      piece_size = target_.package ? kPieceSize : 0;
    }
    if (!to_.CreateFile(target, false, filter, piece_size)) {
      VFS_LogError("VFSHelper::CopyFile() 在目标中创建文件{}失败", WideToUtf8(target));
      return false;
    }
    // Contents that are enciphered with a package's own key can't be copied as they are stored.
    if (source_.package && target_.package && filter != kAesFilter) {
      return info.size == 0 || CopyStored(source, info.size, target);
    }
    return CopyContent(source, info.size, target, ChunkSize(filter, piece_size, info.size));
  }

  /// Removes the file that stands in the place of the new one.
  bool MakeRoom(const std::u16string& source, const std::u16string& target) {
    if (!to_.FileExists(target)) {
      const std::u16string folder = VFS_GetParentPath(target);
      return to_.FileExists(folder) || MakeFolder(folder);
    }
    VFSFileInfo info;
    if (!to_.GetFileInfo(target, &info) || info.is_folder()) {
      VFS_LogError("VFSHelper::CopyFile() 复制文件失败，目标路径{}已存在且为目录",
                   WideToUtf8(target));
      return Fail(kErrorFileOntoFolder);
    }
    if (!IsSameFile(source, target) && to_.DeleteFile(target)) return true;
    VFS_LogError("VFSHelper::CopyFile() 文件{}在目标中已存在，删除文件失败", WideToUtf8(target));
    return false;
  }

  /// Whether both paths lead to one file on the disk: mounted folders may overlap, also through
  /// links.
  bool IsSameFile(const std::u16string& source, const std::u16string& target) const {
    if (source_.package || target_.package) return false;
    const auto file =
        platform::File::Open(VFS_JoinPath(source_.source_path, source), platform::Access::kRead,
                             platform::Share::kRead, platform::Disposition::kOpenExisting);
    const bool same = file && file->IsSameFile(VFS_JoinPath(target_.source_path, target));
    if (same) SetLastError(kErrorInvalidArgument);
    return same;
  }

  /// How much the target takes at once: whole pieces, or the whole of an undivided file.
  static uint32_t ChunkSize(uint8_t filter, uint32_t piece_size, uint32_t file_size) {
    if (filter == kNoFilter) return kLargestChunk;
    if (piece_size == 0) return file_size;
    uint32_t chunk = piece_size;
    while (chunk <= kLargestChunk / 2) chunk *= 2;
    return chunk;
  }

  bool CopyStored(const std::u16string& source, uint32_t size, const std::u16string& target) {
    std::vector<std::byte> stored;
    if (!source_.package->ReadStoredFile(source, &stored)) {
      VFS_LogError("VFSHelper::CopyFile() 读取源中文件{}的raw data失败", WideToUtf8(source));
      return false;
    }
    if (target_.package->WriteStoredFile(target, stored, size)) return true;
    VFS_LogError("VFSHelper::CopyFile() 写文件{}的raw data到目标中失败", WideToUtf8(target));
    return false;
  }

  bool CopyContent(const std::u16string& source, uint32_t size, const std::u16string& target,
                   uint32_t chunk_size) {
    const uint32_t file = from_.OpenFile(source);
    if (file == 0) return false;
    bool success = true;
    Buffer chunk;
    for (uint32_t left = size; success && left > 0; left -= chunk.size()) {
      const uint32_t wanted = std::min(chunk_size, left);
      success = chunk.SetBufferSize(wanted) && chunk.SetSize(wanted) &&
                ReadChunk(file, source, {chunk.data(), wanted}) &&
                WriteChunk(target, {chunk.data(), wanted}, size);
    }
    success = success && IsAtEnd(file, source);
    from_.CloseFile(file);
    return success;
  }

  bool ReadChunk(uint32_t file, const std::u16string& path, std::span<std::byte> chunk) {
    uint32_t read = 0;
    if (from_.ReadFile(file, chunk, &read) && read == chunk.size()) return true;
    VFS_LogError("VFSHelper::CopyFile() 读取源中文件{}的数据失败", WideToUtf8(path));
    return false;
  }

  bool WriteChunk(const std::u16string& path, std::span<const std::byte> chunk, uint32_t size) {
    if (to_.FillFile(path, chunk, size)) return true;
    VFS_LogError("VFSHelper::CopyFile() 写数据到目标中的文件{}失败", WideToUtf8(path));
    return false;
  }

  /// A native file may be larger than the 4 GiB that its size can tell, or have grown.
  bool IsAtEnd(uint32_t file, const std::u16string& path) {
    std::byte next;
    uint32_t read = 0;
    if (from_.ReadFile(file, {&next, 1}, &read) && read == 0) return true;
    VFS_LogError("VFSHelper::CopyFile() 读取源中文件{}的数据失败", WideToUtf8(path));
    return Fail(kErrorRead);
  }

  MountInfo& source_;
  MountInfo& target_;
  IFileSys& from_;
  IFileSys& to_;
};

std::u16string PlaceOnDisk(const MountInfo& mount, const std::u16string& path) {
  return platform::Utf8ToWide(platform::RealPath(VFS_JoinPath(mount.source_path, path)));
}

/// Whether `target` is `source` or lies in it: such a copy would never end, or eat its source.
bool IsWithin(const MountInfo& source_mount, const std::u16string& source,
              const MountInfo& target_mount, const std::u16string& target) {
  if (&source_mount == &target_mount) return VFS_IsSameOrSubPath(source, target);
  return !source_mount.package && !target_mount.package &&
         VFS_IsSameOrSubPath(PlaceOnDisk(source_mount, source), PlaceOnDisk(target_mount, target));
}

}  // namespace

MountInfo* VFSHelper::FindWritable(uint32_t vfs_root, std::string_view operation,
                                   std::string_view kind) {
  MountInfo* mount = FindMount(vfs_root);
  if (!mount || !mount->read_only) return mount;
  VFS_LogError("VFSHelper::{}() {}{}以只读方式打开，不能修改{}", operation, kind,
               WideToUtf8(mount->source_path), kind);
  SetLastError(kErrorReadOnly);
  return nullptr;
}

uint32_t VFSHelper::CreateVFSFile(const char16_t* path, const PackageParameters* parameters,
                                  const char16_t* mount_path) {
  std::lock_guard guard(lock_);
  MountInfo mount{.source_path = FullPathOf(path), .mount_path = FullPathOf(mount_path)};
  if (mount.source_path.empty() || mount.mount_path.empty() || !parameters) {
    return InvalidArgument("CreateVFSFile");
  }
  auto package = std::make_unique<VFileSys>(file_sys_ids_, file_ids_, cache_);
  const uint32_t vfs_root = package->CreatePackage(mount.source_path, *parameters);
  if (vfs_root == 0) return 0;
  mount.id = vfs_root;
  mount.file_sys = std::move(package);
  AddMount(std::move(mount));
  return vfs_root;
}

bool VFSHelper::CreateFile(uint32_t vfs_root, const char16_t* path, bool is_folder,
                           uint32_t filter_id, uint32_t piece_size) {
  std::lock_guard guard(lock_);
  const std::u16string name = PathInMount(path);
  if (vfs_root == 0 || name.empty() || piece_size % kPageSize != 0 ||
      (filter_id > UINT8_MAX && filter_id != kStoreUnfiltered)) {
    return InvalidArgument("CreateFile");
  }
  MountInfo* mount = FindWritable(vfs_root, "CreateFile", "源");
  if (!mount) return false;

  IFileSys& files = *mount->file_sys;
  const std::u16string parent = VFS_GetParentPath(name);
  if (!parent.empty() && !files.FileExists(parent) && !CreateFolders(files, parent)) {
    VFS_LogError("VFSHelper::CreateFile() 创建文件{}失败，创建其父目录{}失败", WideToUtf8(path),
                 WideToUtf8(parent));
    return false;
  }
  if (filter_id == 0) filter_id = mount->info.compressType;
  if (filter_id == kStoreUnfiltered) filter_id = kNoFilter;
  if (files.CreateFile(name, is_folder, static_cast<uint8_t>(filter_id), piece_size)) return true;
  VFS_LogError("VFSHelper::CreateFile() 创建文件{}失败", WideToUtf8(path));
  return false;
}

bool VFSHelper::AppendFile(uint32_t vfs_root, const char16_t* path, const void* data,
                           uint32_t size) {
  return AppendFile(vfs_root, path, data, size, size);
}

bool VFSHelper::AppendFile(uint32_t vfs_root, const char16_t* path, const void* data, uint32_t size,
                           uint32_t file_size) {
  std::lock_guard guard(lock_);
  const std::u16string name = PathInMount(path);
  if (vfs_root == 0 || name.empty() || !data || size == 0 || file_size == 0) {
    return InvalidArgument("AppendFile");
  }
  MountInfo* mount = FindWritable(vfs_root, "AppendFile", "源");
  if (!mount) return false;
  if (mount->file_sys->FillFile(name, {static_cast<const std::byte*>(data), size}, file_size)) {
    return true;
  }
  VFS_LogError("VFSHelper::AppendFile() 写buffer(buffer size: {}, file size: {})到文件{}失败", size,
               file_size, WideToUtf8(path));
  return false;
}

bool VFSHelper::DeleteFile(uint32_t vfs_root, const char16_t* path) {
  std::lock_guard guard(lock_);
  const std::u16string name = PathInMount(path);
  if (vfs_root == 0 || name.empty()) return InvalidArgument("DeleteFile");
  MountInfo* mount = FindWritable(vfs_root, "DeleteFile", "源");
  VFSFileInfo info;
  if (mount && mount->file_sys->GetFileInfo(name, &info)) {
    // A package's root can't be removed. So the attempt must fail before its contents are removed.
    const bool stays = mount->package && name == u"\\";
    if (stays ? mount->package->DeleteFile(name) : DeleteTree(*mount->file_sys, name, info)) {
      return true;
    }
  }
  VFS_LogError("VFSHelper::DeleteFile() 删除文件{}失败", WideToUtf8(path));
  return false;
}

bool VFSHelper::CopyFiles(uint32_t source_root, const char16_t* source_path, uint32_t target_root,
                          const char16_t* target_path, ICopyFilesListener* listener) {
  std::lock_guard guard(lock_);
  const std::u16string source = PathInMount(source_path), target = PathInMount(target_path);
  if (source_root == 0 || source.empty() || target_root == 0 || target.empty()) {
    return InvalidArgument("CopyFiles");
  }
  MountInfo* from = FindMount(source_root);
  MountInfo* to = FindMount(target_root);
  if (!from || !to) return false;
  if (IsWithin(*from, source, *to, target)) {
    VFS_LogError("VFSHelper::CopyFiles() 目标路径与源路径相同或为源路径的子路径，复制文件失败");
    return Fail(kErrorInvalidArgument);
  }
  if (!FindWritable(target_root, "CopyFiles", "目标")) return false;
  VFSFileInfo info;
  if (!from->file_sys->GetFileInfo(source, &info)) {
    VFS_LogError("VFSHelper::CopyFiles() 源文件（目录）{}不存在，复制文件失败", WideToUtf8(source));
    return false;
  }
  info.attributes &= ~platform::kAttributeLink;  // a link that the caller names is followed

  const platform::KnownNames known_names;
  if (listener) listener->OnCopyBegin(info.is_folder() ? CountFiles(*from->file_sys, source) : 1);
  const bool success = CopyTree(*from, source, info, *to, target, listener);
  if (listener) listener->OnCopyEnd(success);
  return success;
}

/// Folder by folder, so that a folder's own files come before those further down.
bool VFSHelper::CopyTree(MountInfo& from, const std::u16string& source, const VFSFileInfo& info,
                         MountInfo& to, const std::u16string& target,
                         ICopyFilesListener* listener) {
  Copier copier(from, to);
  std::deque<std::pair<std::u16string, std::u16string>> folders;
  uint32_t file_number = 0;
  auto copy = [&](const std::u16string& path, const VFSFileInfo& entry,
                  const std::u16string& new_path) {
    if (!copier.Copy(path, entry, new_path)) {
      VFS_LogError("VFSHelper::CopyFiles() 复制文件{}失败", WideToUtf8(path));
      return false;
    }
    if (IsOwnFolder(entry)) folders.emplace_back(path, new_path);
    if (!entry.is_folder() && listener) {
      listener->OnCopyProgress(++file_number, path.c_str(), entry.size);
    }
    return true;
  };

  bool success = copy(source, info, target);
  for (; success && !folders.empty(); folders.pop_front()) {
    const auto& folder = folders.front();
    success = ForEachChild(*from.file_sys, folder.first,
                           [&](const std::u16string& path, const VFSFileInfo& child) {
                             return copy(path, child, VFS_JoinPath(folder.second, child.name));
                           });
  }
  return success;
}

bool VFSHelper::UpdateKey(uint32_t vfs_root, const char* key, uint32_t key_length) {
  std::lock_guard guard(lock_);
  if (vfs_root == 0) return InvalidArgument("UpdateKey");
  MountInfo* mount = FindWritable(vfs_root, "UpdateKey", "vfs文件");
  if (!mount) return false;
  if (!mount->package) {
    VFS_LogError("VFSHelper::UpdateKey() vfsRoot对应的IFileSys类型不正确");
    return Fail(kErrorNotAPackage);
  }
  if (mount->package->UpdateKey(KeyText(key, key_length))) return true;
  VFS_LogError("VFSHelper::UpdateKey() 更新vfs文件{}的密钥失败", WideToUtf8(mount->source_path));
  return false;
}

bool VFSHelper::UpgradeToV2(const char16_t* path, bool wide_names, const char* key,
                            uint32_t key_length, IVFSUpgradeListener* listener) {
  std::u16string full_path;
  {
    std::lock_guard guard(lock_);
    full_path = FullPathOf(path);
  }
  if (full_path.empty()) return InvalidArgument("UpgradeToV2");
  return VFileSys::UpgradeToVer2(full_path, wide_names, KeyText(key, key_length), listener);
}

}  // namespace pelmo::vfs
