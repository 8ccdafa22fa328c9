/*
 * Turns paths as callers write them into paths the system can open, and back. Text is first
 * brought to plain "/" form, then `SystemPath` tries it as it stands and searches folders for
 * another letter case only when that fails. Those searches read the folder anew, unless a
 * `KnownNames` object has set up the thread's cache. The functions for links and real paths build
 * on `SystemPath` and answer with "\".
 */
#include <dirent.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <set>
#include <unordered_map>
#include <utility>

#include "platform/file.h"
#include "platform/file_descriptor.h"
#include "platform/text.h"

namespace pelmo::platform {
namespace {

bool HasDrive(std::string_view path) {
  return path.size() > 1 && path[1] == ':' && LowerAscii(path[0]) >= 'a' &&
         LowerAscii(path[0]) <= 'z';
}

/// One "/" between names and none at the end; a drive is the root.
std::string WithPlainSeparators(std::string_view text) {
  // System calls end a path at the first null character, so the rest is dropped before any
  // decision rests on it.
  text = text.substr(0, text.find('\0'));
  std::string path(text);
  // "C:\a\\b\" becomes "/\a\\b\", then "//a//b/", "/a/b/" and finally "/a/b". "C:a" also begins at
  // the root.
  if (HasDrive(text)) path.replace(0, 2, "/");
  std::ranges::replace(path, '\\', '/');
  const auto is_double = [](char a, char b) { return a == '/' && b == '/'; };
  path.erase(std::unique(path.begin(), path.end(), is_double), path.end());
  if (path.size() > 1 && path.back() == '/') path.pop_back();
  return path;
}

bool IsThere(const std::string& system_path) {
  // Does not follow links: a link without a target is there, and its name is taken.
  struct stat status;
  return lstat(system_path.c_str(), &status) == 0;
}

/// Calls `visit` with the name of each entry of a folder; "" is the current one.
template <typename Visit>
void ForEachName(const std::string& folder, const Visit& visit) {
  const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(folder.empty() ? "." : folder.c_str()),
                                                    closedir);
  while (const dirent* entry = entries ? readdir(entries.get()) : nullptr) visit(entry->d_name);
}

std::string InSmallLetters(std::string_view name) {
  std::string small(name);
  std::ranges::transform(small, small.begin(), [](char c) { return LowerAscii(c); });
  return small;
}

/// What a folder holds, by the name in small letters.
using Spellings = std::unordered_map<std::string, std::set<std::string>>;
// Null unless a `KnownNames` object lives on this thread. The keys are folders as `SystemPath`
// builds them, empty or with "/" at the end.
thread_local std::unordered_map<std::string, Spellings>* known_folders = nullptr;

std::string FindKnownSpelling(const std::string& folder, std::string_view name) {
  // `is_new` is true only for the first question about a folder, the one time it is read.
  const auto [known, is_new] = known_folders->try_emplace(folder);
  Spellings& names = known->second;
  if (is_new) {
    ForEachName(folder, [&](const char* entry) { names[InSmallLetters(entry)].insert(entry); });
  }
  std::set<std::string>& spellings = names[InSmallLetters(name)];
  for (const std::string& spelling : spellings) {
    // A remembered name may be deleted by now, or may never have been made, so the disk decides.
    // The set is sorted, which gives the same choice as the search without a cache.
    if (IsThere(folder + spelling)) return spelling;
  }
  // The caller looks for a missing name mostly because it is about to make that file.
  spellings.emplace(name);
  return {};
}

/// The entry of a folder that differs from `name` in letter case only; of several, always the same
/// one. Empty when there is none.
std::string FindOtherSpelling(const std::string& folder, std::string_view name) {
  if (known_folders != nullptr) return FindKnownSpelling(folder, name);
  std::string found;
  ForEachName(folder, [&](const char* entry) {
    // Folders are read in no fixed order; taking the smallest name makes the answer repeatable.
    if (SameName(entry, name) && (found.empty() || entry < found)) found = entry;
  });
  return found;
}

}  // namespace

KnownNames::KnownNames() : is_outermost_(known_folders == nullptr) {
  // Nested objects share the outermost one's cache, which must outlive them and be destroyed on
  // the same thread.
  if (is_outermost_) known_folders = new std::unordered_map<std::string, Spellings>;
}

