#include "base/path.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <utility>
#include <vector>

#include "platform/process.h"
#include "platform/text.h"

namespace pelmo {
namespace {

template <typename Char>
using View = std::basic_string_view<Char>;
template <typename Char>
using Text = std::basic_string<Char>;

template <typename Char>
constexpr Char kSeparators[] = {'\\', '/', 0};

template <typename Char>
std::vector<View<Char>> SplitNames(View<Char> path) {
  std::vector<View<Char>> names;
  while (!path.empty()) {
    const View<Char> name = path.substr(0, path.find_first_of(kSeparators<Char>));
    if (!name.empty()) names.push_back(name);
    path.remove_prefix(std::min(name.size() + 1, path.size()));
  }
  return names;
}

template <typename Char>
Text<Char> Normalize(View<Char> path, bool* inside) {
  constexpr Char kHere[] = {'.', 0}, kUp[] = {'.', '.', 0};
  if (inside) *inside = true;
  if (path.empty() || path == kHere) return Text<Char>(path);

  std::vector<View<Char>> kept;
  const auto is_drive = [&] { return kept.size() == 1 && kept.front().ends_with(':'); };
  for (View<Char> name : SplitNames(path)) {
    if (name == kHere) continue;
    if (name != kUp) {
      kept.push_back(name);
    } else if (!kept.empty() && kept.back() != kUp && !is_drive()) {
      kept.pop_back();
    } else {
      kept.push_back(name);
      if (inside) *inside = false;
    }
  }

  Text<Char> result(IsPathSeparator(path.front()) ? 1 : 0, '\\');
  for (View<Char> name : kept) (result += name) += '\\';
  const bool ends_open = is_drive() || IsPathSeparator(path.back());
  if (!kept.empty() && !ends_open) result.pop_back();
  if (inside && result.empty()) *inside = false;
  return result;
}

template <typename Char>
Text<Char> Join(View<Char> first, std::initializer_list<View<Char>> others, bool* inside) {
  Text<Char> path(first);
  for (View<Char> other : others) {
    if (other.empty()) continue;
    if (!IsPathSeparator(other.front())) path += '\\';
    path += other;
  }
  return Normalize<Char>(path, inside);
}

template <typename Char>
Text<Char> ParentFolder(View<Char> path) {
  Text<Char> parent = Normalize(path, nullptr);
  const size_t last = parent.size() > 1 ? parent.size() - 2 : 0;  // passes over a "\" at the end
  const size_t cut = parent.rfind('\\', last);
  if (cut != parent.npos) parent.resize(std::max<size_t>(cut, 1));  // "\" is above "\a"
  return parent;
}

/// How many characters stand before the last separator; nothing without one.
template <typename Char>
size_t FolderLength(View<Char> path) {
  const size_t end = path.find_last_of(kSeparators<Char>);
  return end == path.npos ? 0 : end;
}

template <typename Char>
Text<Char> PathDirectory(View<Char> path) {
  const size_t end = path.find_last_of(kSeparators<Char>);
  return Text<Char>(end == path.npos ? path : path.substr(0, end + 1));
}

const std::array<std::u16string, 4>& ModulePaths() {
  static const auto& paths = *new std::array<std::u16string, 4>([] {
    const std::u16string process = platform::ToWide(platform::ExecutablePath());
    const std::u16string library = platform::ToWide(platform::LibraryPath());
    return std::array{Common::GetFolderOfPath(process), Common::GetFolderOfPath(library), process,
                      library};
  }());
  return paths;
}

bool GiveModulePath(ModulePathPart part, std::u16string* path) {
  *path = ModulePaths()[part];
  return !path->empty();
}

}  // namespace

std::u16string GetModulePathPart(int part, bool* known) {
  const bool is_known = part >= kProcessFolder && part <= kLibraryFile;
  if (known) *known = is_known;
  return is_known ? ModulePaths()[static_cast<size_t>(part)] : std::u16string();
}

std::u16string GetModuleDirectory() { return GetModulePathPart(kLibraryFolder); }

std::u16string NormalizePath(std::u16string_view path, bool* inside) {
  return Normalize(path, inside);
}
std::string NormalizePath(std::string_view path, bool* inside) { return Normalize(path, inside); }

std::u16string JoinPath4(std::u16string_view a, std::u16string_view b, std::u16string_view c,
                         std::u16string_view d, bool* inside) {
  return Join(a, {b, c, d}, inside);
}
std::string JoinPath4(std::string_view a, std::string_view b, std::string_view c,
                      std::string_view d, bool* inside) {
  return Join(a, {b, c, d}, inside);
}
std::u16string JoinPath(std::u16string_view a, std::u16string_view b, bool* inside) {
  return Join(a, {b}, inside);
}
std::string JoinPath(std::string_view a, std::string_view b, bool* inside) {
  return Join(a, {b}, inside);
}

namespace Common {

bool GetCurrentModulePath(std::u16string* path) { return GiveModulePath(kLibraryFile, path); }
bool GetCurrentModuleDirectory(std::u16string* folder) {
  return GiveModulePath(kLibraryFolder, folder);
}
bool GetProcessDirectory(std::u16string* folder) { return GiveModulePath(kProcessFolder, folder); }

bool GetProcessName(std::u16string* name) {
  const std::u16string& path = ModulePaths()[kProcessFile];
  *name = path.substr(path.rfind(u'\\') + 1);
  const size_t extension = name->find(u".exe");
  if (extension == name->npos) return false;
  name->resize(extension);
  return true;
}

std::u16string GetParentFolder(std::u16string_view path) { return ParentFolder(path); }
std::string GetParentFolder(std::string_view path) { return ParentFolder(path); }
std::u16string GetFolderOfPath(std::u16string_view path) {
  return std::u16string(path.substr(0, FolderLength(path)));
}
std::string GetFolderOfPath(std::string_view path) {
  return std::string(path.substr(0, FolderLength(path)));
}
std::u16string GetPathDirectory(std::u16string_view path) { return PathDirectory(path); }
std::string GetPathDirectory(std::string_view path) { return PathDirectory(path); }

}  // namespace Common
}  // namespace pelmo
