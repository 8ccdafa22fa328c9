// Paths of archives and mounts: wide texts with "\" between names.
//
// A path inside a mount begins with "\", which alone is the root. Names keep their case;
// comparing folds only the ASCII letters.
#pragma once

#include <string>
#include <string_view>

namespace pelmo::vfs {

/// The canonical form: "\" between names, no "." and "..", no final separator. Empty when the path
/// is empty or climbs above its top, which for "D:\a" is the drive. Doubled separators stay.
std::u16string VFS_NormalizePath(std::u16string_view path);
/// Both parts with exactly one backslash at the seam.
std::u16string VFS_JoinPath(std::u16string_view a, std::u16string_view b);
/// The path without its last name; "\" for a name at the top, empty for one without separator.
std::u16string VFS_GetParentPath(std::u16string_view path);
std::u16string VFS_GetLastPathPart(std::u16string_view path);
/// Without blanks and tabs around it and without one final separator.
std::u16string VFS_TrimPath(std::u16string_view path);
std::u16string_view VFS_Trim(std::u16string_view text, std::u16string_view set);
std::u16string VFS_ToBackslashes(std::u16string_view path);
/// Neither "D:..." nor a leading separator.
bool VFS_IsRelativePath(std::u16string_view path);

/// Whether `path` is `parent` or lies below it.
bool VFS_IsSameOrSubPath(std::u16string_view parent, std::u16string_view path);
bool VFS_IsSubPath(std::u16string_view parent, std::u16string_view child);
/// The part below a mount, with its leading separator; "\" for the mount itself. Only for paths
/// that `VFS_IsSameOrSubPath` accepts.
std::u16string VFS_GetRelativePath(std::u16string_view mount_path, std::u16string_view path);

bool VFS_PathExists(std::u16string_view path);
bool VFS_IsDirectory(std::u16string_view path);
/// Creates the folder and its missing parents. False when the folder itself existed before.
bool VFS_CreateDirectoryTree(std::u16string_view path);
/// Whether the folder exists now.
bool VFS_EnsureDirectory(std::u16string_view path);

/// Whether both name the same entry.
bool PathEqual(std::u16string_view a, std::u16string_view b);

/// The order of every table keyed by paths. "\" comes before all other characters, so a folder's
/// descendants stand right behind it.
struct PathLess {
  using is_transparent = void;
  bool operator()(std::u16string_view a, std::u16string_view b) const;
};

}  // namespace pelmo::vfs
