#include "platform/replacement.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cinttypes>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <functional>
#include <utility>

#include "platform/file_descriptor.h"
#include "platform/random.h"

namespace pelmo::platform {
namespace {

constexpr std::string_view kBegin = ".~", kEnd = ".tmp";

std::string FolderOf(const std::string& path) { return path.substr(0, path.rfind('/') + 1); }

std::string SixteenDigits(uint64_t number) {
  char digits[17];
  std::snprintf(digits, sizeof digits, "%016" PRIx64, number);
  return digits;
}

/// The first half of the names of all new files for `path`, the same in each process.
std::string BeginningFor(const std::string& path) {
  const std::string name = path.substr(path.rfind('/') + 1);
  return std::string(kBegin) + SixteenDigits(std::hash<std::string>()(name));
}

std::string NewNameBeside(const std::string& path) {
  uint64_t number = 0;
  std::memcpy(&number, NewGuid().data(), sizeof number);
  return FolderOf(path) + BeginningFor(path) + SixteenDigits(number).append(kEnd);
}

/// Gives the new file the rights of the old one, and a later time: programs that watch the time of
/// the last write then see every change, even two within one tick of the system's clock.
bool TakeOver(const char* path, const struct stat& old) {
  struct stat fresh;
  if (chmod(path, old.st_mode & 07777) != 0 || stat(path, &fresh) != 0) return false;
  const auto time = [](const timespec& t) { return std::pair(t.tv_sec, t.tv_nsec / 100); };
  if (time(fresh.st_mtim) > time(old.st_mtim)) return true;

  timespec next = old.st_mtim;
  next.tv_nsec += 100;
  if (next.tv_nsec >= 1'000'000'000) next = {next.tv_sec + 1, 0};
  const timespec times[2] = {{0, UTIME_OMIT}, next};
  return utimensat(AT_FDCWD, path, times, 0) == 0;
}

}  // namespace

bool IsReplacement(std::string_view name) {
  return name.size() == kBegin.size() + 32 + kEnd.size() && name.starts_with(kBegin) &&
         name.ends_with(kEnd);
}

void RemoveLeftReplacements(const PathText& place) {
  const std::string path = SystemPath(place), folder = FolderOf(path), begin = BeginningFor(path);
  std::error_code error;
  std::filesystem::directory_iterator entry(folder.empty() ? "." : folder, error);
  for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
    const std::string name = entry->path().filename();
    if (name.starts_with(begin) && IsReplacement(name)) {
      DeleteFile(PathText::AsSpelt(folder + name));
    }
  }
}

PathText PlaceBehindLinks(const PathText& path) {
  constexpr int kMostLinks = 40;  // more lead in circles
  PathText place = PathText::AsSpelt(SystemPathOfNew(path));
  struct stat status;
  const bool exists = stat(SystemPath(place).c_str(), &status) == 0;
  if (exists && !S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode)) return place;
  for (int links = 0; links < kMostLinks; ++links) {
    const std::string target = LinkTarget(place);
    if (target.empty()) break;
    place = PathText::AsSpelt(target);
  }
  return place;
}

Replacement::Replacement(const PathText& place)
    : place_(SystemPath(place)), path_(PathText::AsSpelt(PortablePath(NewNameBeside(place_)))) {}

Replacement::~Replacement() {
  if (!has_taken_place_) unlink(SystemPath(path_).c_str());
}

bool Replacement::TakePlace() {
  const std::string path = SystemPath(path_);
  struct stat old;
  const bool exists = lstat(place_.c_str(), &old) == 0, replaces = exists && S_ISREG(old.st_mode);
  if (exists && !replaces && !S_ISLNK(old.st_mode)) return FailWith(EACCES);
  has_taken_place_ =
      (!replaces || TakeOver(path.c_str(), old)) && rename(path.c_str(), place_.c_str()) == 0;
  return has_taken_place_ || FailWith();
}

bool ReplaceFile(const PathText& path, std::string_view bytes) {
  // `RealPath` doesn't find the nameless pipe behind a link such as /dev/stdout.
  struct stat old;
  if (stat(SystemPath(path).c_str(), &old) == 0 && !S_ISREG(old.st_mode)) return FailWith(EACCES);
  // A link stays, and the file behind it is replaced. A file that this user may not write is not
  // replaced either.
  const PathText place = PathText::AsSpelt(RealPath(path));
  if (access(SystemPath(place).c_str(), W_OK) != 0 && errno != ENOENT) return FailWith();
  Replacement replacement(place);
  auto file = File::Open(replacement.path(), Access::kWrite, Share::kRead, Disposition::kCreateNew);
  return file && file->Write(bytes) && file->Sync() && file->Close() && replacement.TakePlace();
}

}  // namespace pelmo::platform
