/*
 * Works on paths as plain text: normalizing, trimming, joining, splitting and comparing them,
 * while the folder functions alone reach the disk, through the platform layer. The comparisons
 * fold ASCII case but resolve neither "." nor "..", so two spellings of one place match only once
 * VFS_NormalizePath has made them alike. PathEqual and PathLess fold in the same way, so two paths
 * are equal exactly when neither sorts before the other.
 */
#include "package/path.h"

#include <algorithm>

#include "platform/file.h"
#include "platform/text.h"

namespace pelmo::vfs {
namespace {

bool IsSeparator(char16_t c) { return c == u'\\' || c == u'/'; }

std::u16string_view WithoutFinalSeparator(std::u16string_view path) {
  if (!path.empty() && IsSeparator(path.back())) path.remove_suffix(1);
  return path;
}

size_t LastSeparator(std::u16string_view path) { return path.find_last_of(u"\\/"); }

/// Whether the first `length` characters of "\D:\..." are its drive.
bool IsDrive(std::u16string_view path, size_t length) { return length == 3 && path[2] == u':'; }

bool EqualFolded(std::u16string_view a, std::u16string_view b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](char16_t x, char16_t y) {
    return platform::LowerAscii(x) == platform::LowerAscii(y);
  });
}

}  // namespace

std::u16string VFS_NormalizePath(std::u16string_view path) {
  std::u16string text = VFS_ToBackslashes(VFS_TrimPath(path));
  if (text.empty()) return text;

  const bool is_rooted = text.front() == u'\\';
  // With a separator at both ends, the searches below find "." and ".." as whole names wherever
  // they stand: "a\.." becomes "\a\..\", and a name like "..b" is not hit.
  if (!is_rooted) text.insert(text.begin(), u'\\');
  if (text.back() != u'\\') text.push_back(u'\\');

  for (size_t at; (at = text.find(u"\\.\\")) != text.npos;) text.erase(at, 2);
  for (size_t at; (at = text.find(u"\\..\\")) != text.npos;) {
    // A match at 0 has no name left to take back. In "\D:\..\x\" the match is at 3, right behind
    // the drive, which must stay; in a path given with a leading "\", "D:" is a name like others.
    if (at == 0 || (!is_rooted && IsDrive(text, at))) return {};
    // In "\a\b\..\c\" the match is at 4 and the parent's separator at 2, so five characters go and
    // "\a\c\" stays.
    const size_t parent = text.rfind(u'\\', at - 1);
    text.erase(parent, at + 3 - parent);
  }

  if (!is_rooted) text.erase(0, 1);
  if (text.size() > 1 && text.back() == u'\\') text.pop_back();
  return text;
}

std::u16string VFS_JoinPath(std::u16string_view a, std::u16string_view b) {
  if (a.empty()) return std::u16string(b);
  if (b.empty()) return std::u16string(a);
  if (a.back() == u'\\') a.remove_suffix(1);
  if (b.front() == u'\\') b.remove_prefix(1);

  std::u16string joined;
  joined.reserve(a.size() + 1 + b.size());
  return joined.append(a).append(1, u'\\').append(b);
}

std::u16string VFS_GetParentPath(std::u16string_view path) {
  path = WithoutFinalSeparator(path);
  const size_t at = LastSeparator(path);
  if (at == path.npos) return {};
  // For "\a" the separator is at 0; keeping at least one character gives the root instead of an
  // empty path.
  return std::u16string(path.substr(0, std::max<size_t>(at, 1)));
}

std::u16string VFS_GetLastPathPart(std::u16string_view path) {
  path = WithoutFinalSeparator(path);
  // Without a separator, npos + 1 wraps to 0 and the whole path is the last part.
  return std::u16string(path.substr(LastSeparator(path) + 1));
}

std::u16string VFS_TrimPath(std::u16string_view path) {
  path = VFS_Trim(path, u" \t");
  // A lone separator is the root and stays.
  return std::u16string(path.size() > 1 ? WithoutFinalSeparator(path) : path);
}

std::u16string_view VFS_Trim(std::u16string_view text, std::u16string_view set) {
  const size_t first = text.find_first_not_of(set);
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(set) + 1 - first);
}

std::u16string VFS_ToBackslashes(std::u16string_view path) {
  std::u16string text(path);
  std::replace(text.begin(), text.end(), u'/', u'\\');
  return text;
}

bool VFS_IsRelativePath(std::u16string_view path) {
  if (path.size() > 1 && path[1] == u':') return false;
  return path.empty() || !IsSeparator(path.front());
}

bool VFS_IsSameOrSubPath(std::u16string_view parent, std::u16string_view path) {
  return VFS_IsSubPath(parent, path) || PathEqual(parent, path);
}

bool VFS_IsSubPath(std::u16string_view parent, std::u16string_view child) {
  if (child.size() <= parent.size() || !EqualFolded(parent, child.substr(0, parent.size()))) {
    return false;
  }
  return IsSeparator(child[parent.size()]) || (!parent.empty() && IsSeparator(parent.back()));
}

std::u16string VFS_GetRelativePath(std::u16string_view mount_path, std::u16string_view path) {
  if (path.size() == mount_path.size()) return u"\\";
  const bool ends_open = !mount_path.empty() && IsSeparator(mount_path.back());
  // A mount that ends in a separator, such as "\", leaves that one to the result, which must begin
  // with it.
  return std::u16string(path.substr(mount_path.size() - (ends_open ? 1 : 0)));
}

bool VFS_PathExists(std::u16string_view path) { return platform::PathExists(path); }

bool VFS_IsDirectory(std::u16string_view path) { return platform::DirectoryExists(path); }

bool VFS_CreateDirectoryTree(std::u16string_view path) {
  const std::u16string parent = VFS_GetParentPath(path);
  // Climbs until a parent exists or none is left, then creates the folders from the top down.
  if (!parent.empty() && !VFS_PathExists(parent) && !VFS_CreateDirectoryTree(parent)) return false;
  return platform::CreateFolder(path);
}

bool VFS_EnsureDirectory(std::u16string_view path) {
  return VFS_PathExists(path) ? VFS_IsDirectory(path) : VFS_CreateDirectoryTree(path);
}

bool PathEqual(std::u16string_view a, std::u16string_view b) { return EqualFolded(a, b); }

bool PathLess::operator()(std::u16string_view a, std::u16string_view b) const {
  const size_t shorter = std::min(a.size(), b.size());
  for (size_t i = 0; i < shorter; ++i) {
    const char16_t x = platform::LowerAscii(a[i]), y = platform::LowerAscii(b[i]);
    if (x == y) continue;
    // A plain comparison would put "\a-b" before "\a\b", as "-" is the smaller character, and so
    // tear the folder "\a" from its descendants.
    if (x == u'\\') return true;
    return y != u'\\' && x < y;
  }
  return a.size() < b.size();
}

}  // namespace pelmo::vfs
