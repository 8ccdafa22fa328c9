// Files and folders.
//
// Paths are texts with "\" or "/" between names, with or without a drive letter: "C:\a\b",
// "\a\b" and "/a//b" are one place. A name that does not exist as it is spelt is looked for
// without regard to the case of A to Z, which takes a look through its folder. Functions that hand
// out a path write "\".
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace pelmo::platform {

/// A path in either width, as callers have it at hand.
class PathText {
 public:
  PathText(std::string_view utf8) : utf8_(utf8) {}
  PathText(const std::string& utf8) : utf8_(utf8) {}
  PathText(const char* utf8) : utf8_(utf8) {}
  PathText(std::u16string_view wide);
  PathText(const std::u16string& wide) : PathText(std::u16string_view(wide)) {}
  PathText(const char16_t* wide) : PathText(std::u16string_view(wide)) {}
  /// A path whose names are spelt as on the disk: no other spelling is looked for.
  static PathText AsSpelt(const PathText& path);

  const std::string& utf8() const { return utf8_; }
  bool is_as_spelt() const { return is_as_spelt_; }

 private:
  std::string utf8_;
  bool is_as_spelt_ = false;
};

/// Speeds up an operation that makes many files: while this object exists, its thread reads each
/// folder once, and not once for each missing name. Names that other threads and processes add
/// meanwhile are found in their exact spelling only.
class KnownNames {
 public:
  KnownNames();
  ~KnownNames();
  KnownNames(const KnownNames&) = delete;
  KnownNames& operator=(const KnownNames&) = delete;

 private:
  const bool is_outermost_;
};

/// The path as the system wants it: "/" between names, existing names in their true spelling.
std::string SystemPath(const PathText& path);
/// The same for a file that is to be made under exactly the name that was asked for: an existing
/// file whose name differs in letter case is another one. Only the folder may be spelt in any way.
std::string SystemPathOfNew(const PathText& path);
/// The opposite of `SystemPath`: a path with "\" between names.
std::string PortablePath(std::string_view system_path);
/// Where a path leads behind all links. What is missing stays as it was asked for.
std::string RealPath(const PathText& path);
/// The target of a link, which may be another link. Empty (last error) when the path is no link.
std::string LinkTarget(const PathText& link);

/// Whether the system allows a path of this length, and names as long as those in it.
bool IsPathPossible(const PathText& path);

enum class Access { kRead, kWrite, kReadWrite };

/// What others may do while the file is open. With `kRead` there are many readers or one
/// writer, over all processes and handles; an open that would break this fails with
/// `kSharingViolation`. With `kAll` the file may be shared at will, but not deleted. `kSameUser` is
/// `kRead` for processes of this user alone, also where others may write into the folder: a new
/// file has no rights for them, and an old one is refused when it is a link or somebody else's.
enum class Share { kRead, kAll, kSameUser };

enum class Disposition {
  kCreateNew,     // fails when the file exists
  kCreateAlways,  // empties an existing file
  kOpenExisting,
  kOpenAlways,  // creates a missing file
};

class File {
 public:
  File() = default;
  File(File&& other) noexcept;
  File& operator=(File&& other) noexcept;
  ~File();

  static std::optional<File> Open(const PathText& path, Access access, Share share,
                                  Disposition disposition);

  /// Bytes read; fewer than asked for at the end of the file. Nothing on an error.
  std::optional<size_t> Read(std::span<std::byte> buffer);
  /// Reads at `offset`, and leaves the file's position as it is.
  std::optional<size_t> ReadAt(uint64_t offset, std::span<std::byte> buffer) const;
  bool Write(std::span<const std::byte> bytes);
  bool Write(std::string_view text) { return Write(std::as_bytes(std::span(text))); }
  bool WriteAt(uint64_t offset, std::span<const std::byte> bytes);

  void Seek(uint64_t offset) { position_ = offset; }  // beyond the end is allowed
  uint64_t Position() const { return position_; }
  std::optional<uint64_t> Size() const;
  /// How many more bytes fit on the file's disk. Some file systems don't tell: the answer is the
  /// largest number then.
  uint64_t FreeRoom() const;
  bool Truncate(uint64_t size);
  /// Sets the time of this very file, even when another file has its name by now.
  bool SetWriteTime(int64_t write_time);
  /// Makes sure that the bytes are on the medium.
  bool Sync();
  /// False when the system reports a late error.
  bool Close();

  bool is_open() const { return descriptor_ >= 0; }
  /// Whether both are open on one and the same file, however their paths read.
  bool IsSameFile(const PathText& path) const;
  /// The size, as long as the file has a name: nothing when it was deleted or replaced.
  std::optional<uint64_t> NamedSize() const;

 private:
  int descriptor_ = -1;
  uint64_t position_ = 0;
};

/// The whole of a file, or nothing (last error) when it is missing, cannot be read, or is
/// larger than `limit` (`kMoreData`). Others may have it open in any way, also to write.
std::optional<std::string> ReadWholeFile(const PathText& path, uint64_t limit = UINT32_MAX);
/// Replaces a file in one step: readers see the old bytes or the new ones, never a mixture, and
/// every change has a later write time. A process that has the old file open keeps the old bytes.
bool ReplaceFile(const PathText& path, std::string_view bytes);

/// Attribute bits as file lists and formats carry them.
inline constexpr uint32_t kAttributeReadOnly = 0x1;
inline constexpr uint32_t kAttributeFolder = 0x10;
inline constexpr uint32_t kAttributeNormal = 0x80;
inline constexpr uint32_t kAttributeLink = 0x400;  // beside what the link leads to

struct FileInfo {
  std::string name;  // without its folder
  uint32_t attributes = 0;
  uint64_t size = 0;
  int64_t write_time = 0;  // 100 ns units since 1601-01-01 UTC
  int64_t create_time = 0;
  bool is_special = false;  // a socket, a pipe or a device: it has no content to copy

  bool is_folder() const { return (attributes & kAttributeFolder) != 0; }
};

std::optional<FileInfo> GetFileInfo(const PathText& path);
/// Sets or clears "read only"; the other bits have no counterpart and are accepted.
bool SetFileAttributes(const PathText& path, uint32_t attributes);
bool SetFileWriteTime(const PathText& path, int64_t write_time);

bool FileExists(const PathText& path);  // a file, not a folder
bool DirectoryExists(const PathText& path);
bool PathExists(const PathText& path);  // either
/// 0 when the file can be read, `kFileNotFound` when it or its folder is missing, else the error.
uint32_t CheckReadable(const PathText& path);

/// Entries of one folder, without "." and "..", in no order.
std::optional<std::vector<FileInfo>> ListFolder(const PathText& path);

bool CreateFolder(const PathText& path);         // one level; an existing one is `kAlreadyExists`
bool CreatePrivateFolder(const PathText& path);  // only this user gets in
bool RemoveFolder(const PathText& path);         // empty folders only
/// A file that somebody has open through `File` stays: `kSharingViolation`. Of a link only the link
/// goes, whatever it leads to.
bool DeleteFile(const PathText& path);
/// Replaces an existing target. A process that has the old target open keeps it.
bool MoveFile(const PathText& from, const PathText& to);

std::string CurrentFolder();  // empty (last error) when it is gone

/// What stands below a "[section]" of an INI file: "key = value". Keys are found in any case.
struct IniSection {
  std::string* Find(std::string_view key);  // null when there is none

  std::string name;
  std::vector<std::pair<std::string, std::string>> values;
};

/// All sections in their order. Nothing (last error) when the file cannot be read.
std::optional<std::vector<IniSection>> ReadIniFile(const PathText& path);
/// One value of such a file; names without regard to case.
std::optional<std::string> ReadIniText(const PathText& path, std::string_view section,
                                       std::string_view key);
/// The system's path of a file that a value names; empty without a value. A relative one begins at
/// the folder of the INI file.
std::string ReadIniPath(const PathText& path, std::string_view section, std::string_view key);
/// A value as a number: its leading decimal digits, with a sign, else `fallback`. What is out of
/// range becomes the nearest number.
int32_t IniInt(std::string_view value, int32_t fallback);

}  // namespace pelmo::platform
