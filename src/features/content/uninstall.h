// Takes installed content away.
#pragma once

#include <string>

namespace pelmo {

/// Not for what would reach everything: no path, one that depends on where the program runs, or the
/// root folder.
bool IsInstallFolder(const std::string& path);

/// Runs the uninstall program that the content names, and waits for its end. True also when it
/// names none; false when it cannot be run, lies elsewhere, or the library stops meanwhile.
bool ExecuteExe(const std::string& install_folder);

/// Empties the folder, which stays itself. False when something is left.
bool DeleteFiles(const std::string& folder);

}  // namespace pelmo
