/*
 * Compares files on disk with a description in two ways. `CheckLocalContent` hashes the listed
 * files, while `QuickCheckFormalContent` looks only at size and write time, and so depends on the
 * content files bearing the time of the description file. Neither notices files that aren't
 * listed; `HasOnlyListedFiles` covers those by walking the folder instead of the list.
 * `InstalledVersion` keeps the last parsed description and is the only part here with state,
 * guarded by its mutex.
 */
#include "work_content/local_content.h"

#include <algorithm>

#include "base/common.h"
#include "base/folder_tree.h"
#include "base/log.h"
#include "codec/digest.h"
#include "platform/error.h"
#include "platform/text.h"
#include "tasks/stop.h"

namespace pelmo {
namespace {

// An entry marked as empty is judged by size alone. Otherwise MD5 is preferred and SHA-1 used when
// there is none. An entry with neither can't be verified and counts as different.
bool IsContentFile(const ContentFileEntry& entry, const std::string& folder) {
  const platform::PathText path = ContentPath(folder, entry.file_path);
  if (entry.is_empty) {
    const auto info = platform::GetFileInfo(path);
    if (info && !info->is_folder() && info->size == 0) return true;
    ORVA_LOG(kTrace, "[SpaceWork][CheckLocalContent]{} is not empty file, need replace",
             path.utf8());
    return false;
  }
  const std::string& expected = !entry.md5.empty() ? entry.md5 : entry.sha;
  if (expected.empty()) {
    ORVA_LOG(kTrace, "[SpaceWork][CheckLocalContent]{} no md5 or sha", path.utf8());
    return false;
  }
  // The algorithm is chosen by the same test as `expected` above. Both must stay in step, or an
  // MD5 would be compared with a SHA-1. An empty digest is a mismatch.
  const std::string digest =
      !entry.md5.empty() ? Md5HexOfFile(path, LibraryStop()) : Sha1HexOfFile(path, LibraryStop());
  if (!digest.empty() && platform::SameName(digest, expected)) return true;
  ORVA_LOG(kTrace, "[SpaceWork][CheckLocalContent]{} {} not match {}", path.utf8(), digest,
           expected);
  return false;
}

bool IsInstalled(const ContentFileEntry& entry, const std::string& folder, int64_t write_time) {
  // An entry that is marked as empty and yet has a digest contradicts itself, so it is refused
  // before the disk is asked.
  if (entry.is_empty && (!entry.md5.empty() || !entry.sha.empty())) {
    ORVA_LOG(kTrace, "[SpaceWork][QuickCheckFormalContent]has illegal empty file {}",
             entry.file_path);
    return false;
  }
  const platform::PathText path = ContentPath(folder, entry.file_path);
  const auto info = platform::GetFileInfo(path);
  if (!info || info->is_folder()) {
    ORVA_LOG(kTrace, "[SpaceWork][QuickCheckFormalContent]no file attr");
    return false;
  }
  if (!IsSameTime(info->write_time, write_time)) {
    ORVA_LOG(kTrace, "[SpaceWork][QuickCheckFormalContent]modified_time_wrong {}", path.utf8());
    return false;
  }
  if (info->size != entry.file_size) {
    ORVA_LOG(kTrace, "[SpaceWork][QuickCheckFormalContent]size mismatch");
    return false;
  }
  return true;
}

}  // namespace

// Times count in units of 100 ns, so 100'000 are 10 ms. The smaller value is taken for the rounded
// one, which makes the order of the arguments irrelevant. 39'999'999 and 20'000'000 are the same,
// since 39'999'999 / 20'000'000 * 20'000'000 is 20'000'000; with 20'000'001 no unit fits.
bool IsSameTime(int64_t a, int64_t b) {
  const auto [rounded, exact] = std::minmax({a, b});
  return std::ranges::any_of(std::initializer_list<int64_t>{1, 100'000, 10'000'000, 20'000'000},
                             [=](int64_t unit) { return rounded == exact / unit * unit; });
}

bool IsListed(const ContentFiles& files, const std::string& folder, const std::string& path) {
  // The exact lookup comes first because the scan has to open files. A similar name isn't enough:
  // where a disk tells spellings apart, these can be two files, so the identity of the opened file
  // decides. A listed file that can't be opened gives no match.
  return files.contains(path) || std::ranges::any_of(files, [&](const auto& listed) {
           if (!platform::SameName(listed.first, path)) return false;
           const auto file =
               platform::File::Open(ContentPath(folder, listed.first), platform::Access::kRead,
                                    platform::Share::kAll, platform::Disposition::kOpenExisting);
           return file && file->IsSameFile(ContentPath(folder, path));
         });
}

// True for an empty list. `different` isn't cleared first, so whatever the caller left in it
// stays.
bool CheckLocalContent(const ContentFiles& files, const std::string& folder,
                       ContentFiles* different) {
  ORVA_LOG(kTrace, "[SpaceWork][CheckLocalContent]called");
  bool all_match = true;
  for (const auto& [path, entry] : files) {
    if (IsContentFile(entry, folder)) continue;
    if (different == nullptr) return false;
    different->emplace(path, entry);
    all_match = false;
  }
  if (all_match) ORVA_LOG(kTrace, "[SpaceWork][CheckLocalContent]all md5 checked matched");
  return all_match;
}

std::string FindLostLink(const ContentFiles& files, const std::string& folder) {
  for (const auto& [path, entry] : files) {
    if (Common::PathExists(ContentPath(folder, path))) continue;
    // For "a/b.txt" the parts are "", "a" and "a/b.txt", so the outermost lost link is the one
    // returned.
    for (size_t end = 0;; end = path.find('/', end + 1)) {  // from the folder itself
      const platform::PathText part = ContentPath(folder, path.substr(0, end));
      // `GetFileInfo` describes the link itself when its target is missing.
      const bool is_lost =
          !Common::PathExists(part) &&
          (platform::GetFileInfo(part) || platform::LastError() == platform::kAccessDenied);
      if (is_lost && !IsInnerLink(folder, path.substr(0, end))) return part.utf8();
      // Checked only after the full path was examined too. Without this exit, npos + 1 would wrap
      // to 0 and the walk would start again.
      if (end == path.npos) break;
    }
  }
  return {};
}

bool QuickCheckFormalContent(const ContentDescription& installed,
                             const SpaceWorkLocalPaths& formal) {
  ORVA_LOG(kTrace, "[SpaceWork][QuickCheckFormalContent]called");
  if (installed.not_loaded) {
    ORVA_LOG(kTrace, "[SpaceWork][QuickCheckFormalContent]no formal desc");
    return false;
  }
  if (installed.is_history_version || installed.files.empty()) return false;
  // The write time of the description is the reference for all content files, so writing the
  // description again without giving them its new time makes this check fail.
  const auto desc = platform::GetFileInfo(formal.desc_file);
  if (!desc) {
    ORVA_LOG(kTrace, "[SpaceWork][QuickCheckFormalContent]no desc attr");
    return false;
  }
  for (const auto& [path, entry] : installed.files) {
    if (!IsInstalled(entry, formal.content_dir, desc->write_time)) return false;
  }
  // The preview only has to exist; neither its time nor its size is compared. An unknown preview
  // is no obstacle.
  if (!formal.preview_file.empty() && !Common::FileExists(formal.preview_file)) return false;
  ORVA_LOG(kTrace, "[SpaceWork][QuickCheckFormalContent]done");
  return true;
}

bool HasOnlyListedFiles(const ContentDescription& installed, const SpaceWorkLocalPaths& formal) {
  const FolderTree tree = ReadFolderTree(platform::PathText::AsSpelt(formal.content_dir));
  // Folders are skipped, so an empty folder left behind doesn't count as a change.
  const auto unlisted = std::ranges::find_if(tree.entries, [&](const TreeEntry& entry) {
    return !entry.info.is_folder() && !IsListed(installed.files, formal.content_dir, entry.path);
  });
  return unlisted == tree.entries.end() ||
         ORVA_FAIL(false, "[SpaceWork][IsLocalContentNotChanged]file invalid {}", unlisted->path);
}

std::shared_ptr<const ContentDescription> InstalledVersion::Read(const std::string& desc_file) {
  // Taken before the file is parsed: if the file changes in between, the remembered time and size
  // are the old ones, and the next call can notice the difference.
  const auto info = platform::GetFileInfo(desc_file);
  std::lock_guard lock(lock_);
  if (!info) return nullptr;
  if (desc_file != desc_file_ || info->write_time != write_time_ || info->size != size_) {
    // Each reading fills a new object, so callers that still hold the earlier description keep it
    // unchanged. A failed parse is remembered as null together with time and size, and isn't
    // repeated until the path or one of these differs.
    auto description = std::make_shared<ContentDescription>();
    description_ = ParseDescriptionJsonFile(desc_file, description.get()) ? description : nullptr;
    desc_file_ = desc_file;
    write_time_ = info->write_time;
    size_ = info->size;
  }
  return description_;
}

}  // namespace pelmo
