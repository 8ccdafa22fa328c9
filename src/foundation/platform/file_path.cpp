#include <dirent.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <memory>

#include "platform/error.h"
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
  text = text.substr(0, text.find('\0'));
  std::string path;
  path.reserve(text.size());
  if (HasDrive(text)) {
    text.remove_prefix(2);
    path = '/';
  }
  for (const char c : text) {
    const bool separates = c == '\\' || c == '/';
    if (!separates) {
      path += c;
    } else if (path.empty() || path.back() != '/') {
      path += '/';
    }
  }
  if (path.size() > 1 && path.back() == '/') path.pop_back();
  return path;
}

bool IsThere(const std::string& system_path) {
  struct stat status;
  return lstat(system_path.c_str(), &status) == 0;
}

/// The entry of a folder ("" is the current one) that differs from `name` in letter case only;
/// of several, always the same one. Empty when there is none.
std::string FindOtherSpelling(const std::string& folder, std::string_view name) {
  std::string found;
  const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(folder.empty() ? "." : folder.c_str()),
                                                    closedir);
  while (const dirent* entry = entries ? readdir(entries.get()) : nullptr) {
    if (SameName(entry->d_name, name) && (found.empty() || entry->d_name < found)) {
      found = entry->d_name;
    }
  }
  return found;
}

}  // namespace

PathText::PathText(std::u16string_view wide) : utf8_(ToUtf8(wide)) {}

PathText PathText::AsSpelt(const PathText& path) {
  PathText exact = path;
  exact.is_as_spelt_ = true;
  return exact;
}

std::string SystemPath(const PathText& text) {
  const std::string path = WithPlainSeparators(text.utf8());
  if (text.is_as_spelt() || path.empty() || path.size() >= PATH_MAX || IsThere(path)) return path;

  // Mostly only the last name is missing: go back to the last folder that is there.
  size_t known = path.size();
  do {
    known = path.rfind('/', known - 1);
  } while (known != path.npos && known > 0 && !IsThere(path.substr(0, known)));

  size_t at = known == path.npos ? 0 : known + 1;
  std::string found = path.substr(0, at);
  while (at < path.size()) {
    const size_t end = std::min(path.find('/', at), path.size());
    std::string name = path.substr(at, end - at);
    if (!IsThere(found + name)) name = FindOtherSpelling(found, name);
    if (name.empty()) return found + path.substr(at);
    found += name;
    if (end < path.size()) found += '/';
    at = end + 1;
  }
  return found;
}

std::string PortablePath(std::string_view system_path) {
  std::string path(system_path);
  std::ranges::replace(path, '/', '\\');
  return path;
}

std::string CurrentFolder() {
  const std::unique_ptr<char, void (*)(void*)> folder(getcwd(nullptr, 0), std::free);
  if (folder) return PortablePath(folder.get());
  FailWith();
  return {};
}

}  // namespace pelmo::platform
