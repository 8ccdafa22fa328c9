// The paths of a work on this machine:
//
//   USER DATA/user_space/42/formal/   the installed version: description.json, content/, preview/
//   USER DATA/user_space/42/temp/     the same for a version that is being downloaded
//
// Paths have "/" as separators, and those of folders end with one.
#pragma once

#include <string>
#include <string_view>

#include "orva/space_work.h"

namespace pelmo {

struct SpaceWorkLocalPaths {
  std::string folder;
  std::string content_dir;
  std::string desc_file;
  std::string preview_dir;
  std::string preview_file;  // empty while the work's preview is unknown
};

struct WorkPaths {
  std::string folder;  // contains both
  SpaceWorkLocalPaths formal;
  SpaceWorkLocalPaths temp;
};

/// Returns the paths of a work; all are empty for a work without an ID. `fixed_content_dir`
/// replaces formal/content/ unless it is empty.
WorkPaths GenerateLocalPath(std::string_view user_data_path, OrvaSpaceWorkID work,
                            std::string_view fixed_content_dir);
/// Sets both preview files. They stay empty when the address names no file.
void GeneratePreviewLocalPath(std::string_view preview_url, WorkPaths* paths);

/// Returns the address of a version's description; empty when `base_url` is.
std::string GetDescDownloadUrl(std::string_view base_url, uint32_t version_id);

/// Replaces "%" by "%25", which is the only change to file paths in download addresses.
std::string EscapePercent(std::string_view path);

/// Deletes a folder. True when it no longer exists.
bool RemoveDir(const std::string& folder);

}  // namespace pelmo
