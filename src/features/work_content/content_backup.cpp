/*
 * Keeps one copy of a work's content folder and of its description beside the originals, and
 * brings it back on demand. `BuckupContent` replaces the old copy and removes a new one that
 * stayed incomplete. `RestoreContentFromBackup` first checks the copy against its own description,
 * then clears the way, copies the files and last the description. Up to the end of the check
 * nothing in the content folder has changed.
 */
#include <algorithm>
#include <optional>

#include "base/common.h"
#include "base/folder_tree.h"
#include "base/log.h"
#include "platform/error.h"
#include "work_content/installed_content.h"

namespace pelmo {
namespace {

bool BackUp(const SpaceWorkLocalPaths& formal, const std::string& backup) {
  const std::string desc_backup = GetDescBackupPath(formal);
  if (!Common::CopyDir(formal.content_dir + "*", backup)) {
    return ORVA_FAIL(false, "[SpaceWork][BuckupContent]backup from {} to {} failed with {}",
                     formal.content_dir, backup, platform::LastError());
  }
  if (!Common::FileExists(formal.desc_file)) {  // there may be saves before the first version
    // A description left from an earlier backup would be checked against the new files, and
    // restored with them.
    platform::DeleteFile(desc_backup);
    return true;
  }
  return Common::CopyFile(formal.desc_file, desc_backup) ||
         ORVA_FAIL(false, "[SpaceWork][BuckupContent]backup from {} to {} failed with {}",
                   formal.desc_file, desc_backup, platform::LastError());
}

/// The total size of all files below a folder; nothing when there are no files.
std::optional<uint64_t> SizeOfFiles(const std::string& folder) {
  // Nothing and 0 differ: two empty files give 0, while a folder that holds only empty folders
  // gives nothing. Folders that can't be listed count as having no files.
  std::optional<uint64_t> size;
  const auto entries = platform::ListFolder(platform::PathText::AsSpelt(folder));
  for (const platform::FileInfo& entry : entries.value_or(std::vector<platform::FileInfo>())) {
    const auto more = entry.is_folder() ? SizeOfFiles(folder + entry.name + '/') : entry.size;
    if (more) size = size.value_or(0) + *more;
  }
  return size;
}

/// Checks whether the backup has all files of its description.
RestoreStatus CheckBackup(const SpaceWorkLocalPaths& formal, const std::string& backup) {
  // Nothing is not equal to 0, so a backup without any files passes this test.
  if (SizeOfFiles(backup) == 0) {  // a power cut may leave the names and lose the content
    return ORVA_FAIL(kBackupIncomplete,
                     "[SpaceWork][RestoreContentFromBackup]all files are empty in {}", backup);
  }
  const std::string desc_backup = GetDescBackupPath(formal);
  // Without a description there is no list to compare with, and the backup is taken as it is.
  if (!Common::FileExists(desc_backup)) return kRestored;
  ContentDescription description;
  if (!ParseDescriptionJsonFile(desc_backup, &description)) {
    return ORVA_FAIL(kBackupDescriptionInvalid,
                     "[SpaceWork][RestoreContentFromBackup]can not parse back desc");
  }
  ORVA_LOG(kTrace, "[SpaceWork][RestoreContentFromBackup]begin check backup is complete");
  // Only files that the description lists are looked for. Others in the backup, such as saves, are
  // no reason to refuse it.
  for (const auto& [path, entry] : description.files) {
    const platform::PathText file = backup + path;  // finds any spelling
    const uint32_t error = platform::CheckReadable(file);
    if (error == platform::kFileNotFound) {
      return ORVA_FAIL(kBackupIncomplete,
                       "[SpaceWork][RestoreContentFromBackup]can not find file {}", file.utf8());
    }
    if (error != 0) {
      return ORVA_FAIL(kBackupNotReadable,
                       "[SpaceWork][RestoreContentFromBackup]access file {} failed {}", file.utf8(),
                       error);
    }
  }
  ORVA_LOG(kTrace, "[SpaceWork][RestoreContentFromBackup]backup is valid");
  return kRestored;
}

bool CopyBack(const SpaceWorkLocalPaths& formal, const std::string& backup) {
  const FolderTree tree = ReadFolderTree(platform::PathText::AsSpelt(backup));
  // Stops at the first failure; what was copied until then stays. Folders are created for
  // themselves, so empty ones come back, too.
  return tree.error == 0 && std::ranges::all_of(tree.entries, [&](const TreeEntry& entry) {
           const platform::PathText place = PlaceOfFile(formal.content_dir, entry.path);
           if (entry.info.is_folder()) return Common::CreateDirectoryRecursively(place);
           // Files for which `IsWrittenMeanwhile` holds keep their present content and count as
           // done.
           return IsWrittenMeanwhile(formal, entry.path) ||
                  Common::CopyFile(ContentPath(backup, entry.path), place);
         });
}

}  // namespace

// `formal.folder` must end with a slash, as the name is simply appended. The result ends with one,
// too, which `CheckBackup` needs when it appends the paths of files.
std::string GetContentBackupPath(const SpaceWorkLocalPaths& formal) {
  return formal.folder + "content_orvaback/";
}
std::string GetDescBackupPath(const SpaceWorkLocalPaths& formal) {
  return formal.desc_file + "_orvaback";
}

bool BuckupContent(const SpaceWorkLocalPaths& formal) {
  ORVA_LOG(kTrace, "[SpaceWork][BuckupContent]called");
  // Nothing to back up is a success. An older backup stays in place then.
  if (!Common::PathExists(formal.content_dir)) {
    ORVA_LOG(kTrace, "[SpaceWork][BuckupContent]content {} not exist no need backup",
             formal.content_dir);
    return true;
  }
  const std::string backup = GetContentBackupPath(formal);
  // Emptied first: files that have since gone from the content would otherwise stay in the backup
  // and return with the next restore.
  if (!Common::DeleteDirAndFile(backup, true, true)) {
    return ORVA_FAIL(false,
                     "[SpaceWork][BuckupContent]backup already exist {} and delete failed with {}",
                     backup, platform::LastError());
  }
  if (!BackUp(formal, backup)) {
    // Half a backup must not stay, because a restore starts from the mere existence of the folder.
    // `BackUp` has already logged the error, so this call can't hide it.
    Common::DeleteDirAndFile(backup, true, true);
    return false;
  }
  ORVA_LOG(kTrace, "[SpaceWork][BuckupContent]backup to {} success", backup);
  return true;
}

RestoreStatus RestoreContentFromBackup(const SpaceWorkLocalPaths& formal) {
  ORVA_LOG(kTrace, "[SpaceWork][RestoreContentFromBackup]called");
  const std::string backup = GetContentBackupPath(formal);
  if (!Common::DirectoryExists(backup)) {
    return ORVA_FAIL(kNoBackup, "[SpaceWork][RestoreContentFromBackup]backup {} not exist", backup);
  }
  const RestoreStatus status = CheckBackup(formal, backup);
  if (status != kRestored) return status;
  // Must come before the copying: a file can't be written where a folder has its name.
  if (!MakeRoomForFilesOf(backup, formal.content_dir)) {
    return ORVA_FAIL(kFolderInTheWay,
                     "[SpaceWork][RestoreContentFromBackup]del same name dir failed with {}",
                     platform::LastError());
  }
  const std::string desc_backup = GetDescBackupPath(formal);
  // The backup's description must be restored, too: otherwise the old saves would count as the new
  // version.
  if (!CopyBack(formal, backup) ||
      (Common::FileExists(desc_backup) && !Common::CopyFile(desc_backup, formal.desc_file))) {
    // The description is copied only after all files, so when a file fails, the present
    // description stays. Files copied before the failure are not taken back.
    return ORVA_FAIL(kBackupNotCopied,
                     "[SpaceWork][RestoreContentFromBackup]restore backup {} to {} failed with {}",
                     backup, formal.content_dir, platform::LastError());
  }
  ORVA_LOG(kTrace, "[SpaceWork][RestoreContentFromBackup]success");
  return kRestored;
}

}  // namespace pelmo
