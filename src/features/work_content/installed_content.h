// Replaces the installed version by a fetched one, and keeps a backup of saves meanwhile.
//
// However a replacement ends, also when the process is killed, the folder holds the old version or
// the new one: the new description is named "description.json_orvanew" until everything else is
// done, and the next run that finds a file of this name completes the replacement.
//
// A player may have moved a part of the content to another disk and linked it. The links stay, and
// behind them only files of this work are replaced or deleted.
#pragma once

#include <cstdint>
#include <string>

#include "work_content/content_desc.h"
#include "work_content/work_claim.h"
#include "work_content/work_paths.h"

namespace pelmo {

/// What a run has fetched into the temp area, together with its description.
struct ContentReplacement {
  const WorkPaths& paths;
  const ContentDescription& description;
  const ContentFiles& files;  // the fetched ones; the others are installed already
  bool with_preview = false;
};

/// The result of restoring saves from their backup. The cloud storage reports these numbers.
enum RestoreStatus : uint32_t {
  kNoRestore = 0,  // not needed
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

/// Deletes what keeps the files of a folder from being copied into `target`: a name may stand for a
/// file in one version and for a folder in another.
bool MakeRoomForFilesOf(const std::string& folder, const std::string& target);

/// True also when there is nothing to back up.
bool BuckupContent(const SpaceWorkLocalPaths& formal);
RestoreStatus RestoreContentFromBackup(const SpaceWorkLocalPaths& formal);

/// Whether the game has written a save since the backup was made. It may do so in a folder of its
/// own, also after the process that replaces the saves was killed. Such files stay while the others
/// are replaced or restored, and keep their times, so that they count as changed.
bool IsWrittenMeanwhile(const SpaceWorkLocalPaths& formal, const std::string& path);

/// The files of the installed version, and of one whose installation was interrupted.
ContentFiles GetInstalledFiles(const SpaceWorkLocalPaths& formal);

/// Finds a link that keeps a version from replacing the installed one: files of one of them lie
/// behind the link and cannot be reached now, or the new version has something else in its place.
/// Returns its path, or nothing when there is no such link.
std::string FindLinkInTheWay(const SpaceWorkLocalPaths& formal,
                             const ContentDescription& description);

/// Adds the files of a version that have to be fetched to `different`, and returns whether there
/// are none. Files behind an inner link are among them when they would change or vanish together
/// with those that the link leads to. A file or folder of their own then replaces the link.
bool FindDifferentFiles(const SpaceWorkLocalPaths& formal, const ContentFiles& files,
                        ContentFiles* different);

// The caller of the following functions must have the claim for the work.

/// Replaces the files, and deletes those that the new version doesn't list. After a failure the old
/// description stays, so that the next run repairs the content.
bool ReplaceNormally(const ContentReplacement& replacement);
/// Replaces saves. Unlisted files are only deleted for an older version that the player has chosen,
/// or when the installed version lists them and they haven't changed. After a failure the backup is
/// restored.
RestoreStatus ReplaceStrictly(const ContentReplacement& replacement, bool* replaced);

/// Deletes what a version does not list. All of its files must be installed already.
bool CleanInvalidFormalFiles(const SpaceWorkLocalPaths& formal,
                             const ContentDescription& description);
/// Writes the description, and sets the times of all listed files to its time, by which
/// `QuickCheckFormalContent` recognises them.
void RewriteFormalContent(const SpaceWorkLocalPaths& formal, const ContentDescription& description);

/// Completes an interrupted replacement. Fast when there is none. Does nothing as long as a link to
/// some of the files leads nowhere.
void FinishReplacement(const WorkPaths& paths);
/// The same for a caller that only wants to know what is installed. When another run has the claim,
/// that run will complete the replacement, and until then the old version counts.
void FinishReplacementIfUnclaimed(OrvaSpaceWorkID work, const WorkPaths& paths);
/// Drops a replacement that was cut off, since the folder has other content now. The old version
/// counts again.
void ForgetReplacement(OrvaSpaceWorkID work, const WorkPaths& paths);

}  // namespace pelmo
