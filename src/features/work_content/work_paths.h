// Where a work lies on this machine:
//
//   USER DATA/user_space/42/formal/   the installed version: description.json, content/, preview/
//   USER DATA/user_space/42/temp/     the same of a version that is being fetched
//
// The texts have "/" between names, and folders end with one.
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
  std::string preview_file;  // empty while the work's preview is not known
};

struct WorkPaths {
  std::string folder;  // of the work
  SpaceWorkLocalPaths formal;
  SpaceWorkLocalPaths temp;
};

/// `fixed_content_dir` takes the place of formal/content/; it may be empty. A work without a number
/// lies nowhere.
WorkPaths GenerateLocalPath(std::string_view user_data_path, OrvaSpaceWorkID work,
                            std::string_view fixed_content_dir);
/// Fills in both preview files. They stay empty for an address that names no file.
void GeneratePreviewLocalPath(std::string_view preview_url, WorkPaths* paths);

/// The address of a version's description below `base_url`; empty without one.
std::string GetDescDownloadUrl(std::string_view base_url, uint32_t version_id);

/// "%" is written "%25", and nothing else is changed: so the paths of files stand in addresses that
/// are read from.
std::string EscapePercent(std::string_view path);

/// True when nothing is left of the folder.
bool RemoveDir(const std::string& folder);

}  // namespace pelmo
