// What folders hold: questions about files, and changes of their entries.
#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <memory>
#include <utility>

#include "platform/error.h"
#include "platform/file.h"
#include "platform/file_descriptor.h"

namespace pelmo::platform {
namespace {

constexpr int64_t kTicksInSecond = 10'000'000;
// Unix time 0 is 116,444,736,000,000,000 ticks.
constexpr int64_t kUnixEpoch = 11'644'473'600 * kTicksInSecond;  // counted from 1601

using Status = struct statx;

/// Answers 0, or the value of `errno`. A link is followed; for a link whose target is missing,
/// `status` describes the link itself.
int ReadStatus(int folder, const char* name, Status* status, bool* is_link) {
  // The creation time is not among the basic fields and must be asked for. A file system may still
  // not supply it, which `ToFileInfo` checks in `stx_mask`.
  constexpr unsigned kWanted = STATX_BASIC_STATS | STATX_BTIME;
  if (statx(folder, name, AT_SYMLINK_NOFOLLOW, kWanted, status) != 0) return errno;
  *is_link = S_ISLNK(status->stx_mode);
  Status target;
  // The target is read into its own variable, so a failed look behind the link leaves the link's
  // data in `status`.
  if (*is_link && statx(folder, name, 0, kWanted, &target) == 0) *status = target;
  return 0;
}

int64_t Ticks(const statx_timestamp& time) {
  return kUnixEpoch + time.tv_sec * kTicksInSecond + time.tv_nsec / 100;
}

// One tick before 1970 gives -1 second and 999,999,900 ns. The system demands nanoseconds from 0
// to 999,999,999, which this split keeps for ticks from 0 up.
timespec ToTimespec(int64_t ticks) {
  // Split before the epochs are exchanged: no part is negative.
  return {ticks / kTicksInSecond - kUnixEpoch / kTicksInSecond, ticks % kTicksInSecond * 100};
}

// `status` describes the target of a link where there is one, so a link to a folder carries both
// the folder and the link bit. A link whose target is missing is not special. Without a creation
// time the write time stands in.
FileInfo ToFileInfo(std::string name, const Status& status, bool is_link) {
  const mode_t mode = status.stx_mode;
  const bool is_folder = S_ISDIR(mode);
  FileInfo info{
      .name = std::move(name),
      .size = is_folder ? 0 : status.stx_size,
      .write_time = Ticks(status.stx_mtime),
      .create_time = Ticks(status.stx_mask & STATX_BTIME ? status.stx_btime : status.stx_mtime),
      .is_special = !is_folder && !S_ISREG(mode) && !S_ISLNK(mode)};
  if (is_folder) info.attributes |= kAttributeFolder;
  // Only the owner's right to write counts, whoever is asking.
  if ((mode & S_IWUSR) == 0) info.attributes |= kAttributeReadOnly;
  if (is_link) info.attributes |= kAttributeLink;
  // "Normal" stands alone: it is set only when no other bit is.
  if (info.attributes == 0) info.attributes = kAttributeNormal;
  return info;
}

/// The file's type and rights; 0 when there is no such file.
mode_t ModeOf(const PathText& path) {
  // `stat` follows links, so a link without a target counts as missing here, although
  // `GetFileInfo` describes it. 0 is free to mean failure because the mode of an existing file has
  // type bits. Other failures, such as a folder that may not be searched, also give 0.
  struct stat status;
  return stat(SystemPath(path).c_str(), &status) == 0 ? status.st_mode : 0;
}

bool MakeFolder(const PathText& path, mode_t mode) {
  const std::string system_path = SystemPath(path);
  return mkdir(system_path.c_str(), mode) == 0 || FailAt(system_path);
}

}  // namespace

std::optional<FileInfo> GetFileInfo(const PathText& path) {
  const std::string system_path = SystemPath(path);
  Status status;
  bool is_link = false;
  if (const int error = ReadStatus(AT_FDCWD, system_path.c_str(), &status, &is_link)) {
    FailAt(system_path, error);
    return std::nullopt;
  }
  // Without a "/" `rfind` gives `npos`, and adding 1 wraps to 0: the whole path is the name.
  return ToFileInfo(system_path.substr(system_path.rfind('/') + 1), status, is_link);
}

bool SetFileAttributes(const PathText& path, uint32_t attributes) {
  const std::string system_path = SystemPath(path);
  struct stat status;
  if (stat(system_path.c_str(), &status) != 0) return FailAt(system_path);
  // The "read only" mark has no effect on folders. Taking the right to write from a folder would
  // keep everybody from adding files to it.
  if (S_ISDIR(status.st_mode)) return true;
  const mode_t old = status.st_mode & 07777;
  // Setting the mark takes the right to write from everybody, clearing it gives it back to the
  // owner alone: 0664 becomes 0444 and then 0644.
  const mode_t mode = (attributes & kAttributeReadOnly) != 0 ? old & ~0222u : old | S_IWUSR;
  // An unchanged mode skips `chmod`, which would fail for a file of another user even with nothing
  // to change.
  return mode == old || chmod(system_path.c_str(), mode) == 0 || FailWith();
}

bool SetFileWriteTime(const PathText& path, int64_t write_time) {
  const std::string system_path = SystemPath(path);
  // UTIME_OMIT leaves the access time as it is.
  const timespec times[2] = {{0, UTIME_OMIT}, ToTimespec(write_time)};
  return utimensat(AT_FDCWD, system_path.c_str(), times, 0) == 0 || FailAt(system_path);
}

bool File::SetWriteTime(int64_t write_time) {
  const timespec times[2] = {{0, UTIME_OMIT}, ToTimespec(write_time)};
  return futimens(descriptor_, times) == 0 || FailWith();
}

bool FileExists(const PathText& path) {
  const mode_t mode = ModeOf(path);
  // Sockets, pipes and devices count as files here.
  return mode != 0 && !S_ISDIR(mode);
}

bool DirectoryExists(const PathText& path) { return S_ISDIR(ModeOf(path)); }

bool PathExists(const PathText& path) { return ModeOf(path) != 0; }

uint32_t CheckReadable(const PathText& path) {
  // AT_EACCESS asks with the effective user, as a real open would; the default is the real user.
  if (faccessat(AT_FDCWD, SystemPath(path).c_str(), R_OK, AT_EACCESS) == 0) return kNoError;
  // ENOTDIR would otherwise become `kPathNotFound`. The result is returned only, and the last
  // error stays untouched.
  return errno == ENOTDIR ? kFileNotFound : ErrorFromErrno(errno);
}

std::optional<std::vector<FileInfo>> ListFolder(const PathText& path) {
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(SystemPath(path).c_str()), closedir);
  if (!folder) {
    const int error = errno;
    // Sets the general number first; the next two lines replace it where a folder listing has a
    // more exact one.
    FailWith(error);
    if (error == ENOENT) SetLastError(kPathNotFound);
    if (error == ENOTDIR) SetLastError(kDirectoryName);
    return std::nullopt;
  }
  std::vector<FileInfo> entries;
  for (;;) {
    // `readdir` returns null both at the end and on an error, and only `errno` tells them apart.
    // It is cleared in each round because the calls below may leave a value behind, such as ENOENT
    // for a deleted entry.
    errno = 0;
    const dirent* entry = readdir(folder.get());
    if (entry == nullptr) break;
    const std::string_view name = entry->d_name;
    if (name == "." || name == "..") continue;
    Status status;
    bool is_link = false;
    // The name is looked up relative to the open folder, so the listing stays with that folder
    // even if its path changes meanwhile.
    const int error = ReadStatus(dirfd(folder.get()), entry->d_name, &status, &is_link);
    if (error == ENOENT) continue;  // deleted in the meantime
    if (error != 0) {
      FailWith(error);
      return std::nullopt;
    }
    entries.push_back(ToFileInfo(std::string(name), status, is_link));
  }
  if (errno != 0) {
    FailWith();
    return std::nullopt;
  }
  return entries;
}

