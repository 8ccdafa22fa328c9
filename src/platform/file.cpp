#include "platform/file.h"

#include <dirent.h>
#include <fcntl.h>
#include <strings.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <memory>
#include <utility>

#include "platform/error.h"
#include "platform/text.h"

namespace pelmo::platform {
namespace {

constexpr int64_t kUnixEpoch = 116444736000000000;  // in 100 ns units since 1601

bool Fail(int error = errno) {
  SetLastError(ErrorFromErrno(error));
  return false;
}

bool Check(int result) { return result == 0 || Fail(); }

/// Tells a missing folder on the way from a missing file.
bool FailAt(const std::string& path, int error = errno) {
  size_t end = path.rfind('/');
  if (error == ENOENT && end != path.npos && end > 0 &&
      access(path.substr(0, end).c_str(), F_OK) != 0) {
    error = ENOTDIR;
  }
  return Fail(error);
}

std::optional<struct stat> Stat(const std::string& system_path) {
  struct stat status;
  if (stat(system_path.c_str(), &status) == 0) return status;
  FailAt(system_path);
  return std::nullopt;
}

bool IsLink(const std::string& system_path) {
  struct stat status;
  return lstat(system_path.c_str(), &status) == 0 && S_ISLNK(status.st_mode);
}

bool SameFile(const struct stat& a, const struct stat& b) {
  return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

struct CloseFolder {
  void operator()(DIR* folder) const { closedir(folder); }
};
using Folder = std::unique_ptr<DIR, CloseFolder>;

/// "\" and "/" are alike, doubled ones count once, and a drive is the root.
std::string PlainPath(std::string_view text) {
  bool drive =
      text.size() > 1 && text[1] == ':' && std::isalpha(static_cast<unsigned char>(text[0]));
  if (drive) text.remove_prefix(2);
  std::string path;
  path.reserve(text.size());
  for (char c : text) {
    if (c == '\\') c = '/';
    if (c != '/' || path.empty() || path.back() != '/') path.push_back(c);
  }
  if (drive && path.empty()) return "/";
  if (path.size() > 1 && path.back() == '/') path.pop_back();
  return path;
}

/// An entry of the folder whose name differs from `name` in letter case only.
std::optional<std::string> FindOtherSpelling(const std::string& folder, const std::string& name) {
  Folder entries(opendir(folder.empty() ? "." : folder.c_str()));
  if (!entries) return std::nullopt;
  while (const dirent* entry = readdir(entries.get())) {
    if (strcasecmp(entry->d_name, name.c_str()) == 0) return entry->d_name;
  }
  return std::nullopt;
}

FileInfo ToFileInfo(std::string name, const struct stat& status) {
  auto time = [](const timespec& t) {
    return kUnixEpoch + t.tv_sec * 10'000'000LL + t.tv_nsec / 100;
  };
  FileInfo info{.name = std::move(name),
                .size = static_cast<uint64_t>(status.st_size),
                .write_time = time(status.st_mtim),
                .create_time = time(status.st_ctim),
                .access_time = time(status.st_atim)};
  if (S_ISDIR(status.st_mode)) {
    info.attributes |= kAttributeFolder;
    info.size = 0;
  }
  if ((status.st_mode & S_IWUSR) == 0) info.attributes |= kAttributeReadOnly;
  if (info.attributes == 0) info.attributes = kAttributeNormal;
  return info;
}

std::string BaseName(const std::string& path) { return path.substr(path.rfind('/') + 1); }

int Lock(int descriptor, int operation) {
  int result;
  do {
    result = flock(descriptor, operation);
  } while (result != 0 && errno == EINTR);
  bool unsupported = result != 0 && (errno == ENOLCK || errno == EOPNOTSUPP);
  return unsupported ? 0 : result;
}

/// A descriptor of a regular file that holds its lock and still has its name; -1 with `errno`.
int OpenLocked(const std::string& path, int flags, bool exclusive) {
  for (;;) {
    int descriptor = open(path.c_str(), flags | O_CLOEXEC | O_NONBLOCK, 0666);
    if (descriptor < 0) return -1;

    struct stat opened;
    int error = 0;
    if (fstat(descriptor, &opened) != 0) {
      error = errno;
    } else if (!S_ISREG(opened.st_mode)) {
      error = EACCES;
    } else if (Lock(descriptor, (exclusive ? LOCK_EX : LOCK_SH) | LOCK_NB) != 0) {
      error = errno;
    }
    if (error != 0) {
      close(descriptor);
      errno = error;
      return -1;
    }
    struct stat named;
    if (stat(path.c_str(), &named) == 0 && SameFile(opened, named)) return descriptor;
    close(descriptor);  // removed or replaced before the lock was there
  }
}

}  // namespace

PathText::PathText(std::u16string_view wide) : utf8_(ToUtf8(wide)) {}

std::string SystemPath(const PathText& text) {
  KeepLastError keep;
  std::string path = PlainPath(text.utf8());
  if (path.empty() || access(path.c_str(), F_OK) == 0) return path;

  if (path.size() >= PATH_MAX) return path;

  // Most of a path is there as it is spelt: look for the first name that is not.
  size_t end = path.size();
  do {
    end = path.rfind('/', end - 1);
  } while (end != path.npos && end > 0 && access(path.substr(0, end).c_str(), F_OK) != 0);
  size_t at = end == path.npos ? 0 : end + 1;

  std::string found = path.substr(0, at);
  while (at < path.size()) {
    end = std::min(path.find('/', at), path.size());
    std::optional<std::string> name = FindOtherSpelling(found, path.substr(at, end - at));
    if (!name) return found + path.substr(at);
    found += *name;
    if (end < path.size()) found += '/';
    at = end + 1;
  }
  return found;
}

std::string PortablePath(std::string_view system_path) {
  std::string path(system_path);
  for (char& c : path) {
    if (c == '/') c = '\\';
  }
  return path;
}

File::File(File&& other) noexcept { *this = std::move(other); }

File& File::operator=(File&& other) noexcept {
  std::swap(descriptor_, other.descriptor_);
  std::swap(position_, other.position_);
  return *this;
}

File::~File() {
  if (is_open()) close(descriptor_);
}

std::optional<File> File::Open(const PathText& path, Access access, Share share,
                               Disposition disposition) {
  int flags = access == Access::kRead ? O_RDONLY : access == Access::kWrite ? O_WRONLY : O_RDWR;
  if (disposition == Disposition::kCreateNew) flags |= O_CREAT | O_EXCL;
  if (disposition == Disposition::kCreateAlways || disposition == Disposition::kOpenAlways) {
    flags |= O_CREAT;
  }

  File file;
  std::string system_path = SystemPath(path);
  bool exclusive = share == Share::kRead && access != Access::kRead;
  file.descriptor_ = OpenLocked(system_path, flags, exclusive);
  if (!file.is_open()) {
    FailAt(system_path);
    return std::nullopt;
  }
  // Emptied only now that nobody else can be reading it.
  if (disposition == Disposition::kCreateAlways && !file.Truncate(0)) return std::nullopt;
  return file;
}

std::optional<size_t> File::Read(std::span<std::byte> buffer) {
  std::optional<size_t> size = ReadAt(position_, buffer);
  if (size) position_ += *size;
  return size;
}

std::optional<size_t> File::ReadAt(uint64_t offset, std::span<std::byte> buffer) const {
  size_t done = 0;
  while (done < buffer.size()) {
    ssize_t size = pread(descriptor_, buffer.data() + done, buffer.size() - done,
                         static_cast<off_t>(offset + done));
    if (size == 0) break;
    if (size > 0) {
      done += static_cast<size_t>(size);
    } else if (errno != EINTR) {
      Fail();
      return std::nullopt;
    }
  }
  return done;
}

bool File::Write(std::span<const std::byte> bytes) {
  if (!WriteAt(position_, bytes)) return false;
  position_ += bytes.size();
  return true;
}

bool File::WriteAt(uint64_t offset, std::span<const std::byte> bytes) {
  while (!bytes.empty()) {
    ssize_t size = pwrite(descriptor_, bytes.data(), bytes.size(), static_cast<off_t>(offset));
    if (size < 0 && errno != EINTR) return Fail();
    if (size > 0) {
      bytes = bytes.subspan(static_cast<size_t>(size));
      offset += static_cast<uint64_t>(size);
    }
  }
  return true;
}

bool File::Seek(uint64_t offset) {
  if (offset > INT64_MAX) return Fail(EINVAL);
  position_ = offset;
  return true;
}

std::optional<uint64_t> File::Size() const {
  struct stat status;
  if (fstat(descriptor_, &status) == 0) return static_cast<uint64_t>(status.st_size);
  Fail();
  return std::nullopt;
}

bool File::Truncate(uint64_t size) {
  return Check(ftruncate(descriptor_, static_cast<off_t>(size)));
}
bool File::Sync() { return Check(fdatasync(descriptor_)); }
bool File::Close() { return Check(close(std::exchange(descriptor_, -1))); }

bool File::IsSameFile(const PathText& path) const {
  KeepLastError keep;
  struct stat own;
  std::optional<struct stat> other = Stat(SystemPath(path));
  return other && fstat(descriptor_, &own) == 0 && SameFile(own, *other);
}

std::optional<std::string> ReadWholeFile(const PathText& path, uint64_t limit) {
  std::string system_path = SystemPath(path);
  int descriptor = open(system_path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  if (descriptor < 0) {
    FailAt(system_path);
    return std::nullopt;
  }
  std::unique_ptr<FILE, int (*)(FILE*)> stream(fdopen(descriptor, "rb"), fclose);
  struct stat status;
  if (fstat(descriptor, &status) != 0 || !S_ISREG(status.st_mode)) {
    Fail(EACCES);
    return std::nullopt;
  }
  std::string content;
  char buffer[65536];
  while (size_t size = fread(buffer, 1, sizeof buffer, stream.get())) {
    content.append(buffer, size);
    if (content.size() > limit) {
      Fail(EINVAL);
      return std::nullopt;
    }
  }
  if (ferror(stream.get()) != 0) {
    Fail(EIO);
    return std::nullopt;
  }
  return content;
}

bool ReplaceFile(const PathText& path, std::string_view bytes) {
  static std::atomic<uint32_t> counter = 0;
  std::string target = SystemPath(path);
  std::string beside = target + "." + std::to_string(getpid()) + "." + std::to_string(++counter);
  std::optional<File> file =
      File::Open(beside, Access::kWrite, Share::kRead, Disposition::kCreateNew);
  if (!file) return false;
  if (file->Write(bytes) && file->Sync() && file->Close() &&
      Check(rename(beside.c_str(), target.c_str()))) {
    return true;
  }
  unlink(beside.c_str());
  return false;
}

FileMapping::FileMapping(FileMapping&& other) noexcept { *this = std::move(other); }

FileMapping& FileMapping::operator=(FileMapping&& other) noexcept {
  std::swap(bytes_, other.bytes_);
  return *this;
}

FileMapping::~FileMapping() {
  if (!bytes_.empty()) munmap(bytes_.data(), bytes_.size());
}

std::optional<FileMapping> FileMapping::Map(File& file, size_t size) {
  int error = posix_fallocate(file.descriptor_, 0, static_cast<off_t>(size));
  void* memory = MAP_FAILED;
  if (error == 0) {
    memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file.descriptor_, 0);
    error = errno;
  }
  if (memory == MAP_FAILED) {
    Fail(error);
    return std::nullopt;
  }
  FileMapping mapping;
  mapping.bytes_ = {static_cast<std::byte*>(memory), size};
  return mapping;
}

std::optional<FileMapping> FileMapping::Anonymous(size_t size) {
  void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) {
    Fail();
    return std::nullopt;
  }
  FileMapping mapping;
  mapping.bytes_ = {static_cast<std::byte*>(memory), size};
  return mapping;
}

std::optional<FileInfo> GetFileInfo(const PathText& path) {
  std::string system_path = SystemPath(path);
  std::optional<struct stat> status = Stat(system_path);
  if (!status) return std::nullopt;
  FileInfo info = ToFileInfo(BaseName(system_path), *status);
  if (IsLink(system_path)) info.attributes |= kAttributeLink;
  return info;
}

bool SetFileAttributes(const PathText& path, uint32_t attributes) {
  std::string system_path = SystemPath(path);
  std::optional<struct stat> status = Stat(system_path);
  if (!status) return false;
  mode_t mode = status->st_mode & 07777;
  mode = (attributes & kAttributeReadOnly) != 0 ? mode & ~0222u : mode | S_IWUSR;
  return mode == (status->st_mode & 07777) || Check(chmod(system_path.c_str(), mode));
}

bool SetFileWriteTime(const PathText& path, int64_t write_time) {
  int64_t since_1970 = write_time - kUnixEpoch;
  timespec times[2] = {{0, UTIME_OMIT}, {since_1970 / 10'000'000, since_1970 % 10'000'000 * 100}};
  return Check(utimensat(AT_FDCWD, SystemPath(path).c_str(), times, 0));
}

bool FileExists(const PathText& path) {
  KeepLastError keep;
  std::optional<struct stat> status = Stat(SystemPath(path));
  return status && !S_ISDIR(status->st_mode);
}

bool FolderExists(const PathText& path) {
  KeepLastError keep;
  std::optional<struct stat> status = Stat(SystemPath(path));
  return status && S_ISDIR(status->st_mode);
}

bool PathExists(const PathText& path) {
  KeepLastError keep;
  return Stat(SystemPath(path)).has_value();
}

uint32_t CheckReadable(const PathText& path) {
  return access(SystemPath(path).c_str(), R_OK) == 0 ? kNoError : ErrorFromErrno(errno);
}

std::optional<std::vector<FileInfo>> ListFolder(const PathText& path) {
  Folder folder(opendir(SystemPath(path).c_str()));
  if (!folder) {
    Fail(errno == ENOENT ? ENOTDIR : errno);
    return std::nullopt;
  }
  std::vector<FileInfo> entries;
  for (;;) {
    errno = 0;
    const dirent* entry = readdir(folder.get());
    if (entry == nullptr) break;
    std::string name = entry->d_name;
    struct stat status;
    if (name == "." || name == "..") continue;
    if (fstatat(dirfd(folder.get()), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) != 0) continue;
    bool link = S_ISLNK(status.st_mode);
    if (link) fstatat(dirfd(folder.get()), entry->d_name, &status, 0);
    entries.push_back(ToFileInfo(std::move(name), status));
    if (link) entries.back().attributes |= kAttributeLink;
  }
  if (errno != 0) {
    Fail();
    return std::nullopt;
  }
  return entries;
}

bool CreateFolder(const PathText& path) {
  std::string system_path = SystemPath(path);
  return mkdir(system_path.c_str(), 0777) == 0 || FailAt(system_path);
}
bool RemoveFolder(const PathText& path) { return Check(rmdir(SystemPath(path).c_str())); }

bool DeleteFile(const PathText& path) {
  std::string system_path = SystemPath(path);
  struct stat status;
  if (lstat(system_path.c_str(), &status) != 0) return FailAt(system_path);
  if (S_ISDIR(status.st_mode)) return Fail(EISDIR);
  if (S_ISLNK(status.st_mode)) return Check(unlink(system_path.c_str()));
  int descriptor = open(system_path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  bool held = descriptor >= 0 && Lock(descriptor, LOCK_EX | LOCK_NB) != 0;
  bool deleted = held ? Fail(EBUSY) : Check(unlink(system_path.c_str()));
  if (descriptor >= 0) close(descriptor);
  return deleted;
}

bool MoveFile(const PathText& from, const PathText& to) {
  return Check(rename(SystemPath(from).c_str(), SystemPath(to).c_str()));
}

std::string CurrentFolder() {
  std::unique_ptr<char, decltype(&free)> folder(getcwd(nullptr, 0), free);
  return folder ? PortablePath(folder.get()) : "\\";
}

std::string TemporaryFolder() {
  const char* folder = std::getenv("TMPDIR");
  return PortablePath(folder != nullptr && *folder != 0 ? folder : "/tmp");
}

}  // namespace pelmo::platform
