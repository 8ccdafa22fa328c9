#include "platform/named_memory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <thread>

#include "platform/clock.h"
#include "platform/error.h"
#include "platform/file_descriptor.h"
#include "platform/process.h"

namespace pelmo::platform {
namespace {

constexpr uint64_t kPatience = 2'000;  // ms

/// Empty (last error) when it is no name.
std::string PathOf(std::string_view name) {
  if (name.empty() || name.find('\0') != name.npos) {
    FailWith(EINVAL);
    return {};
  }
  std::string file = Scope() + "." + std::to_string(CurrentUserId()) + "." + std::string(name);
  std::ranges::replace_if(
      file, [](char c) { return c == '\\' || c == '/'; }, '_');
  return "/dev/shm/" + file;
}

/// Anybody can put a file there.
bool IsOwnFile(const Descriptor& file) {
  struct stat status;
  return fstat(file.get(), &status) == 0 && S_ISREG(status.st_mode) &&
         status.st_uid == CurrentUserId();
}

/// Waits a moment for somebody who is about to remove or to fill the file. False when that takes
/// too long.
bool WaitForOther(uint64_t start) {
  if (TickCount() - start > kPatience) {
    SetLastError(kSharingViolation);
    return false;
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
  return true;
}

/// The file with its shared lock while others hold it. Not open and `kFileNotFound` when nobody
/// does, and then it is gone.
Descriptor Join(const std::string& path) {
  for (const uint64_t start = TickCount();;) {
    Descriptor file = OpenDescriptor(path, O_RDWR | O_NOFOLLOW);
    if (!file) {
      FailWith();
      return file;
    }
    if (!IsOwnFile(file)) {
      FailWith(EACCES);
      return Descriptor();
    }
    if (TryLock(file.get(), LOCK_EX)) {  // nobody is left
      if (IsFileAt(file.get(), path)) unlink(path.c_str());
    } else if (TryLock(file.get(), LOCK_SH)) {
      if (IsFileAt(file.get(), path)) return file;
    } else if (!WaitForOther(start)) {
      return Descriptor();
    }
  }
}

/// A new file that gets its name only when it is complete and locked, so that nobody can take it
/// for one that was left behind. Not open and `kAlreadyExists` when somebody else was faster.
Descriptor Publish(const std::string& path, size_t size) {
  Descriptor file = OpenDescriptor("/dev/shm", O_TMPFILE | O_RDWR, 0600);
  const std::string link = "/proc/self/fd/" + std::to_string(file.get());
  int error = 0;
  if (!file || fchmod(file.get(), 0600) != 0) {
    error = errno;
  } else {
    error = posix_fallocate(file.get(), 0, static_cast<off_t>(size));
  }
  if (error == 0 &&
      (!TryLock(file.get(), LOCK_SH) ||
       linkat(AT_FDCWD, link.c_str(), AT_FDCWD, path.c_str(), AT_SYMLINK_FOLLOW) != 0)) {
    error = errno;
  }
  if (error == 0) return file;
  FailWith(error);
  return Descriptor();
}

}  // namespace

class NamedMemory::Impl {
 public:
  Impl(std::string path, Descriptor file, bool existed)
      : path_(std::move(path)), file_(std::move(file)), existed_(existed) {}

  ~Impl() {
    if (!bytes_.empty()) munmap(bytes_.data(), bytes_.size());
    if (TryLock(file_.get(), LOCK_EX) && IsFileAt(file_.get(), path_)) unlink(path_.c_str());
    UnlockAndClose(file_.Release());
  }

  /// With size 0 all that is there.
  bool Map(size_t size) {
    struct stat status;
    if (fstat(file_.get(), &status) != 0) return FailWith();
    const auto there = static_cast<size_t>(status.st_size);
    if (size > there || there == 0) return FailWith(EACCES);
    if (size == 0) size = there;
    void* const memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file_.get(), 0);
    if (memory == MAP_FAILED) return FailWith();
    bytes_ = {static_cast<std::byte*>(memory), size};
    return true;
  }

  std::span<std::byte> bytes() const { return bytes_; }
  bool existed() const { return existed_; }

 private:
  const std::string path_;
  Descriptor file_;
  const bool existed_;
  std::span<std::byte> bytes_;
};

std::unique_ptr<NamedMemory> NamedMemory::Create(std::string_view name, size_t size) {
  const std::string path = PathOf(name);
  if (path.empty() || size == 0) {
    FailWith(EINVAL);
    return nullptr;
  }
  const uint32_t error_before = LastError();
  for (;;) {
    Descriptor file = Join(path);
    const bool existed = static_cast<bool>(file);
    if (!file && LastError() == kFileNotFound) file = Publish(path, size);
    if (!file && LastError() == kAlreadyExists) continue;
    if (!file) return nullptr;

    SetLastError(error_before);
    auto impl = std::make_unique<Impl>(path, std::move(file), existed);
    if (!impl->Map(size)) return nullptr;
    return std::unique_ptr<NamedMemory>(new NamedMemory(std::move(impl)));
  }
}

std::unique_ptr<NamedMemory> NamedMemory::Open(std::string_view name) {
  const std::string path = PathOf(name);
  Descriptor file = path.empty() ? Descriptor() : Join(path);
  if (!file) return nullptr;
  auto impl = std::make_unique<Impl>(path, std::move(file), true);
  if (!impl->Map(0)) return nullptr;
  return std::unique_ptr<NamedMemory>(new NamedMemory(std::move(impl)));
}

NamedMemory::NamedMemory(std::unique_ptr<Impl> impl) : impl_(std::move(impl)) {}
NamedMemory::~NamedMemory() = default;
std::span<std::byte> NamedMemory::bytes() const { return impl_->bytes(); }
bool NamedMemory::existed() const { return impl_->existed(); }

}  // namespace pelmo::platform
