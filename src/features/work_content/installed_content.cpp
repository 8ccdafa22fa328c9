#include "work_content/installed_content.h"

#include <algorithm>
#include <ranges>
#include <set>
#include <vector>

#include "base/common.h"
#include "base/folder_tree.h"
#include "base/log.h"
#include "platform/disk_sync.h"
#include "platform/error.h"
#include "tasks/stop.h"
#include "work_content/content_scan.h"
#include "work_content/local_content.h"

namespace pelmo {
namespace {

std::string GetNewDescPath(const SpaceWorkLocalPaths& formal) {
  return formal.desc_file + "_orvanew";
}

FolderTree ReadContent(const std::string& folder) {
  return ReadFolderTree(platform::PathText::AsSpelt(folder));
}

/// Behind a link there may also be files that have nothing to do with this work.
bool BelongsToWork(const TreeEntry& entry, const ContentFiles& installed) {
  return !entry.is_linked || HasFilesAt(installed, entry.path);
}

/// Syncs all folders of the content, so that new and deleted names outlive a power cut.
bool SyncFolders(const SpaceWorkLocalPaths& formal) {
  if (!Common::DirectoryExists(formal.content_dir)) return true;
  const ContentFiles installed = GetInstalledFiles(formal);
  std::vector<platform::PathText> folders = {formal.content_dir};
  for (const TreeEntry& entry : ReadContent(formal.content_dir).entries) {
    if (entry.info.is_folder() && BelongsToWork(entry, installed)) {
      folders.push_back(ContentPath(formal.content_dir, entry.path));
    }
  }
  return platform::SyncToDisk(folders) ||
         ORVA_FAIL(false, "[SpaceWork][ReplaceNormally]cannot sync folders in {}, code={}",
                   formal.content_dir, platform::LastError());
}

bool IsFolderLink(const TreeEntry& entry) {
  return entry.info.is_folder() && (entry.info.attributes & platform::kAttributeLink) != 0;
}

bool MakeRoomFor(const std::string& folder, const std::string& file_path) {
  for (size_t end = file_path.find('/', 1); end != file_path.npos;
       end = file_path.find('/', end + 1)) {
    const std::string parent = file_path.substr(0, end);
    const platform::PathText place = ContentPath(folder, parent);
    const bool is_in_the_way = Common::FileExists(place) || IsInnerLink(folder, parent);
    if (is_in_the_way && !platform::DeleteFile(place)) return false;
  }
  const platform::PathText file = ContentPath(folder, file_path);
  if (Common::DirectoryExists(file) && !Common::DeleteDirAndFile(file, true, true)) {
    return ORVA_FAIL(false,
                     "[SpaceWork][ReplaceNormally]delete same name dir {} failed with code={}",
                     file.utf8(), platform::LastError());
  }
  return Common::CreateParentFolder(file);
}

/// Gives the fetched files the time of the new description, so that whatever the game writes after
/// they have been moved has another one. Then syncs them, since another program may have downloaded
/// them without doing so. A missing file isn't reported here, but when it is moved.
bool SyncFetched(const WorkPaths& paths, const ContentFiles& files) {
  const auto desc = platform::GetFileInfo(GetNewDescPath(paths.formal));
  std::vector<platform::PathText> fetched;
  for (const auto& [path, entry] : files) {
    fetched.push_back(ContentPath(paths.temp.content_dir, path));
    if (desc) platform::SetFileWriteTime(fetched.back(), desc->write_time);
  }
  return platform::SyncToDisk(fetched) || platform::LastError() == platform::kFileNotFound ||
         ORVA_FAIL(false, "[SpaceWork][ReplaceNormally]cannot sync files in {}, code={}",
                   paths.temp.content_dir, platform::LastError());
}

bool MoveContent(const WorkPaths& paths, const ContentFiles& files) {
  if (!SyncFetched(paths, files)) return false;
  const platform::KnownNames names;
  for (const auto& [path, entry] : files) {
    const platform::PathText from = ContentPath(paths.temp.content_dir, path);
    const bool has_room = MakeRoomFor(paths.formal.content_dir, path);
    const platform::PathText to = PlaceOfFile(paths.formal.content_dir, path);
    if (has_room && IsWrittenMeanwhile(paths.formal, path)) continue;
    if (!has_room || !Common::MoveFile(from, to)) {
      return ORVA_FAIL(false,
                       "[SpaceWork][ReplaceNormally]file replace failed src={},dst={},code={}",
                       from.utf8(), to.utf8(), platform::LastError());
    }
  }
  return true;
}

/// Whether the game may write into the content while it is replaced.
bool IsInGamesFolder(const SpaceWorkLocalPaths& formal) {
  return !formal.content_dir.starts_with(formal.folder) &&
         Common::DirectoryExists(GetContentBackupPath(formal));
}

/// Whether all files of a version have been moved to their places. In the game's own folder, only
/// those that are still as in the backup can be missing: the game may have changed, renamed or
/// deleted the others since.
bool IsComplete(const SpaceWorkLocalPaths& formal, ContentFiles files) {
  if (IsInGamesFolder(formal)) {
    std::erase_if(files, [&](const auto& file) {
      const auto before = platform::GetFileInfo(GetContentBackupPath(formal) + file.first);
      const auto now = platform::GetFileInfo(ContentPath(formal.content_dir, file.first));
      return !before || !now || !IsSameTime(before->write_time, now->write_time);
    });
  }
  return CheckLocalContent(files, formal.content_dir);
}

bool ReplacePreview(const WorkPaths& paths) {
  const SpaceWorkLocalPaths &temp = paths.temp, &formal = paths.formal;
  if (temp.preview_file.empty() || formal.preview_dir.empty()) return true;
  return (Common::DeleteDirAndFile(formal.preview_dir, true, true) &&
          Common::CopyDir(temp.preview_file + "*", formal.preview_dir)) ||
         ORVA_FAIL(false, "[SpaceWork][ReplaceNormally]replace preview failed");
}

/// Also syncs the files: if a power cut took their times or contents, they would count as changed,
/// and could replace good ones in the cloud.
void SetTimesOfFiles(const ContentDescription& description, const SpaceWorkLocalPaths& formal,
                     const std::string& desc_file) {
  const auto info = platform::GetFileInfo(desc_file);
  if (!info) return;
  std::vector<platform::PathText> dated;
  for (const auto& [path, entry] : description.files) {
    const platform::PathText place = ContentPath(formal.content_dir, path);
    auto file = platform::File::Open(place, platform::Access::kRead, platform::Share::kAll,
                                     platform::Disposition::kOpenExisting);
    const auto now = platform::GetFileInfo(place);
    if (!file || !now || now->write_time == info->write_time) continue;
    // Files that the game has written meanwhile keep their times, so that they count as changed.
    const bool has_changed =
        entry.write_time != 0 ? !IsStillSameFile(entry) : IsWrittenMeanwhile(formal, path);
    if (has_changed) continue;
    if (!file->SetWriteTime(info->write_time)) {
      ORVA_LOG(kTrace, "[SpaceWork][RewriteFormalContent]SetFileTime failed {}",
               platform::LastError());
    }
    dated.push_back(place);
  }
  platform::SyncToDisk(dated);
}

/// Gives a description a time that no other file gets at the same moment, since the system's clock
/// goes in steps of milliseconds. Otherwise a save that the game writes then would count as a file
/// of the version. The time must not go back: after the clock was set back, `ReplaceFile` has made
/// it only a little later than that of the old description, and readers notice changes by it.
bool MakeTimeUnique(const std::string& path) {
  const auto info = platform::GetFileInfo(path);
  return info && platform::SetFileWriteTime(path, info->write_time + 1) &&
         platform::SyncToDisk({path});
}

bool WriteDescription(const std::string& path, const ContentDescription& description) {
  return (Common::CreateParentFolder(path) &&
          platform::ReplaceFile(path, DescToText(description)) && MakeTimeUnique(path)) ||
         ORVA_FAIL(false, "[SpaceWork][RewriteFormalContent]WriteFile file {} failed with {}", path,
                   platform::LastError());
}

/// Whether unlisted files are deleted. Unlisted saves may be newer than the version, and stay
/// unless the player has chosen an older version.
bool DeletesUnlisted(const ContentDescription& description, bool is_save) {
  return !is_save || description.is_history_version;
}

/// Gives a file exactly the spelling of `path`. A disk that ignores case keeps the old spelling
/// when a file is replaced. On such a disk a file can't be renamed to its own name, so this takes
/// two steps.
bool Respell(const platform::PathText& path) {
  std::string name;
  Common::GetGuidString(&name);
  const auto aside = platform::PathText::AsSpelt(path.utf8() + name);
  return (platform::MoveFile(path, aside) && platform::MoveFile(aside, path)) ||
         ORVA_FAIL(false, "[SpaceWork][CleanInvalidFormalFiles]respell {} failed with {}",
                   path.utf8(), platform::LastError());
}

/// Gives files and their folders the spelling of the description. Otherwise a listed file could
/// count as an unlisted one, and be deleted.
bool SpellAsListed(const std::string& content, const ContentFiles& files) {
  std::set<std::string> names;
  for (TreeEntry& entry : ReadContent(content).entries) names.insert(std::move(entry.path));
  for (const auto& [file, entry] : files) {
    if (names.contains(file) || !Common::FileExists(ContentPath(content, file))) continue;
    for (size_t end = 0; end != file.npos;) {
      end = file.find('/', end + 1);
      const std::string path = file.substr(0, end);
      if (names.insert(path).second && !Respell(ContentPath(content, path))) return false;
    }
  }
  return true;
}

bool DeleteUnlisted(const platform::PathText& file) {
  if (!platform::DeleteFile(file)) {
    return ORVA_FAIL(false, "[SpaceWork][CleanInvalidFormalFiles]delete {} failed with {}",
                     file.utf8(), platform::LastError());
  }
  ORVA_LOG(kTrace, "[SpaceWork][CleanInvalidFormalFiles]rm {}", file.utf8());
  return true;
}

/// Deletes saves that the new version does not list although the installed one does, unless the
/// game has changed them since: another machine has removed them.
bool DeleteRemovedSaves(const SpaceWorkLocalPaths& formal, const ContentDescription& description) {
  const auto desc = platform::GetFileInfo(formal.desc_file);
  ContentDescription installed;
  if (!desc || !ParseDescriptionJsonFile(formal.desc_file, &installed)) return true;
  const auto is_removed = [&](const TreeEntry& entry) {
    const auto old = installed.files.find(entry.path);
    return !entry.info.is_folder() && old != installed.files.end() &&
           entry.info.size == old->second.file_size &&
           IsSameTime(entry.info.write_time, desc->write_time) &&
           !IsListed(description.files, formal.content_dir, entry.path);
  };
  return SpellAsListed(formal.content_dir, description.files) &&
         std::ranges::all_of(ReadContent(formal.content_dir).entries, [&](const TreeEntry& entry) {
           return !is_removed(entry) || IsWrittenMeanwhile(formal, entry.path) ||
                  DeleteUnlisted(ContentPath(formal.content_dir, entry.path));
         });
}

/// Must be called when all files are in their places. Renaming the description makes the version
/// the installed one, even after a power cut: so the folders with its files are synced first.
bool Finish(const WorkPaths& paths, const ContentDescription& description, bool is_save) {
  const bool is_clean = DeletesUnlisted(description, is_save)
                            ? CleanInvalidFormalFiles(paths.formal, description)
                            : DeleteRemovedSaves(paths.formal, description);
  if (!is_clean) return false;
  const std::string new_desc = GetNewDescPath(paths.formal);
  SetTimesOfFiles(description, paths.formal, new_desc);
  return SyncFolders(paths.formal) && platform::MoveFile(new_desc, paths.formal.desc_file) &&
         platform::SyncToDisk({paths.formal.folder});
}

bool Replace(const ContentReplacement& replacement, bool is_save) {
  const WorkPaths& paths = replacement.paths;
  const std::string new_desc = GetNewDescPath(paths.formal);
  ORVA_LOG(kTrace, "[SpaceWork][ReplaceNormally]content dst = {}", paths.formal.content_dir);
  return WriteDescription(new_desc, replacement.description) &&
         platform::SyncToDisk({paths.formal.folder}) && MoveContent(paths, replacement.files) &&
         (!replacement.with_preview || ReplacePreview(paths)) &&
         Finish(paths, replacement.description, is_save);
}

/// Ends a failed replacement. A save is restored before the new description is deleted: if the
/// process is killed in between, the next run finds that description and starts again.
RestoreStatus GiveUp(const SpaceWorkLocalPaths& formal, bool is_save) {
  const RestoreStatus status = is_save ? RestoreContentFromBackup(formal) : kNoRestore;
  platform::DeleteFile(GetNewDescPath(formal));
  return status;
}

void RemoveEmptyFolder(const platform::PathText& folder) {
  const auto entries = platform::ListFolder(folder);
  if (!entries || !entries->empty()) return;
  if (platform::RemoveFolder(folder)) {
    ORVA_LOG(kTrace, "[SpaceWork][CleanInvalidFormalFiles]rmdir {}", folder.utf8());
  } else {
    ORVA_LOG(kError, "[SpaceWork][CleanInvalidFormalFiles]delete dir {} failed with {}",
             folder.utf8(), platform::LastError());
  }
}

}  // namespace

bool IsWrittenMeanwhile(const SpaceWorkLocalPaths& formal, const std::string& path) {
  if (!IsInGamesFolder(formal)) return false;
  // A copy has the time that its file had before the first one was copied.
  const auto before = platform::GetFileInfo(GetContentBackupPath(formal) + path);
  const auto desc = platform::GetFileInfo(GetNewDescPath(formal));
  // This comes last, since the caller may replace the file next.
  const auto now = platform::GetFileInfo(ContentPath(formal.content_dir, path));
  return now && !now->is_folder() && !(before && IsSameTime(before->write_time, now->write_time)) &&
         !(desc && IsSameTime(desc->write_time, now->write_time));
}

bool MakeRoomForFilesOf(const std::string& folder, const std::string& target) {
  return std::ranges::all_of(ReadContent(folder).entries, [&](const TreeEntry& entry) {
    return entry.info.is_folder() || MakeRoomFor(target, entry.path);
  });
}

ContentFiles GetInstalledFiles(const SpaceWorkLocalPaths& formal) {
  ContentDescription installed, replacement;
  ParseDescriptionJsonFile(formal.desc_file, &installed);
  ParseDescriptionJsonFile(GetNewDescPath(formal), &replacement);
  installed.files.merge(replacement.files);
  return std::move(installed.files);
}

std::string FindLinkInTheWay(const SpaceWorkLocalPaths& formal,
                             const ContentDescription& description) {
  ContentFiles files = GetInstalledFiles(formal);
  files.insert(description.files.begin(), description.files.end());
  if (std::string link = FindLostLink(files, formal.content_dir); !link.empty()) return link;
  const FolderTree tree = ReadContent(formal.content_dir);
  for (const std::string& link : tree.inner_links) {
    const bool can_go = IsInnerLink(formal.content_dir, link);
    if (!can_go && HasFilesAt(description.files, link)) return formal.content_dir + link;
  }
  for (const TreeEntry& entry : tree.entries) {
    if (IsFolderLink(entry) && description.files.contains(entry.path)) {
      return formal.content_dir + entry.path;
    }
  }
  return {};
}

bool FindDifferentFiles(const SpaceWorkLocalPaths& formal, const ContentFiles& files,
                        ContentFiles* different) {
  const std::string& content = formal.content_dir;
  CheckLocalContent(files, content, different);
  FolderTree tree = ReadContent(content);
  for (const TreeEntry& entry : tree.entries) {
    if (!entry.info.is_folder() && IsInnerLink(content, entry.path)) {
      tree.inner_links.push_back(entry.path);
    }
  }
  const std::string root = platform::RealPath(content) + '\\';
  const auto stays_right = [&](const auto& file) {
    std::string target = platform::RealPath(ContentPath(content, file.first));
    if (different->contains(file.first) || !target.starts_with(root)) return false;
    std::ranges::replace(target, '\\', '/');
    const auto other = files.find(target.substr(root.size()));
    return other != files.end() && other->second.md5 == file.second.md5 &&
           other->second.sha == file.second.sha;
  };
  for (const std::string& link : tree.inner_links) {
    ContentFiles linked;
    for (const auto& file : files) {
      if (file.first == link || file.first.starts_with(link + '/')) linked.insert(file);
    }
    if (!std::ranges::all_of(linked, stays_right)) different->merge(linked);
  }
  return different->empty();
}

bool ReplaceNormally(const ContentReplacement& replacement) {
  if (Replace(replacement, false)) return true;
  GiveUp(replacement.paths.formal, false);
  return false;
}

RestoreStatus ReplaceStrictly(const ContentReplacement& replacement, bool* replaced) {
  const SpaceWorkLocalPaths& formal = replacement.paths.formal;
  ORVA_LOG(kTrace, "[SpaceWork][ReplaceStrictly]Begin replace to {}", formal.content_dir);
  *replaced = false;
  if (!BuckupContent(formal)) return kNoRestore;  // nothing was touched
  *replaced = Replace(replacement, true);
  if (*replaced) {
    ORVA_LOG(kTrace, "[SpaceWork][ReplaceStrictly]Replace success!");
    return kNoRestore;
  }
  ORVA_LOG(kTrace, "[SpaceWork][ReplaceStrictly]Restore begin!");
  return GiveUp(formal, true);
}

bool CleanInvalidFormalFiles(const SpaceWorkLocalPaths& formal,
                             const ContentDescription& description) {
  const std::string& content = formal.content_dir;
  if (!Common::DirectoryExists(content)) {
    ORVA_LOG(kTrace, "[SpaceWork][CleanInvalidFormalFiles]{} is not a directory", content);
    return true;
  }
  if (!SpellAsListed(content, description.files)) return false;
  const std::vector<TreeEntry> entries = ReadContent(content).entries;
  const ContentFiles installed = GetInstalledFiles(formal);
  for (const TreeEntry& entry : entries) {
    const bool is_unlisted =
        !entry.info.is_folder() && !IsListed(description.files, content, entry.path);
    if (is_unlisted && BelongsToWork(entry, installed) && !IsWrittenMeanwhile(formal, entry.path) &&
        !DeleteUnlisted(ContentPath(content, entry.path))) {
      return false;
    }
  }
  for (const TreeEntry& entry : entries | std::views::reverse) {  // inner folders first
    if (entry.info.is_folder() && !IsFolderLink(entry) && BelongsToWork(entry, installed)) {
      RemoveEmptyFolder(ContentPath(content, entry.path));
    }
  }
  // The game's own folder is never removed, since the game may not be able to create it.
  if (content.starts_with(formal.folder)) RemoveEmptyFolder(content);
  return true;
}

void RewriteFormalContent(const SpaceWorkLocalPaths& formal,
                          const ContentDescription& description) {
  ORVA_LOG(kTrace, "[SpaceWork][RewriteFormalContent]called");
  WriteDescription(formal.desc_file, description);
  platform::SyncToDisk({formal.folder});  // a power cut must not bring back the old description
  SetTimesOfFiles(description, formal, formal.desc_file);
  ORVA_LOG(kTrace, "[SpaceWork][RewriteFormalContent]done");
}

void FinishReplacement(const WorkPaths& paths) {
  const std::string new_desc = GetNewDescPath(paths.formal);
  if (!Common::FileExists(new_desc) ||
      !FindLostLink(GetInstalledFiles(paths.formal), paths.formal.content_dir).empty()) {
    return;
  }
  ORVA_LOG(kNotice, "[SpaceWork][FinishReplacement]{}", new_desc);
  const bool is_save = Common::DirectoryExists(GetContentBackupPath(paths.formal));
  ContentDescription description;
  if (ParseDescriptionJsonFile(new_desc, &description)) {
    ContentFiles fetched;
    for (const auto& [path, entry] : description.files) {
      if (Common::FileExists(ContentPath(paths.temp.content_dir, path))) {
        fetched.emplace(path, entry);
      }
    }
    if (MoveContent(paths, fetched) && IsComplete(paths.formal, description.files) &&
        Finish(paths, description, is_save)) {
      return;
    }
  }
  if (IsStopping()) return;       // the check may be incomplete, so the next run repeats it
  GiveUp(paths.formal, is_save);  // the next run downloads the missing files
}

void FinishReplacementIfUnclaimed(OrvaSpaceWorkID work, const WorkPaths& paths) {
  if (!Common::FileExists(GetNewDescPath(paths.formal))) return;
  if (const auto claim = WorkClaim::TakeBriefly(work, paths.folder)) FinishReplacement(paths);
}

void ForgetReplacement(OrvaSpaceWorkID work, const WorkPaths& paths) {
  const std::string new_desc = GetNewDescPath(paths.formal);
  if (!Common::FileExists(new_desc)) return;
  if (const auto claim = WorkClaim::TakeBriefly(work, paths.folder)) platform::DeleteFile(new_desc);
}

}  // namespace pelmo
