#include "platform/os/file.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include "platform/error.h"
#include "platform/file_descriptor.h"
#include "platform/os/system.h"

namespace pelmo::platform {
namespace {

int Result(bool is_done) { return is_done ? 0 : -1; }

int Fail() {
  FailWith();
  return -1;
}

size_t SizeOf(int file) {
  struct stat status;
  return fstat(file, &status) == 0 ? static_cast<size_t>(status.st_size) : 0;
}

}  // namespace

int os_mkdir(const std::string& path) { return Result(CreateFolder(path)); }

int os_mkdir_p(const std::string& path) {
  const auto is_there = [&] { return os_mkdir(path) == 0 || LastError() == kAlreadyExists; };
  if (is_there()) return 0;
  const size_t end = path.find_last_of("\\/");
  if (end == path.npos || os_mkdir_p(path.substr(0, end)) != 0) return -1;
  return Result(is_there());
}

int os_mkdir_for_file(const std::string& path) {
  const size_t end = path.find_last_of("\\/");
  return end == path.npos ? 0 : os_mkdir_p(path.substr(0, end));
}

int os_file_open(const std::string& path, int flags) {
  int mode = (flags & kOsWrite) == 0 ? O_RDONLY : (flags & kOsRead) == 0 ? O_WRONLY : O_RDWR;
  if ((flags & kOsCreate) != 0) mode |= O_CREAT;
  if ((flags & kOsCreate) != 0 && (flags & kOsExclusive) != 0) mode |= O_EXCL;
  const std::string system_path = SystemPath(path);
  Descriptor file = OpenDescriptor(system_path, mode | O_DSYNC, 0600);
  if (!file) return FailAt(system_path), -1;
  if (!TryLockIfPossible(file.get(), LOCK_SH)) return Fail();
  if ((flags & kOsTruncate) != 0 && ftruncate(file.get(), 0) != 0) return Fail();
  return file.Release();
}

int os_file_read(int file, void* buffer, int length) {
  if (length < 1) return -1;
  const ssize_t count = read(file, buffer, static_cast<size_t>(length));
  return count < 0 ? Fail() : static_cast<int>(count);
}

int os_file_write(int file, const void* buffer, int length) {
  if (length < 1) return -1;
  const ssize_t count = write(file, buffer, static_cast<size_t>(length));
  return count < 0 ? Fail() : static_cast<int>(count);
}

int os_file_close(int file) { return file < 0 || close(file) == 0 ? 0 : Fail(); }

int os_file_delete(const std::string& path) { return Result(DeleteFile(path)); }

int os_file_exists(const std::string& path) { return Result(PathExists(path)); }

int os_file_stat(const std::string& path, FileInfo* status) {
  auto info = GetFileInfo(path);
  if (info) *status = *std::move(info);
  return Result(info.has_value());
}

// The file's lock ends with its last user, and a view counts as a user.
std::span<std::byte> os_shmat(int file, uint64_t offset, size_t size, int flags) {
  const size_t whole = SizeOf(file);
  if (size == 0 || offset > whole || size > whole - offset)
    return FailWith(EINVAL), std::span<std::byte>();
  const bool writes = flags == kOsViewAll || (flags & kOsViewWrite) != 0;
  void* const view = mmap(nullptr, size, writes ? PROT_READ | PROT_WRITE : PROT_READ, MAP_SHARED,
                          file, static_cast<off_t>(offset));
  if (view == MAP_FAILED) return FailWith(), std::span<std::byte>();
  return {static_cast<std::byte*>(view), size};
}

int os_shmdt(std::span<std::byte> view) {
  return munmap(view.data(), view.size()) == 0 ? 0 : Fail();
}

int os_shmctl(int file, int command, size_t* size) {
  if (command == kOsViewClose) return os_file_close(file);
  if (command != kOsViewStatus) return 0;
  const auto view = os_shmat(file, 0, SizeOf(file), kOsViewAll);
  if (view.empty()) return EINVAL;
  const size_t page = os_page_size();
  *size = (view.size() + page - 1) / page * page;
  return os_shmdt(view);
}

}  // namespace pelmo::platform
