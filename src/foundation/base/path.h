// Paths: the folders of this program and of this library, the files in them, and functions that
// join and cut paths. They understand both separators, and write "\".
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

namespace pelmo {

constexpr bool IsPathSeparator(char c) { return c == '\\' || c == '/'; }

enum ModulePathPart {
  kProcessFolder = 0,
  kLibraryFolder = 1,
  kProcessFile = 2,
  kLibraryFile = 3,
};

/// Full paths; folders have no "\" at their end. Empty, and `known` false, for another number.
std::string GetModulePathPart(int part, bool* known = nullptr);
/// The folder of this library.
std::string GetModuleDirectory();

/// Finds a file that belongs to the library: beside it, beside the program, in the `other_folders`
/// (the game's and the user's, as far as they are known). Empty when it is nowhere.
std::string GetOrvaModulePath(std::string_view file_name,
                              std::initializer_list<std::string> other_folders);

/// Resolves "." and "..". `inside` tells whether something is left and ".." did not lead out of
/// the beginning of the path.
std::string NormalizePath(std::string_view path, bool* inside = nullptr);

/// The normalised join. Empty parts add nothing; a part may begin with a separator of its own.
std::string JoinPath4(std::string_view a, std::string_view b, std::string_view c,
                      std::string_view d, bool* inside = nullptr);
std::string JoinPath(std::string_view a, std::string_view b, bool* inside = nullptr);

namespace Common {

bool GetProcessDirectory(std::string* folder);
/// The program's file name up to ".exe". Without one the whole name, and false.
bool GetProcessName(std::string* name);

/// X:\a for X:\a\b and for X:\a\b\; the whole path when nothing stands above it.
std::string GetParentFolder(std::string_view path);
/// X:\a\b for X:\a\b\ and for X:\a\b\c: what stands before the last separator, else nothing.
std::string GetFolderOfPath(std::string_view path);
/// The same with the separator; a path without one comes back whole.
std::string GetPathDirectory(std::string_view path);

}  // namespace Common
}  // namespace pelmo
