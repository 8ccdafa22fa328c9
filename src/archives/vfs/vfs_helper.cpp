/*
 * Serves file operations on virtual paths: an argument becomes a full normalized path, the mounts
 * whose mount path contains it are asked in turn, and the first that answers does the work through
 * its file system. Handles and listings remember their mount by pointer, so later calls skip the
 * search, and a mount has to give them up before it is erased. Init has to come before Mount, and
 * Uninit stops the loader before it clears the tables. The caller's threads and the loader's
 * thread meet at one lock. Openings in packages are recorded as well, so that a file set can be
 * read ahead the next time it is loaded.
 */
#include "vfs/vfs_helper.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "codec/byte_reader.h"
#include "package/byte_stream.h"
#include "package/error.h"
#include "package/path.h"
#include "platform/file.h"
#include "platform/text.h"
#include "vfs/v_file_sys.h"
#include "vfs/win_file_sys.h"

namespace pelmo::vfs {
namespace {

// Counted in char16_t units without the terminator: 512 are accepted, 513 are not.
constexpr size_t kMaxPathLength = 512;
// Marks that no file set is being loaded, which is why BeginLoadFileSet and EndLoadFileSet refuse
// it as an id.
constexpr uint32_t kNoFileSet = 0xFFFFFFFF;

/// Empty when the current folder is unknown.
std::u16string GetFileSetPath(uint32_t file_set_id) {
  // This is the process's current folder, not work_directory_, so SetWorkDirectory doesn't move
  // the set files. In C:\game, set 7 lies in C:\game\VFS_FILE_SET_7.bin.
  const std::string folder = platform::CurrentFolder();
  if (folder.empty()) {
    SetLastError(kErrorCurrentFolder);
    return {};
  }
  return platform::Utf8ToWide(fmt::format("{}\\VFS_FILE_SET_{}.bin", folder, file_set_id));
}

}  // namespace

// The caller owns the object and gives it back through DestroyVFS, whose delete also runs Uninit
// when that is still due.
VFS* VFSHelper::CreateVFS() { return new VFSHelper; }

bool VFSHelper::DestroyVFS(VFS* vfs) {
  if (!vfs) return Fail(kErrorInvalidArgument);
  delete vfs;
  return true;
}

// The loader's callback captures `this`, so the object must stay at its address and outlive the
// loader's thread.
VFSHelper::VFSHelper()
    : file_set_id_(kNoFileSet),
      loader_([this](const std::u16string& path, uint32_t offset, std::span<std::byte> buffer) {
        return ReadFileForPreLoad(path, offset, buffer);
      }) {
  work_directory_ = VFS_NormalizePath(platform::Utf8ToWide(platform::CurrentFolder()));
  if (!work_directory_.empty()) return;
  work_directory_ = u"C:\\";
  VFS_LogError("VFSHelper::VFSHelper() 获取当前工作目录失败，将工作目录设为默认值{}", "C:\\");
}

// Uninit reports an error when nothing was initialized. The check keeps an unused object from
// logging one and changing the last error.
VFSHelper::~VFSHelper() {
  if (is_initialized_) Uninit();
}

// The false becomes 0, "no handle", where a caller returns uint32_t. Functions that return a size
// or a position can't pass it on, since 0 is a valid answer there; they drop it and return
// kInvalidSize.
bool VFSHelper::InvalidArgument(std::string_view operation) {
  VFS_LogError("VFSHelper::{}() 无效的参数", operation);
  return Fail(kErrorInvalidArgument);
}

// A loader that doesn't start leaves is_initialized_ false, so Init can be tried again.
bool VFSHelper::Init(uint32_t cache_bytes) {
  std::lock_guard guard(lock_);
  if (is_initialized_) {
    VFS_LogError("VFSHelper::Init() VFSHelper已经初始化");
    return Fail(kErrorInitialized);
  }
  cache_.SetCapacity(cache_bytes);
  if (!loader_.Start()) {
    VFS_LogError("VFSHelper::Init() FileLoader初始化失败");
    return Fail(kErrorLoaderStart);
  }
  return is_initialized_ = true;
}

// Works in three steps: mark as uninitialized under the lock, stop the loader without it, then
// clear the tables under it again. A false from Reset means that something didn't close cleanly;
// the object is uninitialized all the same.
bool VFSHelper::Uninit() {
  {
    std::lock_guard guard(lock_);
    if (!is_initialized_) {
      VFS_LogError("VFSHelper::Uninit() VFSHelper未初始化");
      return Fail(kErrorNotInitialized);
    }
    // Cleared before the lock is let go, so that Mount already refuses while the loader is
    // stopping.
    is_initialized_ = false;
  }
  loader_.Stop();  // its thread may wait for the lock
  // Has to follow Stop: the loader's callback opens files in the mounts that are cleared here.
  return Reset();
}

bool VFSHelper::IsInitialized() {
  std::lock_guard guard(lock_);
  return is_initialized_;
}

void VFSHelper::SetCacheSize(uint32_t cache_bytes) {
  std::lock_guard guard(lock_);
  cache_.SetCapacity(cache_bytes);
}

// Mounts store full paths, so a new work directory changes how later relative arguments are read
// but moves no existing mount. The folder needn't exist.
bool VFSHelper::SetWorkDirectory(const char16_t* path) {
  std::lock_guard guard(lock_);
  std::u16string folder = path ? VFS_NormalizePath(path) : std::u16string();
  if (folder.empty() || VFS_IsRelativePath(folder)) return InvalidArgument("SetWorkDirectory");
  work_directory_ = std::move(folder);
  return true;
}

// Takes effect with the next lookup. Files already open stay with the mount that opened them.
void VFSHelper::SetVFSFirst(bool first) {
  std::lock_guard guard(lock_);
  packages_first_ = first;
}

// With the work directory C:\, "one\f" becomes C:\one\f. A path that climbs above its root, such
// as "\..\f", comes out empty, which callers treat as an invalid argument.
std::u16string VFSHelper::GetFullPath(std::u16string_view path) const {
  const std::u16string trimmed = VFS_TrimPath(path);
  return VFS_NormalizePath(VFS_IsRelativePath(trimmed) ? VFS_JoinPath(work_directory_, trimmed)
                                                       : trimmed);
}

std::u16string VFSHelper::FullPathOf(const char16_t* argument) const {
  if (!argument) return {};
  // The range covers 513 units, so the terminator of a path of exactly 512 is still found, at
  // index 512. Without one there, the search ends at argument + 513 and the next line refuses the
  // path. Nothing behind the terminator or the limit is read.
  const char16_t* end = std::find(argument, argument + kMaxPathLength + 1, u'\0');
  if (end > argument + kMaxPathLength) return {};
  return GetFullPath({argument, end});
}

// Mounts

uint32_t VFSHelper::Mount(const char16_t* path, const char16_t* mount_path, const char* key,
                          uint32_t key_length, bool read_only) {
  std::lock_guard guard(lock_);
  // The mount path gets the same treatment as the source: a relative one is placed below the work
  // directory as it is now.
  MountInfo mount{.source_path = FullPathOf(path), .mount_path = FullPathOf(mount_path)};
  if (mount.source_path.empty() || mount.mount_path.empty()) return InvalidArgument("Mount");
  if (!is_initialized_) {
    VFS_LogError("VFSHelper::Mount() VFSHelper未初始化，Mount()失败");
    return Fail(kErrorNotInitialized);
  }

  std::u16string_view file = mount.source_path;
  // For a zip entry, the checks on disk concern the file in front of the last colon; the colon of
  // a drive letter is further left and survives. Load still gets the whole source path.
  if (VFS_IsZipEntryPath(file)) file = file.substr(0, file.rfind(u':'));
  if (!VFS_PathExists(file)) {
    VFS_LogError("VFSHelper::Mount() 文件{}不存在，Mount()失败", platform::WideToUtf8(file));
    return Fail(kErrorNotFound);
  }
  // Asked before Load, so that a refused mount never opens its source.
  if (!MayMount(mount.source_path, mount.mount_path, read_only)) {
    VFS_LogError("VFSHelper::Mount() Mount失败，写模式下路径只能被Mount一次");
    return Fail(kErrorMountedTwice);
  }

  mount.read_only = read_only;
  // A folder is served directly; anything else has to load as a package. Only packages get the
  // page cache.
  if (VFS_IsDirectory(file)) {
    mount.file_sys = std::make_unique<WinFileSys>(file_sys_ids_, file_ids_);
  } else {
    mount.file_sys = std::make_unique<VFileSys>(file_sys_ids_, file_ids_, cache_);
  }
  uint32_t file_count = 0;
  mount.id =
      mount.file_sys->Load(mount.source_path, KeyText(key, key_length), read_only, &file_count);
  const uint32_t vfs_root = mount.id;
  // Load gives 0 when it fails. The new file system then ends with the local `mount`, before the
  // tables or the cache have heard of it.
  if (vfs_root == 0) return 0;
  // Only read-only mounts are cached: a page could otherwise be older than what was written since.
  if (read_only) cache_.RegisterFileSystem(vfs_root, file_count);
  AddMount(std::move(mount));
  return vfs_root;
}

/// A source may have several mounts when all of them only read.
bool VFSHelper::MayMount(std::u16string_view source, std::u16string_view mount_path,
                         bool read_only) {
  // Two mounts of one source clash when either may write or when both use the same mount path.
  // With "folder" mounted read-only at "m", a read-only mount at "n" is fine, a writable one at
  // "n" is refused, and so is another at "M", as case doesn't count.
  return std::none_of(mounts_.begin(), mounts_.end(), [&](const auto& entry) {
    const MountInfo& mount = entry.second;
    return PathEqual(mount.source_path, source) &&
           (!read_only || !mount.read_only || PathEqual(mount.mount_path, mount_path));
  });
}

// Fills in what only packages have. RecordOpening and ParseFileSetFile identify a package by the
// uuid in `info`, so it must be there before the mount is in the table.
void VFSHelper::AddMount(MountInfo mount) {
  if (mount.file_sys->GetFileSysType() == FileSysType::kPackage) {
    // The cast relies on the type reported above. The pointer survives the move into the map,
    // because moving a unique_ptr leaves its object in place.
    mount.package = static_cast<VFileSys*>(mount.file_sys.get());
    mount.package->GetPackageInfo(&mount.info);
  }
  const uint32_t vfs_root = mount.id;
  mounts_.insert_or_assign(vfs_root, std::move(mount));
}

// The result points into mounts_, whose nodes don't move, so it holds until that mount is erased.
MountInfo* VFSHelper::FindMount(uint32_t vfs_root) {
  const auto found = mounts_.find(vfs_root);
  if (found != mounts_.end()) return &found->second;
  SetLastError(kErrorInvalidArgument);
  return nullptr;
}

// Cached pages, listings and open files go first, because they refer to the mount by id or by
// pointer. If Unload then fails, the mount stays in the table, but its handles are already gone.
bool VFSHelper::Unmount(uint32_t vfs_root) {
  std::lock_guard guard(lock_);
  if (vfs_root == 0) return InvalidArgument("Unmount");
  MountInfo* mount = FindMount(vfs_root);
  if (!mount) return false;
  cache_.ForgetFileSystem(vfs_root);
  CloseFilesOf(mount);
  if (!mount->file_sys->Unload()) return false;
  mounts_.erase(vfs_root);
  return true;
}

// Listings and files are taken out of the tables here, so their numbers become unknown to later
// calls. A file counts as gone even when its file system reports an error.
bool VFSHelper::CloseFilesOf(const MountInfo* mount) {
  std::erase_if(listings_, [&](const auto& entry) {
    if (mount && entry.second.mount != mount) return false;
    listing_ids_.Release(entry.first);
    return true;
  });
  bool all_closed = true;
  std::erase_if(open_files_, [&](const auto& entry) {
    const auto& [file, owner] = entry;
    if (mount && owner != mount) return false;
    // `&=` still makes the call after an earlier failure, so one bad file doesn't keep the rest
    // open.
    all_closed &= owner->file_sys->CloseFile(file);
    return true;
  });
  return all_closed;
}

// Returns to the defaults, except for the cache's capacity. Files close before mounts_ is cleared,
// since closing goes through pointers into it.
bool VFSHelper::Reset() {
  std::lock_guard guard(lock_);
  bool all_closed = CloseFilesOf(nullptr);
  for (auto& [vfs_root, mount] : mounts_) {
    cache_.ForgetFileSystem(vfs_root);
    // A file system that is no longer loaded is passed over and doesn't spoil the result.
    if (mount.file_sys->IsLoaded()) all_closed &= mount.file_sys->Unload();
  }
  mounts_.clear();
  packages_first_ = true;
  // The default is the root, not the process's folder that the constructor takes. After Uninit and
  // Init, a mount at "one" is therefore found at C:\one.
  work_directory_ = u"C:\\";
  all_openings_.Clear();
  file_set_openings_.Clear();
  file_set_id_ = kNoFileSet;
  return all_closed;
}

bool VFSHelper::GetVFSInfo(const char16_t* package_path, VFSInfo* info) {
  std::lock_guard guard(lock_);
  const std::u16string path = FullPathOf(package_path);
  if (path.empty() || !info) return InvalidArgument("GetVFSInfo");
  // A mounted package answers from its open file system. Otherwise the file itself is read below,
  // first in the current format and then in the old one, so packages that Mount refuses for their
  // age can still be described.
  for (const auto& [vfs_root, mount] : mounts_) {
    if (mount.package && PathEqual(mount.source_path, path)) {
      return mount.package->GetPackageInfo(info);
    }
  }
  // The first reader may leave an error before the second succeeds, so the old value is kept and
  // put back on success.
  const uint32_t error = vfs::GetLastError();
  if (!VFileSys::GetPackageInfoByPath(path, info) && !VFileSys::GetVFSInfoV1(path, info)) {
    return false;
  }
  SetLastError(error);
  return true;
}

// Paths

/// Applies `ask` to the mounts that may hold the path until one answers true.
template <typename Ask>
bool VFSHelper::AskMounts(std::u16string_view path, const Ask& ask) {
  // Two passes: {true, false} asks packages and then folders, {false, true} the other way round.
  // Within a pass the mounts come in the order of their ids, so a lower id wins.
  for (const bool packages : {packages_first_, !packages_first_}) {
    for (auto& [vfs_root, mount] : mounts_) {
      if ((mount.package != nullptr) != packages) continue;
      // Compares whole path components: a mount at "ui" doesn't serve "ui2\both.txt".
      if (!VFS_IsSameOrSubPath(mount.mount_path, path)) continue;
      if (ask(mount, VFS_GetRelativePath(mount.mount_path, path))) return true;
    }
  }
  return false;
}

/// The same for operations that report errors: a failure leaves its reason in the last error, and a
/// success leaves the last error as it was.
template <typename Ask>
bool VFSHelper::Search(std::u16string_view path, const Ask& ask) {
  const uint32_t error = vfs::GetLastError();
  // Cleared so that the check below can tell whether a mount gave a reason. If none did, for
  // instance because no mount covers the path, the error becomes kErrorNotFound.
  SetLastError(kErrorNone);
  if (AskMounts(path, ask)) {
    SetLastError(error);
    return true;
  }
  if (vfs::GetLastError() == kErrorNone) SetLastError(kErrorNotFound);
  return false;
}

uint32_t VFSHelper::OpenFile(const char16_t* path) {
  std::lock_guard guard(lock_);
  const std::u16string full_path = FullPathOf(path);
  if (full_path.empty()) return InvalidArgument("OpenFile");
  return OpenFileInternal(full_path, true);
}

// `record` is false for reading ahead, so that the recorded sequences hold what the program opened
// and not what the loader did.
uint32_t VFSHelper::OpenFileInternal(std::u16string_view path, bool record) {
  uint32_t file = 0;
  Search(path, [&](MountInfo& mount, std::u16string_view relative) {
    file = mount.file_sys->OpenFile(relative);
    if (file == 0) return false;
    // Mount hands the same id pool to each file system, so handles from different mounts don't
    // collide in this table.
    open_files_[file] = &mount;
    if (record) RecordOpening(mount, relative);
    return true;
  });
  return file;
}

// Files in folders have no package uuid or index and are left out. Since the index is stored and
// not the path, a recorded file is found again when its package is mounted elsewhere.
void VFSHelper::RecordOpening(const MountInfo& mount, std::u16string_view path) {
  uint32_t index = 0;
  if (!mount.package || !mount.package->GetFileIndex(path, &index)) return;
  all_openings_.Record(mount.info.uuid, index);
  if (file_set_id_ != kNoFileSet) file_set_openings_.Record(mount.info.uuid, index);
}

// Failure is kInvalidSize, because 0 is the size of an empty file.
uint32_t VFSHelper::GetFileSizeByPath(const char16_t* path) {
  std::lock_guard guard(lock_);
  const std::u16string full_path = FullPathOf(path);
  if (!full_path.empty()) return GetFileSizeInternal(full_path);
  InvalidArgument("GetFileSize");
  return kInvalidSize;
}

uint32_t VFSHelper::GetFileSizeInternal(std::u16string_view path) {
  uint32_t size = kInvalidSize;
  Search(path, [&](MountInfo& mount, std::u16string_view relative) {
    size = mount.file_sys->GetFileSizeByPath(relative);
    return size != kInvalidSize;
  });
  return size;
}

// A missing file is an answer here, not an error. Hence AskMounts instead of Search, and the last
// error is restored for both answers.
bool VFSHelper::FileExists(const char16_t* path) {
  std::lock_guard guard(lock_);
  const std::u16string full_path = FullPathOf(path);
  if (full_path.empty()) return InvalidArgument("FileExists");
  const uint32_t error = vfs::GetLastError();
  const bool exists = AskMounts(full_path, [](MountInfo& mount, std::u16string_view relative) {
    return mount.file_sys->FileExists(relative);
  });
  SetLastError(error);
  return exists;
}

bool VFSHelper::GetFileInfo(const char16_t* path, VFSFileInfo* info) {
  std::lock_guard guard(lock_);
  const std::u16string full_path = FullPathOf(path);
  if (full_path.empty() || !info) return InvalidArgument("GetFileInfo");
  return Search(full_path, [&](MountInfo& mount, std::u16string_view relative) {
    return mount.file_sys->GetFileInfo(relative, info);
  });
}

// Open files

/// The mount that an open file belongs to.
MountInfo* VFSHelper::OwnerOf(uint32_t file) {
  const auto found = open_files_.find(file);
  if (found != open_files_.end()) return found->second;
  SetLastError(kErrorInvalidArgument);
  return nullptr;
}

bool VFSHelper::CloseFile(uint32_t file) {
  std::lock_guard guard(lock_);
  if (file == 0) return InvalidArgument("CloseFile");
  MountInfo* mount = OwnerOf(file);
  if (!mount) return false;
  // The handle is forgotten first, so it stays closed even when the file system reports a failure.
  open_files_.erase(file);
  return mount->file_sys->CloseFile(file);
}

bool VFSHelper::ReadFile(uint32_t file, void* buffer, uint32_t size, uint32_t* bytes_read) {
  std::lock_guard guard(lock_);
  if (file == 0 || !buffer || size == 0 || !bytes_read) return InvalidArgument("ReadFile");
  bool read = false;
  if (MountInfo* mount = OwnerOf(file)) {
    // Pause and Resume run while the lock is held. They must not wait for the loader's callback to
    // finish, since that needs the same lock.
    loader_.Pause();
    read = mount->file_sys->ReadFile(file, {static_cast<std::byte*>(buffer), size}, bytes_read);
    loader_.Resume();
  }
  // Covers an unknown handle and a failed read alike. Reading at the end of the file is no
  // failure: it succeeds with 0 bytes.
  if (!read) {
    VFS_LogError("VFSHelper::ReadFile() 读取文件失败(file handle: {}, sizeToRead: {})", file, size);
  }
  return read;
}

// Origin 0 counts from the start, 1 from the current position and 2 from the end: -3 from the end
// of 10 bytes gives 7.
uint32_t VFSHelper::SeekFile(uint32_t file, int32_t offset, uint32_t origin) {
  std::lock_guard guard(lock_);
  if (file == 0 || origin > 2) {
    InvalidArgument("SeekFile");
    return kInvalidSize;
  }
  MountInfo* mount = OwnerOf(file);
  if (!mount) return kInvalidSize;
  // A refused seek is negative, and the cast turns it into the kInvalidSize that callers test for.
  return static_cast<uint32_t>(mount->file_sys->SeekFile(file, offset, origin));
}

uint32_t VFSHelper::GetFileSize(uint32_t file) {
  std::lock_guard guard(lock_);
  if (file == 0) {
    InvalidArgument("GetFileSize");
    return kInvalidSize;
  }
  MountInfo* mount = OwnerOf(file);
  return mount ? mount->file_sys->GetFileSize(file) : kInvalidSize;
}

// Listings

uint32_t VFSHelper::FindFirstChild(const char16_t* path, VFSFileInfo* info) {
  std::lock_guard guard(lock_);
  const std::u16string full_path = FullPathOf(path);
  if (full_path.empty() || !info) return InvalidArgument("FindFirstChild");
  Listing listing;
  // The listing comes from the first mount that has one; children of several mounts are not
  // merged. That call already puts the first child into `info`, so FindNextChild goes on with the
  // second.
  AskMounts(full_path, [&](MountInfo& mount, std::u16string_view relative) {
    listing = {&mount, mount.file_sys->FindFirstChild(relative, info)};
    return listing.iterator != nullptr;
  });
  if (!listing.iterator) return 0;
  const uint32_t id = listing_ids_.Alloc();
  listings_[id] = std::move(listing);
  return id;
}

// False also marks the end of the listing, which stays open until FindClose or the end of its
// mount.
bool VFSHelper::FindNextChild(uint32_t listing, VFSFileInfo* info) {
  std::lock_guard guard(lock_);
  if (listing == 0 || !info) return InvalidArgument("FindNextChild");
  const auto found = listings_.find(listing);
  if (found == listings_.end()) return Fail(kErrorInvalidArgument);
  return found->second.mount->file_sys->FindNextChild(*found->second.iterator, info);
}

bool VFSHelper::FindClose(uint32_t listing) {
  std::lock_guard guard(lock_);
  if (listing == 0) return InvalidArgument("FindClose");
  if (listings_.erase(listing) == 0) return Fail(kErrorInvalidArgument);
  // Released only after the erase has found it, so an unknown number never enters the pool.
  listing_ids_.Release(listing);
  return true;
}

uint32_t VFSHelper::GetLastError() { return vfs::GetLastError(); }

// Reading ahead

void VFSHelper::PreLoad(const char16_t* path) {
  std::lock_guard guard(lock_);
  const std::u16string full_path = FullPathOf(path);
  if (full_path.empty()) {
    InvalidArgument("PreLoad");
  } else {
    QueueForPreLoad(full_path);
  }
}

void VFSHelper::QueueForPreLoad(std::u16string_view path) {
  // Empty files have nothing to read ahead. A missing one isn't queued either, but leaves its
  // reason in the last error.
  const uint32_t size = GetFileSizeInternal(path);
  if (size != 0 && size != kInvalidSize) loader_.Add(path, size);
}

/// Runs in the loader's thread.
std::optional<uint32_t> VFSHelper::ReadFileForPreLoad(std::u16string_view path, uint32_t offset,
                                                      std::span<std::byte> buffer) {
  // Opens, seeks, reads and closes for each part. No handle is held while the lock is free, so the
  // mount may be removed between two parts.
  std::lock_guard guard(lock_);
  const uint32_t file = OpenFileInternal(path, false);
  if (file == 0) return std::nullopt;
  const MountInfo& mount = *open_files_[file];
  uint32_t read = 0;
  // A file not worth keeping counts as a success with 0 bytes read; nullopt is left for real
  // failures.
  const bool success = !IsWorthKeeping(mount, path) ||
                       (mount.file_sys->SeekFile(file, static_cast<int32_t>(offset), 0) >= 0 &&
                        mount.file_sys->ReadFile(file, buffer, &read));
  // Takes the lock a second time in this thread, which needs the recursive mutex.
  CloseFile(file);
  return success ? std::optional(read) : std::nullopt;
}

/// Whether reading the file ahead helps: a compressed file that the cache doesn't keep would only
/// be decoded again for each part.
bool VFSHelper::IsWorthKeeping(const MountInfo& mount, std::u16string_view path) const {
  VFSFileInfo info;
  if (!mount.package ||
      !mount.package->GetFileInfo(VFS_GetRelativePath(mount.mount_path, path), &info)) {
    return true;
  }
  // Unfiltered data always qualifies. For filtered data the cache is asked about the unit it would
  // hold: with piece size 0 that is the whole file, so 9000 bytes for a file of 9000.
  return (info.attributes & kFilteredFile) == 0 ||
         cache_.Keeps(mount.id, info.pieceSize != 0 ? info.pieceSize : info.size);
}

// File sets

bool VFSHelper::BeginLoadFileSet(uint32_t file_set_id) {
  std::lock_guard guard(lock_);
  if (file_set_id == kNoFileSet) return InvalidArgument("BeginLoadFileSet");
  if (file_set_id_ != kNoFileSet) {
    VFS_LogError(
        "上次调用VFSHelper::BeginLoadFileSet()未结束，VFSHelper::BeginLoadFileSet()不能嵌套调用");
    return Fail(kErrorInvalidArgument);
  }
  // The set is open and recording from here on, also when a false below reports that its old file
  // can't be used.
  file_set_id_ = file_set_id;
  file_set_openings_.Clear();

  const std::u16string path = GetFileSetPath(file_set_id);
  if (path.empty()) return false;
  // The first time there is nothing to read ahead yet. EndLoadFileSet writes the file.
  if (!VFS_PathExists(path)) return true;
  std::vector<std::u16string> files;
  if (!ParseFileSetFile(path, &files)) return false;
  for (const std::u16string& file : files) QueueForPreLoad(file);
  return true;
}

/// The files that a sequence file names, as far as their packages are mounted.
bool VFSHelper::ParseFileSetFile(std::u16string_view path,
                                 std::vector<std::u16string>* files) const {
  const auto io = VFS_IO::OpenFile(path, false, platform::Disposition::kOpenExisting);
  std::string content;
  if (!io || !io->ReadText(0, io->size(), &content)) return false;

  ByteReader in(content);
  // After "DATA" comes one record per package: its uuid, a 32-bit count and that many 32-bit
  // indexes.
  if (in.Text(4) != "DATA") return Fail(kErrorFileSet);
  while (in.left() > 0) {
    const ByteView uuid = in.Bytes(sizeof(PackageUuid));
    // Multiplied in 64 bits: a count of 0x40000001 asks for 0x100000004 bytes and fails, where 32
    // bits would wrap to 4 and pass.
    ByteReader indexes(in.Bytes(uint64_t{in.U32()} * 4));
    if (!in.ok()) {
      VFS_LogError("解析文件集文件{}失败", platform::WideToUtf8(path));
      return Fail(kErrorFileSet);
    }
    const auto mount = std::find_if(mounts_.begin(), mounts_.end(), [&](const auto& entry) {
      return entry.second.package && std::ranges::equal(ByteView(entry.second.info.uuid), uuid);
    });
    // A package that isn't mounted now is skipped. Its indexes were already taken from `in`, so
    // the next record starts in the right place.
    if (mount == mounts_.end()) continue;
    std::u16string name;
    while (indexes.left() > 0) {
      if (mount->second.package->GetFileName(indexes.U32(), &name)) {
        files->push_back(VFS_JoinPath(mount->second.mount_path, name));
      }
    }
  }
  return true;
}

// Must name the set that was begun. A wrong id or a failed write leaves the set open, so the call
// can be repeated.
bool VFSHelper::EndLoadFileSet(uint32_t file_set_id) {
  std::lock_guard guard(lock_);
  if (file_set_id == kNoFileSet) return InvalidArgument("EndLoadFileSet");
  if (file_set_id_ == kNoFileSet) {
    VFS_LogError("VFSHelper::EndLoadFileSet()必须与VFSHelper::BeginLoadFileSet()成对使用");
    return Fail(kErrorInvalidArgument);
  }
  if (file_set_id_ != file_set_id) {
    VFS_LogError("fileSetID与上次调用VFSHelper::BeginLoadFileSet()的参数不匹配");
    return Fail(kErrorInvalidArgument);
  }
  const std::u16string path = GetFileSetPath(file_set_id);
  if (path.empty() || !file_set_openings_.WriteFile(path, false)) return false;
  file_set_id_ = kNoFileSet;
  file_set_openings_.Clear();
  return true;
}

// Writes the openings since construction or the last Reset, whether or not a file set was being
// loaded. Unlike the set files, a relative path goes below work_directory_.
bool VFSHelper::OutputSequenceFile(const char16_t* path) {
  std::lock_guard guard(lock_);
  const std::u16string full_path = FullPathOf(path);
  if (full_path.empty()) return InvalidArgument("OutputSequenceFile");
  return all_openings_.WriteFile(full_path, true);
}

}  // namespace pelmo::vfs
