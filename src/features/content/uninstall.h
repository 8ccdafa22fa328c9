// The folders of installed content, and how content is removed from the disk.
#pragma once

#include <string>

namespace pelmo {

/// Whether a path may be an install folder. An empty path, a relative one and the root folder may
/// not: removing content there would delete other files.
bool IsInstallFolder(const std::string& path);

/// Whether a record that names this folder can be right: false when the folder is missing or empty,
/// since a player has deleted the files or their drive isn't mounted. True for an empty path: such
/// a record doesn't say where its content lies. Waits for the drive, so the caller holds no lock.
bool MayHoldContent(const std::string& install_folder);

/// Runs the uninstall program that the content names, and waits for its end. True also when it
/// names none; false when it cannot be run, lies elsewhere, or the library stops meanwhile.
bool ExecuteExe(const std::string& install_folder);
/// Whether such a program still runs, also one that an earlier process has started.
bool IsUninstallProgramRunning();

/// Deletes everything in the folder, but not the folder itself. False when something is left.
bool DeleteFiles(const std::string& folder);

}  // namespace pelmo
