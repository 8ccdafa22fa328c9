/*
 * Turns files on this machine into entries of a `ContentDescription`, with size, write time and
 * SHA-1. A folder is walked as a tree and a list is taken path by path, but both ways hand one
 * file at a time to the same step, which checks the limits, reads the file and only then adds it.
 * The first failure ends the run, and the entries added before it stay in the description. Nothing
 * is kept between calls. The recorded size and time later tell whether a file has changed since it
 * was read.
 */
#include "work_content/content_scan.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/common.h"
#include "base/folder_tree.h"
#include "base/log.h"
#include "codec/digest.h"
#include "platform/text.h"

namespace pelmo {
namespace {

/// Fills in the size, time and digest of `file`, whose paths are set. The time is read before the
/// digest is computed, so that later changes of the file can be noticed.
OrvaResult ReadFile(const std::stop_token& stop, ContentFileEntry* file) {
  const std::string& path = file->local_path;
  const auto info = platform::GetFileInfo(platform::PathText::AsSpelt(path));
  if (!info || !Common::QueryFileSize(platform::PathText::AsSpelt(path), &file->file_size)) {
    return ORVA_FAIL(kErrorUserSpaceReadFileFailed,
                     "[SpaceWork][InnerParseFolder]{} can not be read", path);
  }
  file->write_time = info->write_time;
  file->is_empty = file->file_size == 0;
  // An empty file succeeds without a digest, so below this line an empty `sha` can only mean
  // failure.
  if (file->is_empty) return kSuccess;
  file->sha = Sha1HexOfFile(platform::PathText::AsSpelt(path), stop);
  // A stop request during the computation ends here too, with the same result as an unreadable
  // file.
  return !file->sha.empty()
             ? kSuccess
             : ORVA_FAIL(kErrorUserSpaceReadFileFailed,
                         "[SpaceWork][InnerParseFolder]can not get file sha {}", path);
}

// Expects both paths of `file` to be set. The description is changed only after the checks and the
// reading have succeeded, so a refused file leaves no trace in it.
OrvaResult AddLocalFile(ContentFileEntry file, const ContentFileLimits& limits,
                        const std::stop_token& stop, ContentDescription* description) {
  // Asked before each file, since empty files are never digested and would otherwise not notice
  // the request.
  if (stop.stop_requested()) return kErrorUserSpaceReadFileFailed;
  // Files that no machine could download are refused before anything is stored.
  if (!FileLimit(limits, file.local_path) || !IsContentFilePath(file.file_path)) {
    return ORVA_FAIL(kErrorUserSpaceFileNotAllowed,
                     "[SpaceWork][InnerParseFolder]Do not allow such file {}", file.local_path);
  }
  const OrvaResult result = ReadFile(stop, &file);
  if (result != kSuccess) return result;
  description->total_size += file.file_size;
  description->AddFile(std::move(file));
  return kSuccess;
}

OrvaResult InnerParseFolder(const std::string& folder, const ContentFileLimits& limits,
                            const std::stop_token& stop, ContentDescription* description,
                            SpaceWorkProcessErrorCode* step) {
  ORVA_LOG(kTrace, "[SpaceWork][InnerParseFolder]prefix=");
  const auto local_path = [&](const std::string& path) {
    return folder + '\\' + platform::PortablePath(path);
  };
  // Files pass, and so does each folder when nothing is to be left out, which spares the lookup of
  // real paths. Real paths are compared because one folder can be reached by several spellings or
  // links.
  const auto is_content = [&](const std::string& path, const platform::FileInfo& info) {
    return !info.is_folder() || limits.left_out.empty() ||
           platform::RealPath(local_path(path)) != limits.left_out;
  };
  const FolderTree tree =
      ReadFolderTree(platform::PathText::AsSpelt(folder),
                     {.wants = is_content, .with_inner_links = limits.with_inner_links});
  // Tested before the loop, so a tree with an error adds no files at all. `step` may be null.
  if (tree.error != 0) {
    if (step != nullptr) *step = kStepFolderNotListed;
    return ORVA_FAIL(kErrorUserSpaceInvalidContent,
                     "[SpaceWork][InnerParseFolder]Can't FindFirstFileW {}", folder);
  }
  for (const TreeEntry& entry : tree.entries) {
    const std::string path = local_path(entry.path);
    // Folders add nothing themselves, so an empty folder doesn't appear in the description.
    if (entry.info.is_folder()) {
      ORVA_LOG(kTrace, "[SpaceWork][InnerParseFolder]find folder {}", path);
      ORVA_LOG(kTrace, "[SpaceWork][InnerParseFolder]prefix={}", entry.path);
      continue;
    }
    ORVA_LOG(kTrace, "[SpaceWork][InnerParseFolder]find file {}", path);
    const OrvaResult result =
        AddLocalFile({.file_path = entry.path, .local_path = path}, limits, stop, description);
    if (result != kSuccess) return result;
  }
  return kSuccess;
}

// Takes what follows the last dot: "p.PNG" gives "PNG", which matches an allowed "png". Without a
// list even a name that has no dot passes.
bool IsAllowedKind(const std::set<std::string>& extensions, const std::string& path) {
  if (extensions.empty()) return true;
  const size_t dot = path.rfind('.');
  if (dot == path.npos) return ORVA_FAIL(false, "[SpaceWork][FileLimit]file no ext");
  const std::string_view extension = std::string_view(path).substr(dot + 1);
  // The failure branch is reached only when no extension matches, and its value `false` becomes
  // the result.
  return std::ranges::any_of(
             extensions,
             [&](const std::string& allowed) { return platform::SameName(allowed, extension); }) ||
         ORVA_FAIL(false, "[SpaceWork][FileLimit]ext {} not allow", extension);
}

}  // namespace

// The limit is inclusive: with 5, a file of 5 bytes passes and one of 6 is refused. With 0 the
// size isn't asked for.
bool FileLimit(const ContentFileLimits& limits, const std::string& path) {
  if (limits.max_file_size != 0) {
    const uint64_t size = Common::GetFileSize(path);
    if (size > limits.max_file_size) {
      return ORVA_FAIL(false, "[SpaceWork][FileLimit]file size {} bigger than {}", size,
                       limits.max_file_size);
    }
  }
  return IsAllowedKind(limits.allowed_extensions, path);
}

OrvaResult ParseFromFolder(const std::string& folder, const ContentFileLimits& limits,
                           const std::stop_token& stop, ContentDescription* description,
                           SpaceWorkProcessErrorCode* step) {
  ORVA_LOG(kTrace, "[SpaceWork][ParseFromFolder]{}", folder);
  if (!Common::DirectoryExists(folder)) {
    if (step != nullptr) *step = kStepFolderNotAccessible;
    return ORVA_FAIL(kErrorUserSpaceInvalidContent,
                     "[SpaceWork][ParseFromFolder]Can not access folder {}", folder);
  }
  return InnerParseFolder(folder, limits, stop, description, step);
}

OrvaResult ParseFromFileList(const std::string& base_folder, const std::set<std::string>& paths,
                             const ContentFileLimits& limits, const std::stop_token& stop,
                             ContentDescription* description) {
  for (const std::string& path : paths) {
    // Compared character by character, including case and separators. `base_folder` should end
    // with a separator, as the rest of the path becomes the content path: "g/" and "g/a\b.txt"
    // give "a/b.txt".
    if (!path.starts_with(base_folder)) {
      return ORVA_FAIL(kErrorUserSpaceInvalidContent,
                       "[SpaceWork][ParseFromFileList]file {} not in dir {}", path, base_folder);
    }
    std::string file_path = path.substr(base_folder.size());
    std::ranges::replace(file_path, '\\', '/');
    // The listed paths may differ in spelling from those on the disk.
    const OrvaResult result =
        AddLocalFile({.file_path = std::move(file_path), .local_path = platform::RealPath(path)},
                     limits, stop, description);
    if (result != kSuccess) return result;
  }
  return kSuccess;
}

// False when the file is gone. Meant for entries filled in by a scan, as those of a description
// have neither a local path nor a time.
bool IsStillSameFile(const ContentFileEntry& entry) {
  const auto info = platform::GetFileInfo(platform::PathText::AsSpelt(entry.local_path));
  return info && info->size == entry.file_size && info->write_time == entry.write_time;
}

}  // namespace pelmo
