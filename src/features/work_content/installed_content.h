// A fetched version takes the place of the installed one, and saves have a backup.
//
// However a replacement ends, also when the process is killed, the folder holds the old version or
// the new one: the new description waits as "description.json_orvanew" until all else is done, and
// whoever finds it there does the rest.
#pragma once

#include <cstdint>
#include <string>

#include "work_content/content_desc.h"
#include "work_content/work_claim.h"
#include "work_content/work_paths.h"

namespace pelmo {

/// What a run has fetched into the temp area, where its description lies too.
struct ContentReplacement {
  const WorkPaths& paths;
  const ContentDescription& description;
  const ContentFiles& files;  // that were fetched; the others are installed already
  bool with_preview = false;
};

/// How a save came back from its backup. The numbers reach the cloud storage.
enum RestoreStatus : uint32_t {
  kNoRestore = 0,  // there was no need
  kRestored = 1,
  kBackupNotTested = 2,
  kNoBackup = 3,
  kBackupDescriptionInvalid = 4,
  kBackupIncomplete = 5,
  kBackupNotReadable = 6,
  kFolderInTheWay = 7,
  kBackupNotCopied = 8,
};

std::string GetContentBackupPath(const SpaceWorkLocalPaths& formal);
std::string GetDescBackupPath(const SpaceWorkLocalPaths& formal);

/// Names may stand for a file in one version and for a folder in another: so that each file of a
/// folder can come into `target`, what is in its way there is deleted.
bool MakeRoomForFilesOf(const std::string& folder, const std::string& target);

/// True also when there is nothing to back up.
bool BuckupContent(const SpaceWorkLocalPaths& formal);
RestoreStatus RestoreContentFromBackup(const SpaceWorkLocalPaths& formal);

// The caller has the claim for the work.

/// Files that the new version does not list are deleted. On failure the old description stays, and
/// the next run repairs the rest.
bool ReplaceNormally(const ContentReplacement& replacement);
/// For saves: files that are not listed stay, unless the version is a historic one, or the
/// installed one lists them and they are still the same. After a failure the backup is installed
/// again.
RestoreStatus ReplaceStrictly(const ContentReplacement& replacement, bool* replaced);

/// For a version whose files are all installed already.
bool CleanInvalidFormalFiles(const SpaceWorkLocalPaths& formal,
                             const ContentDescription& description);
/// Writes the description, and gives its files the time of that file: so `QuickCheckFormalContent`
/// knows them again.
void RewriteFormalContent(const SpaceWorkLocalPaths& formal, const ContentDescription& description);

/// Does the rest of a replacement that was cut off. Quick when there is none.
void FinishReplacement(const WorkPaths& paths);
/// The same for those who only want to know what is installed: whoever has the claim now will do
/// it, and until then the old version counts.
void FinishReplacementIfUnclaimed(OrvaSpaceWorkID work, const WorkPaths& paths);

}  // namespace pelmo
