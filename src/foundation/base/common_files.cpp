#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "base/common.h"
#include "base/folder_tree.h"
#include "base/log.h"
#include "codec/digest.h"
#include "platform/disk_sync.h"
#include "platform/error.h"
#include "platform/text.h"

namespace pelmo::Common {
namespace {

using platform::File;
using platform::FileInfo;
using platform::LastError;

constexpr std::string_view kSeparators = "\\/";
// The names of unfinished copies, with a GUID in between. They differ from those of
// `platform::Replacement`: other processes may delete such files when nobody has them open, and a
// finished copy waits closed until several are synced together.
constexpr std::string_view kCopyBegin = ".~", kCopyEnd = ".copy";

std::string_view NameOfPath(std::string_view path) {
  return path.substr(path.find_last_of(kSeparators) + 1);
}

bool Fail(uint32_t error) {
  platform::SetLastError(error);
  return false;
}

bool IsLink(const FileInfo& entry) { return (entry.attributes & platform::kAttributeLink) != 0; }

/// A name with a separator in it would be read as a path, and could lead anywhere.
bool CheckPlainName(const std::string& name) {
  return name.find_first_of(kSeparators) == name.npos || Fail(platform::kInvalidParameter);
}

/// A part of a path, looked for as the path itself.
PathText PartOf(const PathText& path, std::string part) {
  return path.is_as_spelt() ? PathText::AsSpelt(part) : PathText(part);
}

/// Creates a folder whose parent exists. True also when another thread has created it meanwhile.
bool MakeFolder(const PathText& path) {
  if (platform::CreateFolder(path)) return true;
  const uint32_t error = LastError();
  return (error == platform::kAlreadyExists && platform::DirectoryExists(path)) || Fail(error);
}

/// "*" and "?" as in a shell, without regard to ASCII case.
bool MatchesPattern(std::string_view name, std::string_view pattern) {
  size_t n = 0, p = 0, star = pattern.npos, star_end = 0;
  while (n < name.size()) {
    const char wanted = p < pattern.size() ? pattern[p] : '\0';
    if (wanted == '*') {
      star = p++;
      star_end = n;
    } else if (wanted == '?' || platform::LowerAscii(wanted) == platform::LowerAscii(name[n])) {
      ++p;
      ++n;
    } else if (star != pattern.npos) {  // let the last "*" take one more
      p = star + 1;
      n = ++star_end;
    } else {
      return false;
    }
  }
  return pattern.find_first_not_of('*', p) == pattern.npos;
}

struct CopyStep {
  std::string from, to;
  FileInfo info;
};

/// What in a folder fits the pattern, with all that is in it. The whole plan is made before the
/// first copy: a target inside the source does not grow for ever.
bool PlanCopy(const std::string& from, std::string_view pattern, const std::string& to,
              std::vector<CopyStep>* plan) {
  const auto is_wanted = [&](const std::string& path, const FileInfo&) {
    return path.find('/') != path.npos || MatchesPattern(path, pattern);
  };
  const FolderTree tree = ReadFolderTree(from, {.wants = is_wanted});
  if (tree.error != 0) return Fail(tree.error);
  for (const TreeEntry& entry : tree.entries) {
    plan->push_back({from + '\\' + entry.path, PlaceOfFile(to, entry.path).utf8(), entry.info});
  }
  return true;
}

bool CopyBytes(File* from, File* to) {
  constexpr size_t kPiece = 1 << 20;
  const auto buffer = std::make_unique_for_overwrite<std::byte[]>(kPiece);
  while (const auto count = from->Read({buffer.get(), kPiece})) {
    if (*count == 0) return true;
    if (!to->Write({buffer.get(), *count})) return false;
  }
  return false;
}

/// Writes copies under temporary names, and gives them their own names after they have been synced:
/// so an old target stays until the new file is complete, even if the power fails. Several files
/// are synced together, which takes less time than one after the other.
class Copies {
 public:
  bool Add(const PathText& source, const PathText& target, const FileInfo& info);
  /// Must be called after the last `Add`.
  bool TakePlaces();