KnownNames::~KnownNames() {
  if (is_outermost_) delete std::exchange(known_folders, nullptr);
}

PathText::PathText(std::u16string_view wide) : utf8_(WideToUtf8(wide)) {}

PathText PathText::AsSpelt(const PathText& path) {
  PathText exact = path;
  exact.is_as_spelt_ = true;
  return exact;
}

bool IsPathPossible(const PathText& text) {
  const std::string path = WithPlainSeparators(text.utf8());
  // Lengths are in bytes. PATH_MAX counts the terminating null and NAME_MAX does not, hence "<"
  // here and "<=" below.
  return path.size() < PATH_MAX && std::ranges::all_of(Split(path, '/'), [](std::string_view name) {
           return name.size() <= NAME_MAX;
         });
}

std::string SystemPath(const PathText& text) {
  const std::string path = WithPlainSeparators(text.utf8());
  // An exact match wins over other spellings. A path that is too long is returned unchanged, for
  // the system to refuse.
  if (text.is_as_spelt() || path.empty() || path.size() >= PATH_MAX || IsThere(path)) return path;

  // Mostly only the last name is missing: go back to the last folder that is there.
  size_t known = path.size();
  // Cuts one name off per round and stops at an existing folder, at the root (0) or when a
  // relative path has no "/" left (`npos`).
  do {
    known = path.rfind('/', known - 1);
  } while (known != path.npos && known > 0 && !IsThere(path.substr(0, known)));

  // With "/data/sub/X" on the disk, "/data/Sub/x" stops at "/data", so `at` is 6 and `found` is
  // "/data/". The loop then turns "Sub" into "sub" and "x" into "X".
  size_t at = known == path.npos ? 0 : known + 1;
  std::string found = path.substr(0, at);
  for (bool is_missing = true; at < path.size(); is_missing = false) {  // the first name is missing
    const size_t end = std::min(path.find('/', at), path.size());
    std::string name = path.substr(at, end - at);
    if (is_missing || !IsThere(found + name)) name = FindOtherSpelling(found, name);
    // Nothing similar exists, so nothing below it can either: the rest stays as asked for.
    if (name.empty()) return found + path.substr(at);
    found += name;
    if (end < path.size()) found += '/';
    at = end + 1;
  }
  return found;
}

std::string SystemPathOfNew(const PathText& text) {
  const std::string path = WithPlainSeparators(text.utf8());
  const size_t name = path.rfind('/');
  // A bare name or one directly below the root has no folder whose spelling could differ.
  if (name == path.npos || name == 0) return path;
  return SystemPath(path.substr(0, name)) + path.substr(name);
}

std::string PortablePath(std::string_view system_path) {
  std::string path(system_path);
  std::ranges::replace(path, '/', '\\');
  return path;
}

std::string RealPath(const PathText& path) {
  const std::string system_path = SystemPath(path);
  std::error_code error;
  const auto real = std::filesystem::weakly_canonical(system_path, error);
  return PortablePath(error ? system_path : real.string());
}

std::string LinkTarget(const PathText& link) {
  const std::filesystem::path path = SystemPath(link);
  std::error_code error;
  // A relative target counts from the link's folder; joining an absolute one replaces that folder
  // altogether.
  const auto target = path.parent_path() / std::filesystem::read_symlink(path, error);
  if (error) {
    FailWith(error.value());
    return {};
  }
  const std::string name = target.filename();
  // Normally only the folder is resolved, so a target that is itself a link keeps its own name.
  // These endings name no entry of their own, so the whole path is resolved.
  if (name.empty() || name == "." || name == "..") return RealPath(target.string());
  return RealPath(target.parent_path().string()) + '\\' + name;
}

std::string CurrentFolder() {
  // With null and 0 `getcwd` allocates a buffer of the right size, which must go back through
  // `free`.
  const std::unique_ptr<char, void (*)(void*)> folder(getcwd(nullptr, 0), std::free);
  if (folder) return PortablePath(folder.get());
  FailWith();
  return {};
}

}  // namespace pelmo::platform
