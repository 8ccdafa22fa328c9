#include "platform/shared_file.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <thread>

#include "platform/clock.h"
#include "platform/error.h"
#include "platform/file_descriptor.h"
#include "platform/process.h"
#include "platform/random.h"

namespace pelmo::platform {
namespace {

constexpr uint64_t kPatience = 2'000;  // ms

/// Whether the file belongs to this user: others may be able to put files into the same folder.
bool IsOwnFile(const Descriptor& file) {
  struct stat status;
  return fstat(file.get(), &status) == 0 && S_ISREG(status.st_mode) &&
         status.st_uid == CurrentUserId();
}

/// Waits a moment for another process. False when it has been waited for too long already.
bool WaitForOther(uint64_t start) {
  if (TickCount() - start > kPatience) {
    SetLastError(kSharingViolation);
    return false;
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
  return true;
}

bool IsEmpty(const Descriptor& file) {
  struct stat status;
  return fstat(file.get(), &status) == 0 && status.st_size == 0;
}

/// Opens the file and takes a shared lock on it. The descriptor is not open (last error) on
/// failure.
Descriptor Join(const std::string& path, bool delete_unused) {
  for (const uint64_t start = TickCount();;) {
    Descriptor file = OpenDescriptor(path, O_RDWR | O_NOFOLLOW);
    if (!file) {
      FailAt(path);
      return file;
    }
    if (!IsOwnFile(file)) {
      FailWith(EACCES);
      return Descriptor();
    }
    if (delete_unused && TryLock(file.get(), LOCK_EX)) {
      if (IsFileAt(file.get(), path)) unlink(path.c_str());
      continue;
    }
    // Programs that know nothing of `NewFile` create the file by its name, and lock and fill it
    // afterwards: an empty file belongs to such a program, which is about to do that.
    if (TryLock(file.get(), LOCK_SH) && !IsEmpty(file)) {
      if (IsFileAt(file.get(), path)) return file;
      continue;
    }
    file.Close();
    if (!WaitForOther(start)) return file;
  }
}

/// A file without a name. On file systems without such files it has a temporary name, which is
/// removed with this object.
struct NewFile {
  explicit NewFile(const std::string& folder)
      : file(OpenDescriptor(folder, O_TMPFILE | O_RDWR, 0600)) {
    if (file || (errno != EOPNOTSUPP && errno != EISDIR)) return;
    name = folder + "/.~";
    for (const uint8_t byte : NewGuid()) name += std::to_string(byte);
    file = OpenDescriptor(name, O_CREAT | O_EXCL | O_RDWR, 0600);
  }
  ~NewFile() {
    if (!name.empty()) unlink(name.c_str());
  }

  Descriptor file;
  std::string name;
};

bool IsOwnFolder(const std::string& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
         status.st_uid == CurrentUserId();
}

/// The folder that was made while another user had taken the first name. It counts also when that
/// name is free again. Empty when there is none.
std::string FindFurtherFolder(const std::string& parent, const std::string& prefix) {
  std::string found;
  for (const FileInfo& entry : ListFolder(parent).value_or(std::vector<FileInfo>())) {
    const std::string path = parent + "/" + entry.name;
    if (!entry.name.starts_with(prefix) || !IsOwnFolder(path)) continue;
    if (found.empty() || path < found) found = path;
  }
  return found;
}

}  // namespace

std::unique_ptr<SharedFile> SharedFile::Open(const PathText& path) {
  return Hold(Join(SystemPath(path), false).Release());
}

std::unique_ptr<SharedFile> SharedFile::OpenUsed(const PathText& path) {
  return Hold(Join(SystemPath(path), true).Release());
}

std::unique_ptr<SharedFile> SharedFile::Create(
    const PathText& path, size_t size, const std::function<void(std::span<std::byte>)>& fill) {
  const std::string system_path = SystemPath(path);
  NewFile fresh(system_path.substr(0, system_path.rfind('/')));
  const int descriptor = fresh.file.get();
  if (descriptor < 0 || fchmod(descriptor, 0600) != 0) {
    FailAt(system_path);
    return nullptr;
  }
  // A full disk is an error here, and would be a signal later.
  if (const int error = posix_fallocate(descriptor, 0, static_cast<off_t>(size))) {
    FailWith(error);
    return nullptr;
  }
  auto shared = Hold(fresh.file.Release());
  if (!shared) return nullptr;
  fill(shared->bytes());
  const std::string name =
      fresh.name.empty() ? "/proc/self/fd/" + std::to_string(descriptor) : fresh.name;
  if (TryLock(descriptor, LOCK_SH) &&
      linkat(AT_FDCWD, name.c_str(), AT_FDCWD, system_path.c_str(), AT_SYMLINK_FOLLOW) == 0) {
    return shared;
  }
  FailWith();
  return nullptr;
}

std::unique_ptr<SharedFile> SharedFile::Hold(int descriptor) {
  if (descriptor < 0) return nullptr;
  Descriptor file(descriptor);
  struct stat status;
  if (fstat(descriptor, &status) == 0) {
    const auto size = static_cast<size_t>(status.st_size);
    void* const memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor, 0);
    if (memory != MAP_FAILED) {
      return std::unique_ptr<SharedFile>(
          new SharedFile(file.Release(), {static_cast<std::byte*>(memory), size}));
    }
  }
  FailWith();
  return nullptr;
}

SharedFile::~SharedFile() {
  munmap(bytes_.data(), bytes_.size());
  UnlockAndClose(descriptor_);
}

std::string OwnFolder(const std::string& parent) {
  const std::string name = Scope() + "." + std::to_string(CurrentUserId());
  const std::string first = parent + "/" + name;
  if (IsOwnFolder(first)) return first;
  if (const std::string further = FindFurtherFolder(parent, name + "."); !further.empty()) {
    return further;
  }
  std::string path = first;
  for (int number = 1; mkdir(path.c_str(), 0700) != 0; ++number) {
    if (errno != EEXIST) return FailWith(), "";
    if (IsOwnFolder(path)) break;  // another process of this user was faster
    path = first + "." + std::to_string(number);
  }
  return path;
}

std::string SystemFolder() {
  if (const char* const folder = std::getenv("SystemRoot"); folder != nullptr && *folder != 0) {
    return folder;
  }
  return PortablePath(OwnFolder("/tmp"));
}

}  // namespace pelmo::platform
