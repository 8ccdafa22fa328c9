/*
 * Builds the paths and addresses of a work as plain text; only `RemoveDir` touches the disk.
 * `GeneratePreviewLocalPath` completes the result of `GenerateLocalPath`, because it appends to
 * the preview folders set there.
 */
#include "work_content/work_paths.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/common.h"
#include "base/log.h"

namespace pelmo {
namespace {

SpaceWorkLocalPaths AreaIn(const std::string& folder) {
  return {.folder = folder,
          .content_dir = folder + "content/",
          .desc_file = folder + "description.json",
          .preview_dir = folder + "preview/",
          .preview_file = {}};
}

}  // namespace

WorkPaths GenerateLocalPath(std::string_view user_data_path, OrvaSpaceWorkID work,
                            std::string_view fixed_content_dir) {
  if (user_data_path.empty()) {
    return ORVA_FAIL(WorkPaths(), "[SpaceWork][GenerateLocalPath]user data path is empty");
  }
  // With a fixed folder, ID 0 is accepted and its other paths lie below user_space/0/.
  if (work == 0 && fixed_content_dir.empty()) return {};
  // Only one separator is cut, so "/" becomes "" and leads to "/user_space/42/".
  if (IsPathSeparator(user_data_path.back())) user_data_path.remove_suffix(1);
  std::string folder = fmt::format("{}/user_space/{}/", user_data_path, work);
  std::replace(folder.begin(), folder.end(), '\\', '/');

  WorkPaths paths{
      .folder = folder, .formal = AreaIn(folder + "formal/"), .temp = AreaIn(folder + "temp/")};
  // Taken over as it is: separators aren't converted and none is appended. Downloads still go to
  // the usual temp folder.
  if (!fixed_content_dir.empty()) paths.formal.content_dir = fixed_content_dir;
  return paths;
}

void GeneratePreviewLocalPath(std::string_view preview_url, WorkPaths* paths) {
  if (preview_url.empty()) return;
  const size_t separator = preview_url.find_last_of("/\\");
  if (separator == preview_url.npos) {
    ORVA_LOG(kError, "[SpaceWork][GenerateLocalPath]preview url is invalid");
    return;
  }
  const std::string_view name = preview_url.substr(separator + 1);
  // "." and ".." would name a folder instead of a file, and a null character would end the path
  // early in C interfaces.
  if (name.empty() || name == "." || name == ".." || name.find('\0') != name.npos) return;
  for (SpaceWorkLocalPaths* area : {&paths->formal, &paths->temp}) {
    // Without this condition, a work without paths would get the bare name, which is a relative
    // path.
    if (!area->preview_dir.empty()) area->preview_file = area->preview_dir + std::string(name);
  }
}

std::string GetDescDownloadUrl(std::string_view base_url, uint32_t version_id) {
  if (base_url.empty()) {
    return ORVA_FAIL(std::string(), "[SpaceWork][GetDescDownloadUrl]url is invalid");
  }
  return fmt::format("{}{}description_{}.json", base_url, base_url.ends_with('/') ? "" : "/",
                     version_id);
}

std::string EscapePercent(std::string_view path) {
  std::string escaped(path);
  // Not to be applied twice: "%25" would become "%2525".
  Common::ReplaceAll(&escaped, "%", "%25");
  return escaped;
}

bool RemoveDir(const std::string& folder) {
  if (Common::DeleteDirAndFile(folder, true, true)) return true;
  return ORVA_FAIL(false, "[SpaceWork][RemoveDir]cannot delete dir {}", folder);
}

}  // namespace pelmo