bool CreateFolder(const PathText& path) { return MakeFolder(path, 0777); }

bool CreatePrivateFolder(const PathText& path) { return MakeFolder(path, 0700); }

bool RemoveFolder(const PathText& path) {
  const std::string system_path = SystemPath(path);
  if (rmdir(system_path.c_str()) == 0) return true;
  // Systems may report a folder that is not empty as EEXIST, which would otherwise become
  // `kAlreadyExists`.
  if (errno != ENOTDIR) return FailAt(system_path, errno == EEXIST ? ENOTEMPTY : errno);
  SetLastError(kDirectoryName);
  return false;
}

bool DeleteFile(const PathText& path) {
  const std::string system_path = SystemPath(path);
  // Starts again whenever the name changed hands between two steps. The exclusive lock conflicts
  // with the locks that `File::Open` takes, and is held until the name is gone.
  for (;;) {
    struct stat status;
    if (lstat(system_path.c_str(), &status) != 0) return FailAt(system_path);
    if (S_ISDIR(status.st_mode)) return FailWith(EISDIR);
    Descriptor file;
    if (S_ISREG(status.st_mode)) {
      file = OpenDescriptor(system_path, O_RDONLY | O_NOFOLLOW);
      // Deleted since `lstat`: the next round reports it as missing or finds its successor.
      if (!file && errno == ENOENT) continue;
      // A file that may not be read can still be deleted, since that depends on the rights of its
      // folder. It goes without a lock then.
      if (!file && errno != EACCES) return FailWith();
      if (file && !TryLockIfPossible(file.get(), LOCK_EX)) return FailWith();
      // A new file of that name may have come since, and somebody may have that one open.
      if (file && !IsFileAt(file.get(), system_path)) continue;
    }
    return unlink(system_path.c_str()) == 0 || FailAt(system_path);
  }
}

bool MoveFile(const PathText& from, const PathText& to) {
  const std::string source = SystemPath(from), target = SystemPath(to);
  if (rename(source.c_str(), target.c_str()) == 0) return true;
  // Saved because `access` below may overwrite `errno`.
  const int error = errno;
  // ENOENT can concern either path. If the source is there, the target's folder must be missing,
  // and `FailAt` turns that into `kPathNotFound`. A move to another file system fails as
  // `kNotSameDevice`; nothing is copied.
  return error == ENOENT && access(source.c_str(), F_OK) == 0 ? FailAt(target, error)
                                                              : FailAt(source, error);
}

}  // namespace pelmo::platform
