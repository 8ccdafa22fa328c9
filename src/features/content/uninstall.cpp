#include "content/uninstall.h"

#include "base/common.h"
#include "base/log.h"
#include "platform/error.h"
#include "platform/folder_lock.h"
#include "platform/launch.h"
#include "platform/shared_file.h"
#include "tasks/stop.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

constexpr size_t kLongestProgramName = 519;

/// Whether `path` lies below `folder` after all links have been followed.
bool IsBelow(const std::string& folder, const std::string& path) {
  return platform::RealPath(path).starts_with(platform::RealPath(folder) + '\\');
}

}  // namespace

bool IsInstallFolder(const std::string& path) {
  const size_t drive = path.size() > 1 && path[1] == ':' ? 2 : 0;
  return path.size() > drive && IsPathSeparator(path[drive]) && platform::RealPath(path) != "\\";
}

bool MayHoldContent(const std::string& install_folder) {
  if (install_folder.empty()) return true;
  const auto entries = platform::ListFolder(install_folder);
  return entries ? !entries->empty() : platform::DirectoryExists(install_folder);
}

bool ExecuteExe(const std::string& install_folder) {
  ORVA_LOG(kTrace, "[OrvaDlcHelper][ExecuteExe] install_path:{}", install_folder);
  const std::string name = platform::ReadIniText(install_folder + "\\install-config.ini",
                                                 "UnInstallConfig", "uninstall_post_event")
                               .value_or("")
                               .substr(0, kLongestProgramName);
  if (name.empty()) return true;
  const std::string program = install_folder + '\\' + name;
  if (!Common::PathExists(program)) {
    return ORVA_FAIL(false, "[OrvaDlcHelper][ExecuteExe], file not exist:{}", program);
  }
  if (!IsBelow(install_folder, program)) {
    return ORVA_FAIL(false, "[OrvaDlcHelper][ExecuteExe], file is not in its folder:{}", program);
  }
  const WaitsForOthers mark;
  return platform::RunProgram(program, platform::SystemFolder(), LibraryStop()) ||
         ORVA_FAIL(false, "[OrvaDlcHelper][ExecuteExe],errorexe_path:{}, error:{}", program,
                   platform::LastError());
}

bool IsUninstallProgramRunning() {
  return !platform::FolderLock::Take(platform::SystemFolder()) &&
         platform::LastError() == platform::kSharingViolation;
}

bool DeleteFiles(const std::string& folder) {
  const auto entries = platform::ListFolder(folder);
  bool empty = entries.has_value();
  for (const platform::FileInfo& entry : entries.value_or(std::vector<platform::FileInfo>())) {
    const std::string path = folder + '\\' + entry.name;
    const bool is_plain_name =
        entry.name.find('\\') == std::string::npos;  // else a path: to where?
    empty = empty && is_plain_name &&
            (entry.is_folder() ? Common::DeleteDirAndFile(path, true, false)
                               : platform::DeleteFile(path));
  }
  return empty || ORVA_FAIL(false, "[OrvaDlcHelper][DeleteFiles]filesystem_error: {}",
                            platform::LastError());
}

}  // namespace pelmo
