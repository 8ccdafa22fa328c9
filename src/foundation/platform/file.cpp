#include "platform/file.h"

#include <fcntl.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "platform/error.h"
#include "platform/file_descriptor.h"

namespace pelmo::platform {
namespace {

int OpenFlags(Access access, Disposition disposition) {
  const int flags = access == Access::kRead    ? O_RDONLY
                    : access == Access::kWrite ? O_WRONLY
                                               : O_RDWR;
  switch (disposition) {
    case Disposition::kCreateNew:
      return flags | O_CREAT | O_EXCL;
    case Disposition::kCreateAlways:  // `File::Open` empties the file once it has the lock
    case Disposition::kOpenAlways:
      return flags | O_CREAT;
    case Disposition::kOpenExisting:
      break;
  }
  return flags;
}

/// The error that stands in the way of an open file's use as one, or 0.
int CheckRegular(const Descriptor& file) {
  struct stat status;
  if (fstat(file.get(), &status) != 0) return errno;
  return S_ISREG(status.st_mode) ? 0 : EACCES;
}

/// The same for a file that must belong to this user. A new file passes in any case: some network
/// drives and mounts show all files as another user's.
int CheckOwn(const Descriptor& file, bool is_new) {
  struct stat status;
  if (fstat(file.get(), &status) != 0) return errno;
  if (!S_ISREG(status.st_mode) || status.st_nlink > 1) return EACCES;
  if (is_new) return 0;
  if (status.st_uid != geteuid()) return EACCES;
  return fchmod(file.get(), 0600) == 0 ? 0 : errno;
}

/// Opens a regular file and takes its lock. The descriptor is not open (`errno`) on failure.
Descriptor OpenLocked(const std::string& path, int flags, int lock, bool only_own) {
  for (;;) {
    Descriptor file =
        only_own ? OpenDescriptor(path, flags | O_NOFOLLOW, 0600) : OpenDescriptor(path, flags);
    if (!file) return file;
    int error = only_own ? CheckOwn(file, (flags & O_EXCL) != 0) : CheckRegular(file);
    if (error == 0 && !TryLockIfPossible(file.get(), lock)) error = errno;
    if (error != 0) {
      file.Close();
      errno = error;
      return file;
    }
    // Else it was deleted or replaced before the lock was there.
    if (IsFileAt(file.get(), path)) return file;
  }
}

bool WriteAll(int descriptor, uint64_t* offset, std::span<const std::byte> bytes) {
  while (!bytes.empty()) {
    const ssize_t count =
        pwrite(descriptor, bytes.data(), bytes.size(), static_cast<off_t>(*offset));
    if (count < 0 && errno != EINTR) return FailWith();
    if (count <= 0) continue;
    *offset += static_cast<uint64_t>(count);
    bytes = bytes.subspan(static_cast<size_t>(count));
  }
  return true;
}

}  // namespace

File::File(File&& other) noexcept
    : descriptor_(std::exchange(other.descriptor_, -1)),
      position_(std::exchange(other.position_, 0)) {}

File& File::operator=(File&& other) noexcept {
  File old(std::move(*this));
  std::swap(descriptor_, other.descriptor_);
  std::swap(position_, other.position_);
  return *this;
}

File::~File() {
  if (is_open()) UnlockAndClose(descriptor_);
}

std::optional<File> File::Open(const PathText& path, Access access, Share share,
                               Disposition disposition) {
  const std::string system_path = SystemPath(path);
  const bool alone = share != Share::kAll && access != Access::kRead;
  File file;
  file.descriptor_ = OpenLocked(system_path, OpenFlags(access, disposition),
                                alone ? LOCK_EX : LOCK_SH, share == Share::kSameUser)
                         .Release();
  if (!file.is_open()) {
    FailAt(system_path);
    if (disposition == Disposition::kCreateNew && LastError() == kAlreadyExists) {
      SetLastError(kFileExists);
    }
    return std::nullopt;
  }
  // A file that is empty already isn't truncated: some file systems write a truncated file to the
  // disk at once when it is closed, which takes long.
  if (disposition == Disposition::kCreateAlways && file.Size() != 0 && !file.Truncate(0)) {
    return std::nullopt;
  }
  return file;
}

std::optional<size_t> File::Read(std::span<std::byte> buffer) {
  const std::optional<size_t> size = ReadAt(position_, buffer);
  if (size) position_ += *size;
  return size;
}

std::optional<size_t> File::ReadAt(uint64_t offset, std::span<std::byte> buffer) const {
  size_t done = 0;
  while (done < buffer.size()) {
    const ssize_t count = pread(descriptor_, buffer.data() + done, buffer.size() - done,
                                static_cast<off_t>(offset + done));
    if (count == 0) break;
    if (count > 0) {
      done += static_cast<size_t>(count);
    } else if (errno != EINTR) {
      FailWith();
      return std::nullopt;
    }
  }
  return done;
}

bool File::Write(std::span<const std::byte> bytes) {
  return WriteAll(descriptor_, &position_, bytes);
}

bool File::WriteAt(uint64_t offset, std::span<const std::byte> bytes) {
  return WriteAll(descriptor_, &offset, bytes);
}

std::optional<uint64_t> File::Size() const {
  struct stat status;
  if (fstat(descriptor_, &status) == 0) return static_cast<uint64_t>(status.st_size);
  FailWith();
  return std::nullopt;
}

uint64_t File::FreeRoom() const {
  struct statvfs disk;
  if (fstatvfs(descriptor_, &disk) != 0 || disk.f_blocks == 0) return UINT64_MAX;
  return uint64_t{disk.f_bavail} * disk.f_frsize;
}

std::optional<uint64_t> File::NamedSize() const {
  struct stat status;
  if (fstat(descriptor_, &status) != 0 || status.st_nlink == 0) return std::nullopt;
  return static_cast<uint64_t>(status.st_size);
}

bool File::Truncate(uint64_t size) {
  return ftruncate(descriptor_, static_cast<off_t>(size)) == 0 || FailWith();
}

bool File::Sync() { return fdatasync(descriptor_) == 0 || FailWith(); }

bool File::Close() { return UnlockAndClose(std::exchange(descriptor_, -1)) || FailWith(); }

bool File::IsSameFile(const PathText& path) const {
  return IsFileAt(descriptor_, SystemPath(path));
}

// Takes no lock: reading a file must not keep its writer away.
std::optional<std::string> ReadWholeFile(const PathText& path, uint64_t limit) {
  const std::string system_path = SystemPath(path);
  const Descriptor file = OpenDescriptor(system_path, O_RDONLY);
  if (!file) {
    FailAt(system_path);
    return std::nullopt;
  }
  struct stat status;
  if (fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode)) {
    FailWith(EACCES);
    return std::nullopt;
  }

  // The size is only a first guess: the file may grow meanwhile, and files below /proc state none.
  // So one byte more than expected is asked for, and the end shows when fewer bytes come.
  const auto expected = static_cast<uint64_t>(status.st_size);
  std::string content;
  uint64_t size = 0;
  for (uint64_t end = expected != 0 ? expected : 65536; std::max(size, expected) <= limit;) {
    if (size == content.size()) {
      content.resize(std::min(end, limit) + 1);
      end += 65536;
    }
    const ssize_t count = read(file.get(), content.data() + size, content.size() - size);
    if (count == 0) {
      content.resize(size);
      return content;
    }
    if (count > 0) {
      size += static_cast<uint64_t>(count);
    } else if (errno != EINTR) {
      FailWith();
      return std::nullopt;
    }
  }
  SetLastError(kMoreData);
  return std::nullopt;
}

}  // namespace pelmo::platform