 private:
  struct Copy {
    PathText part, place;
  };
  std::vector<Copy> waiting_;
  uint64_t size_ = 0;
};

bool Copies::Add(const PathText& source, const PathText& target, const FileInfo& info) {
  constexpr size_t kMostFiles = 16;
  constexpr uint64_t kMostBytes = 64 << 20;
  std::string guid;
  GetGuidString(&guid);
  const PathText part =
      PartOf(target, GetPathDirectory(target.utf8()).append(kCopyBegin) + guid.append(kCopyEnd));
  auto from = File::Open(source, platform::Access::kRead, platform::Share::kAll,
                         platform::Disposition::kOpenExisting);
  if (!from) return false;
  auto to = File::Open(part, platform::Access::kWrite, platform::Share::kRead,
                       platform::Disposition::kCreateNew);
  if (!to) return false;
  const bool written = CopyBytes(&*from, &*to);
  if (!to->Close() || !written || !platform::SetFileWriteTime(part, info.write_time)) {
    const platform::KeepLastError keep;
    platform::DeleteFile(part);
    return false;
  }
  waiting_.push_back({part, target});
  size_ += info.size;
  return (waiting_.size() < kMostFiles && size_ < kMostBytes) || TakePlaces();
}

bool Copies::TakePlaces() {
  const std::vector<Copy> copies = std::exchange(waiting_, {});
  size_ = 0;
  std::vector<PathText> parts, places;
  for (const Copy& copy : copies) {
    parts.push_back(copy.part);
    places.push_back(copy.place);
  }
  const auto take_place = [](const Copy& c) { return platform::MoveFile(c.part, c.place); };
  if (platform::SyncToDisk(parts) && std::ranges::all_of(copies, take_place)) {
    return platform::SyncNamesOf(places);
  }
  const platform::KeepLastError keep;
  for (const PathText& part : parts) platform::DeleteFile(part);
  return false;
}

bool CopyMatches(const std::string& from, const std::string& to) {
  const std::string_view pattern = NameOfPath(from);
  std::vector<CopyStep> plan;
  if (!PlanCopy(GetFolderOfPath(from), pattern, platform::SystemPath(to), &plan)) return false;
  if (plan.empty() && pattern != "*") return Fail(platform::kFileNotFound);
  Copies copies;
  const bool are_made = std::ranges::all_of(plan, [&](const CopyStep& step) {
    const PathText target = PathText::AsSpelt(step.to);  // "Data" and "data" stay two
    return step.info.is_folder() ? MakeFolder(target) : copies.Add(step.from, target, step.info);
  });
  const uint32_t error = LastError();
  return copies.TakePlaces() &&
         (are_made || Fail(error));  // also those that were made before a failure
}

bool DeleteEntry(const std::string& path, const FileInfo& entry, bool remove_folder,
                 bool go_on_after_errors) {
  const bool is_plain = CheckPlainName(entry.name);
  if (is_plain && entry.is_folder() && !IsLink(entry)) {
    return DeleteDirAndFile(path, remove_folder, go_on_after_errors);
  }
  return (is_plain && platform::DeleteFile(path)) ||
         ORVA_FAIL(false, "[Common][DeleteDirAndFile]Del file {} failed with {}", path,
                   LastError());
}

}  // namespace

bool CreateDirectoryRecursively(const PathText& folder) {
  const std::string& path = folder.utf8();
  if (path.empty()) return false;
  if (const auto info = platform::GetFileInfo(folder)) {
    return info->is_folder() ||
           ORVA_FAIL(false,
                     "[Common][CreateDirectoryRecursively]Could not create directory {}, already "
                     "exist item with attr {:X}",
                     path, info->attributes);
  }
  PathText part = folder;
  bool made = MakeFolder(part);  // mostly only the last level is missing
  if (!made && LastError() != platform::kNameTooLong) {
    const bool has_drive = path.size() > 1 && path[1] == ':';
    size_t end = has_drive ? 2 : 0;
    do {
      end = std::min(path.find_first_of(kSeparators, end + 1), path.size());
      part = PartOf(folder, path.substr(0, end));
      made = platform::DirectoryExists(part) || MakeFolder(part);
    } while (made && end < path.size());
  }
  return made ||
         ORVA_FAIL(false,
                   "[Common][CreateDirectoryRecursively]Could not create directory {} with last "
                   "error {}",
                   part.utf8(), LastError());
}

bool CreateParentFolder(const PathText& file) {
  const std::string folder = GetFolderOfPath(file.utf8());
  const bool is_in_root = folder.empty() && !file.utf8().empty() && IsPathSeparator(file.utf8()[0]);
  return is_in_root || CreateDirectoryRecursively(PartOf(file, folder));
}

bool CopyFile(const PathText& from, const PathText& to) {
  const auto info = platform::GetFileInfo(from);
  if (!info) return false;
  if (info->is_folder()) return Fail(platform::kAccessDenied);
  Copies copy;
  return copy.Add(from, to, *info) && copy.TakePlaces();
}

bool MoveFile(const PathText& from, const PathText& to) {
  if (!CreateParentFolder(to)) return false;
  if (platform::MoveFile(from, to)) return true;
  return platform::LastError() == platform::kNotSameDevice && CopyFile(from, to) &&
         platform::DeleteFile(from);
}

bool IsUnfinishedCopy(std::string_view name) {
  constexpr size_t kGuidSize = 36;
  return name.size() == kCopyBegin.size() + kGuidSize + kCopyEnd.size() &&
         name.starts_with(kCopyBegin) && name.ends_with(kCopyEnd);
}

bool CopyDir(const PathText& from, const PathText& to) {
  if (!platform::PathExists(to) && !CreateDirectoryRecursively(to)) {
    return ORVA_FAIL(false, "[Common][CopyDir]Create dir failed");
  }
  return CopyMatches(from.utf8(), to.utf8()) ||
         ORVA_FAIL(false, "[Common][CopyDir]Copy dir {} to {} failed with {}", from.utf8(),
                   to.utf8(), LastError());
}

bool DeleteDirAndFile(const PathText& folder, bool remove_folder, bool go_on_after_errors) {
  std::string path = folder.utf8();
  if (!path.empty() && IsPathSeparator(path.back())) path.pop_back();
  if (path.empty()) return false;
  const auto info = platform::GetFileInfo(path);
  if (!info) {
    ORVA_LOG(kTrace, "[Common][DeleteDirAndFile]Del dir {} not exsit", path);
    return true;
  }
  if (remove_folder && IsLink(*info)) return platform::DeleteFile(path);
  const auto entries = platform::ListFolder(path);
  for (const FileInfo& entry : entries.value_or(std::vector<FileInfo>())) {
    const bool gone =
        DeleteEntry(path + '\\' + entry.name, entry, remove_folder, go_on_after_errors);
    if (!gone && !go_on_after_errors) return false;
  }
  return (entries && (!remove_folder || platform::RemoveFolder(path))) ||
         ORVA_FAIL(false, "[Common][DeleteDirAndFile]Del dir {} failed with {}", path, LastError());
}

std::string ReadFileToString(const PathText& path) {
  return platform::ReadWholeFile(path).value_or("");
}

bool ReadFileW(const PathText& path, std::string* content) {
  auto bytes = platform::ReadWholeFile(path);
  if (bytes) *content = *std::move(bytes);
  return bytes.has_value();
}

bool QueryFileSize(const PathText& path, uint64_t* size) {
  const auto info = platform::GetFileInfo(path);
  if (!size || !info || info->is_folder() || platform::CheckReadable(path) != 0) return false;
  *size = info->size;
  return true;
}

uint64_t GetFileSize(const PathText& path) {
  uint64_t size = 0;
  QueryFileSize(path, &size);
  return size;
}

bool GenerateMd5Filename(const std::string& path, std::string* name) {
  std::u16string wide;
  if (!TryUtf8ToWide(path, &wide) || wide.empty()) {
    return ORVA_FAIL(false, "[Common][GenerateMd5Filename]invalid utf8 path");
  }
  if (const uint32_t error = platform::CheckReadable(path)) {
    return ORVA_FAIL(false, "[Common][GenerateMd5Filename]file no read access {}", error);
  }
  std::string md5 = Md5HexOfFile(path);
  if (md5.empty()) return ORVA_FAIL(false, "[Common][GenerateMd5Filename]can not get md5");
  const std::string_view file_name = NameOfPath(path);
  const size_t dot = file_name.rfind('.');
  if (dot < file_name.size() - 1) md5 += file_name.substr(dot);
  *name = std::move(md5);
  return true;
}

}  // namespace pelmo::Common
