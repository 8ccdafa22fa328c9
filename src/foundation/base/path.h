// Places: the folders of this program and of this library, and the joining and cutting of paths.
// Both separators are understood, "\" is written. Nothing here touches the disk or logs.
#pragma once

#include <string>
#include <string_view>

namespace pelmo {

template <typename Char>
constexpr bool IsPathSeparator(Char c) {
  return c == '\\' || c == '/';
}

enum ModulePathPart {
  kProcessFolder = 0,
  kLibraryFolder = 1,
  kProcessFile = 2,
  kLibraryFile = 3,
};

/// Full paths; folders have no "\" at their end. Empty, and `known` false, for another number.
std::u16string GetModulePathPart(int part, bool* known = nullptr);
/// The folder of this library.
std::u16string GetModuleDirectory();

/// Resolves "." and "..". `inside` tells whether something is left and ".." did not lead out of
/// the beginning of the path.
std::u16string NormalizePath(std::u16string_view path, bool* inside = nullptr);
std::string NormalizePath(std::string_view path, bool* inside = nullptr);

/// The normalised join. Empty parts add nothing; a part may begin with a separator of its own.
std::u16string JoinPath4(std::u16string_view a, std::u16string_view b, std::u16string_view c,
                         std::u16string_view d, bool* inside = nullptr);
std::string JoinPath4(std::string_view a, std::string_view b, std::string_view c,
                      std::string_view d, bool* inside = nullptr);
std::u16string JoinPath(std::u16string_view a, std::u16string_view b, bool* inside = nullptr);
std::string JoinPath(std::string_view a, std::string_view b, bool* inside = nullptr);

namespace Common {

bool GetCurrentModulePath(std::u16string* path);
bool GetCurrentModuleDirectory(std::u16string* folder);
bool GetProcessDirectory(std::u16string* folder);
/// The program's file name up to ".exe". Without one the whole name, and false.
bool GetProcessName(std::u16string* name);

/// X:\a for X:\a\b and for X:\a\b\; the whole path when nothing stands above it.
std::u16string GetParentFolder(std::u16string_view path);
std::string GetParentFolder(std::string_view path);
/// X:\a\b for X:\a\b\ and for X:\a\b\c: what stands before the last separator, else nothing.
std::u16string GetFolderOfPath(std::u16string_view path);
std::string GetFolderOfPath(std::string_view path);
/// The same with the separator; a path without one comes back whole.
std::u16string GetPathDirectory(std::u16string_view path);
std::string GetPathDirectory(std::string_view path);

}  // namespace Common
}  // namespace pelmo
