#include "platform/named_memory.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <optional>
#include <string>

#include "platform/error.h"
#include "platform/process.h"

namespace pelmo::platform {
namespace {

std::string MemoryPath(std::string_view name) {
  std::string file(name);
  std::replace_if(
      file.begin(), file.end(), [](char c) { return c == '\\' || c == '/'; }, '_');
  return "/dev/shm/" + Scope() + "." + std::to_string(CurrentUserId()) + "." + file;
}

int Lock(int descriptor, int operation) {
  int result;
  do {
    result = flock(descriptor, operation);
  } while (result != 0 && errno == EINTR);
  return result;
}

/// Whoever gets the exclusive lock knows that nobody is left.
bool IsAlone(int descriptor) { return Lock(descriptor, LOCK_EX | LOCK_NB) == 0; }

bool HasItsName(int descriptor, const std::string& path) {
  struct stat held, named;
  return fstat(descriptor, &held) == 0 && stat(path.c_str(), &named) == 0 &&
         held.st_dev == named.st_dev && held.st_ino == named.st_ino;
}

}  // namespace

class NamedMemory::Impl {
 public:
  static std::unique_ptr<Impl> Make(std::string_view name, std::optional<size_t> size);
  ~Impl();

  std::string path_;
  int descriptor_ = -1;
  std::span<std::byte> bytes_;
  bool existed_ = true;

 private:
  bool Hold(std::optional<size_t> size, bool* try_again);
  bool Map();
};

std::unique_ptr<NamedMemory::Impl> NamedMemory::Impl::Make(std::string_view name,
                                                           std::optional<size_t> size) {
  for (bool try_again = true; try_again;) {
    auto impl = std::make_unique<Impl>();
    impl->path_ = MemoryPath(name);
    int flags = O_RDWR | O_CLOEXEC | O_NOFOLLOW | (size ? O_CREAT : 0);
    impl->descriptor_ = open(impl->path_.c_str(), flags, 0600);
    if (impl->descriptor_ < 0) {
      SetLastError(ErrorFromErrno(errno));
      return nullptr;
    }
    if (impl->Hold(size, &try_again)) return impl;
  }
  return nullptr;
}

bool NamedMemory::Impl::Hold(std::optional<size_t> size, bool* try_again) {
  *try_again = false;
  if (IsAlone(descriptor_)) {
    if (!HasItsName(descriptor_, path_)) {
      *try_again = true;
      return false;
    }
    if (!size) {
      unlink(path_.c_str());
      SetLastError(kFileNotFound);
      return false;
    }
    existed_ = false;
    int error = ftruncate(descriptor_, 0) == 0
                    ? posix_fallocate(descriptor_, 0, static_cast<off_t>(*size))
                    : errno;
    if (error != 0) {
      unlink(path_.c_str());
      SetLastError(ErrorFromErrno(error));
      return false;
    }
  }
  if (Lock(descriptor_, LOCK_SH) != 0 || !HasItsName(descriptor_, path_)) {
    *try_again = true;
    return false;
  }
  return Map();
}

bool NamedMemory::Impl::Map() {
  struct stat status;
  void* memory = MAP_FAILED;
  if (fstat(descriptor_, &status) == 0 && status.st_size > 0) {
    memory = mmap(nullptr, static_cast<size_t>(status.st_size), PROT_READ | PROT_WRITE, MAP_SHARED,
                  descriptor_, 0);
  }
  if (memory == MAP_FAILED) {
    SetLastError(ErrorFromErrno(errno));
    return false;
  }
  bytes_ = {static_cast<std::byte*>(memory), static_cast<size_t>(status.st_size)};
  return true;
}

NamedMemory::Impl::~Impl() {
  if (!bytes_.empty()) munmap(bytes_.data(), bytes_.size());
  if (descriptor_ < 0) return;
  if (!bytes_.empty() && IsAlone(descriptor_) && HasItsName(descriptor_, path_)) {
    unlink(path_.c_str());
  }
  close(descriptor_);
}

std::unique_ptr<NamedMemory> NamedMemory::Create(std::string_view name, size_t size) {
  auto impl = Impl::Make(name, size);
  return impl ? std::unique_ptr<NamedMemory>(new NamedMemory(std::move(impl))) : nullptr;
}

std::unique_ptr<NamedMemory> NamedMemory::Open(std::string_view name) {
  auto impl = Impl::Make(name, std::nullopt);
  return impl ? std::unique_ptr<NamedMemory>(new NamedMemory(std::move(impl))) : nullptr;
}

NamedMemory::NamedMemory(std::unique_ptr<Impl> impl) : impl_(std::move(impl)) {}
NamedMemory::~NamedMemory() = default;
std::span<std::byte> NamedMemory::bytes() const { return impl_->bytes_; }
bool NamedMemory::existed() const { return impl_->existed_; }

}  // namespace pelmo::platform
