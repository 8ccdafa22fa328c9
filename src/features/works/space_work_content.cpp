// Operations on a work's new content, and on the installed one.
#include <algorithm>
#include <utility>

#include "base/common.h"
#include "base/log.h"
#include "work_content/installed_content.h"
#include "works/space_work.h"

namespace pelmo {
namespace {

// Stages new content for the next upload and answers questions about the installed content. The
// setters check their input, bring paths into one form, and store them in `edits_` together with
// the mark `kContent`; nothing is uploaded here. The queries on the installed content take one
// snapshot of the paths, call `FinishReplacementIfUnclaimed` before they look at the disk, and
// then mostly read the description file through `installed_`. That order matters, because the
// replacement can change what the later steps find.
std::string WithBackslashes(std::string path) {
  std::ranges::replace(path, '/', '\\');
  return path;
}

}  // namespace

// Succeeds without checking that the folder exists or that anything is installed in it.
OrvaResult SpaceWork::GetWorkLocalFolder(OrvaBaseString* folder) {
  ORVA_LOG(kTrace, "[SpaceWork][GetWorkLocalFolder]called");
  if (folder == nullptr) {
    return ORVA_FAIL(kErrorInvalidParam, "[SpaceWork][GetWorkLocalFolder]input is NULL");
  }
  const WorkPaths paths = GetPaths();
  FinishReplacementIfUnclaimed(GetSpaceWorkID(), paths);
  *folder = paths.formal.content_dir;
  return kSuccess;
}

OrvaResult SpaceWork::SetContentFromFolder(const OrvaBaseString& folder) {
  ORVA_LOG(kTrace, "[SpaceWork][SetContentFromFolder]called {}", folder.text());
  if (folder.empty()) {
    return ORVA_FAIL(kErrorInvalidParam, "[SpaceWork][SetContentFromFolder]Path is empty");
  }
  std::string path(folder);
  // Drops one closing separator, so "C:/mod/" is stored as "C:/mod".
  if (IsPathSeparator(path.back())) path.pop_back();
  // Folder and mark change in one guarded step, so that no other user of `edits_` sees the one
  // without the other.
  edits_.With([&](SpaceWorkEdits& edits) {
    edits.content_folder = std::move(path);
    edits.marks.insert(ChangeMark::kContent);
  });
  return kSuccess;
}

OrvaResult SpaceWork::SetContentFileList(const OrvaBaseString& base_folder,
                                         const OrvaArray<OrvaBaseString>& paths) {
  ORVA_LOG(kTrace, "[SpaceWork][SetContentFileList]called base_dir={}", base_folder.text());
  if (base_folder.empty() || paths.empty()) {
    return ORVA_FAIL(kErrorInvalidParam, "[SpaceWork][SetContentFileList]empty base dir or paths");
  }
  std::string base = WithBackslashes(std::string(base_folder));
  // The closing separator makes the prefix test below end at a folder boundary: with the base
  // "C:\mod\" the file "C:\mod2\a.txt" is refused, while the base "C:\mod" would let it through.
  if (base.back() != '\\') base += '\\';
  std::set<std::string> files;
  for (const OrvaBaseString& path : paths) {
    std::string file = WithBackslashes(std::string(path));
    if (!file.starts_with(base)) {
      // Leaves before `edits_` is touched, so one wrong path keeps the earlier choice of content
      // intact.
      return ORVA_FAIL(kErrorInvalidParam, "[SpaceWork][SetContentFileList]{} not in {}", file,
                       base);
    }
    // Slashes are already unified here, so "C:/mod/a" and "C:\mod\a" become a single entry.
    files.insert(std::move(file));
  }
  edits_.With([&](SpaceWorkEdits& edits) {
    edits.content_files = std::move(files);
    edits.content_base_dir = std::move(base);
    edits.marks.insert(ChangeMark::kContent);
  });
  return kSuccess;
}

OrvaResult SpaceWork::SetFixedContentDownloadPath(const OrvaBaseString& path) {
  ORVA_LOG(kTrace, "[SpaceWork][SetFixedContentDownloadPath]called {}", path.text());
  std::string folder(path);
  if (folder.empty()) {
    ORVA_LOG(kError, "[SpaceWork][SetFixedContentDownloadPath]full_path invalid, clear it");
  } else if (!IsPathSeparator(folder.back())) {
    folder += '/';
  }
  // The path is kept even if its disk isn't plugged in: otherwise content in another place would
  // count as installed.
  fixed_content_dir_.Set(folder);
  // An empty path succeeds without reaching the disk. After a failure to create the folder the
  // path stays set nevertheless.
  return folder.empty() || Common::CreateDirectoryRecursively(folder)
             ? kSuccess
             : ORVA_FAIL(kErrorInvalidParam,
                         "[SpaceWork][SetFixedContentDownloadPath]mkdir failed");
}

EnumOrvaSpaceWorkState SpaceWork::GetSpaceWorkState() {
  if (GetSpaceWorkID() == 0) return kOrvaSpaceWorkStateNew;
  const WorkPaths paths = GetPaths();
  FinishReplacementIfUnclaimed(GetSpaceWorkID(), paths);
  const auto installed = installed_.Read(paths.formal.desc_file);
  // Comes before the look at the current run: a work with intact content counts as installed even
  // while a run is in progress.
  if (installed && QuickCheckFormalContent(*installed, paths.formal)) {
    return kOrvaSpaceWorkStateInstalled;
  }
  OrvaSpaceWorkSyncProgress progress;
  if (GetSyncProgress(&progress) != kSuccess) return kOrvaSpaceWorkStateNotInstalled;
  switch (progress.state) {
    case kOrvaSpaceWorkSyncStateDownloading:
      return kOrvaSpaceWorkStateDownloading;
    case kOrvaSpaceWorkSyncStateUploading:
      return kOrvaSpaceWorkStateUploading;
    default:
      return kOrvaSpaceWorkStateNotInstalled;
  }
}

// Reads the version from the description file of the installed content, whereas `GetVersion` reads
// the servers' record. The content files themselves aren't checked.
OrvaResult SpaceWork::GetLocalVersion(OrvaBaseString* version) {
  if (version == nullptr) return kErrorInvalidParam;
  const WorkPaths paths = GetPaths();
  FinishReplacementIfUnclaimed(GetSpaceWorkID(), paths);
  const auto installed = installed_.Read(paths.formal.desc_file);
  if (!installed) {
    return ORVA_FAIL(kFailure, "[SpaceWork][GetLocalVersion]desc file can not be read");
  }
  *version = installed->version;
  return kSuccess;
}

// The checks run in order, and the first that fails gives false. A missing description therefore
// counts as changed content.
bool SpaceWork::IsLocalContentNotChanged() {
  ORVA_LOG(kTrace, "[SpaceWork][IsLocalContentNotChanged]called");
  const WorkPaths paths = GetPaths();
  FinishReplacementIfUnclaimed(GetSpaceWorkID(), paths);
  const auto installed = installed_.Read(paths.formal.desc_file);
  if (!installed) return ORVA_FAIL(false, "[SpaceWork][IsLocalContentNotChanged]no formal desc");
  if (!QuickCheckFormalContent(*installed, paths.formal)) {
    return ORVA_FAIL(false, "[SpaceWork][IsLocalContentNotChanged]quick check failed");
  }
  if (!Common::DirectoryExists(paths.formal.content_dir)) {
    return ORVA_FAIL(false, "[SpaceWork][IsLocalContentNotChanged]{} is not a directory",
                     paths.formal.content_dir);
  }
  return HasOnlyListedFiles(*installed, paths.formal);
}

OrvaResult SpaceWork::GetContentBackupPath(OrvaBaseString* path) {
  if (path == nullptr) return kErrorInvalidParam;
  *path = pelmo::GetContentBackupPath(GetPaths().formal);
  return kSuccess;
}

OrvaResult SpaceWork::BuckupContent() {
  // The namespace is needed: inside the class, the plain name would find this member and not the
  // free function.
  return pelmo::BuckupContent(GetPaths().formal) ? kSuccess : kFailure;
}

}  // namespace pelmo
