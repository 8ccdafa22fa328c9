#include "platform/disk_sync.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <set>
#include <string>

#include "platform/clock.h"
#include "platform/file_descriptor.h"

namespace pelmo::platform {
namespace {

constexpr uint64_t kWriteOutPeriod = 1 << 20, kSyncPeriod = 32 << 20;

/// Starts to write the file out, without waiting. An error shows when the file is synced.
void StartWriteOut(const std::string& system_path) {
  const Descriptor file = OpenDescriptor(system_path, O_RDONLY);
  if (file) sync_file_range(file.get(), 0, 0, SYNC_FILE_RANGE_WRITE);
}

/// Leaves `errno` on failure.
bool Sync(const std::string& system_path) {
  const Descriptor file = OpenDescriptor(system_path, O_RDONLY);
  // Some network drives can't sync folders, and answer EINVAL.
  return file && (fsync(file.get()) == 0 || errno == EINVAL);
}

/// Whether the file system adds a block to a file only once the block's content is on the disk:
/// what a power cut has lost is then a hole, or missing at the end. On others, such as FAT, it may
/// read as anything that the disk held before.
bool ShowsWhatIsLost(int file) {
  constexpr long kSuchSystems[] = {EXT4_SUPER_MAGIC, XFS_SUPER_MAGIC, BTRFS_SUPER_MAGIC,
                                   OVERLAYFS_SUPER_MAGIC, TMPFS_MAGIC};
  struct statfs system;
  return fstatfs(file, &system) == 0 &&
         std::ranges::find(kSuchSystems, system.f_type) != std::end(kSuchSystems);
}

}  // namespace

bool SyncToDisk(const std::vector<PathText>& paths) {
  std::vector<std::string> system_paths;
  for (const PathText& path : paths) system_paths.push_back(SystemPath(path));
  if (paths.size() > 1) std::ranges::for_each(system_paths, StartWriteOut);
  return std::ranges::all_of(system_paths, Sync) || FailWith();
}

bool SyncNamesOf(const std::vector<PathText>& files) {
  std::set<std::string> folders;
  for (const PathText& file : files) {
    const std::string path = SystemPath(file);
    folders.insert(path.substr(0, path.rfind('/') + 1) + '.');
  }
  return std::ranges::all_of(folders, [](const std::string& folder) {
    return Sync(folder) || errno == ENOENT || FailWith();
  });
}

bool SyncWhileItGrows(const PathText& path, uint64_t old_size, uint64_t size) {
  if (old_size / kSyncPeriod != size / kSyncPeriod) return Sync(SystemPath(path)) || FailWith();
  if (old_size / kWriteOutPeriod != size / kWriteOutPeriod) StartWriteOut(SystemPath(path));
  return true;
}

uint64_t ReliableSize(const PathText& path) {
  const Descriptor file = OpenDescriptor(SystemPath(path), O_RDONLY);
  struct stat status;
  if (!file || fstat(file.get(), &status) != 0) return 0;
  const auto size = static_cast<uint64_t>(status.st_size);
  const int64_t start_of_machine = (UnixNanoseconds() - MonotonicNanoseconds()) / 1'000'000'000;
  if (status.st_mtim.tv_sec > start_of_machine) return size;
  // The power may have failed while the last complete period was being synced. The periods before
  // it are on the disk.
  const uint64_t periods = std::max<uint64_t>(size / kSyncPeriod, 1);
  const auto synced = static_cast<off_t>((periods - 1) * kSyncPeriod);
  const off_t end = ShowsWhatIsLost(file.get()) ? lseek(file.get(), synced, SEEK_HOLE) : 0;
  // The last block may have been written when it was only partly filled.
  return static_cast<uint64_t>(std::max(synced, end - status.st_blksize));
}

}  // namespace pelmo::platform
