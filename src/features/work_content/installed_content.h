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

/// Deletes what keeps the files of a folder from being copied into `target`: a name may stand for a
/// file in one version and for a folder in another.
bool MakeRoomForFilesOf(const std::string& folder, const std::string& target);

/// True also when there is nothing to back up.
bool BuckupContent(const SpaceWorkLocalPaths& formal);
RestoreStatus RestoreContentFromBackup(const SpaceWorkLocalPaths& formal);

/// The files of the installed version, and those of one whose replacement was cut off.
ContentFiles GetInstalledFiles(const SpaceWorkLocalPaths& formal);

/// Finds a link that keeps a version from replacing the installed one: files of one of them lie
/// behind the link and cannot be reached now, or the new version has something else in its place.
/// Returns its path, or nothing when there is no such link.
std::string FindLinkInTheWay(const SpaceWorkLocalPaths& formal,
                             const ContentDescription& description);

// The caller of the following functions must have the claim for the work.

/// Files that the new version does not list are deleted. On failure the old description stays, and
/// the next run repairs the rest.
bool ReplaceNormally(const ContentReplacement& replacement);
/// For saves: files that are not listed stay, unless the version is a historic one, or the
/// installed one lists them and they are still the same. After a failure the backup is installed
/// again.
RestoreStatus ReplaceStrictly(const ContentReplacement& replacement, bool* replaced);

/// Deletes what a version does not list. All of its files must be installed already.
bool CleanInvalidFormalFiles(const SpaceWorkLocalPaths& formal,
                             const ContentDescription& description);
/// Writes the description, and gives its files the time of that file: so `QuickCheckFormalContent`
/// knows them again.
void RewriteFormalContent(const SpaceWorkLocalPaths& formal, const ContentDescription& description);

/// Completes a replacement that was cut off. Quick when there is none. Does nothing as long as a
/// link to some of the files leads nowhere.
void FinishReplacement(const WorkPaths& paths);
/// The same for a caller that only wants to know what is installed. When another run has the claim,
/// that run will complete the replacement, and until then the old version counts.
void FinishReplacementIfUnclaimed(OrvaSpaceWorkID work, const WorkPaths& paths);

}  // namespace pelmo
