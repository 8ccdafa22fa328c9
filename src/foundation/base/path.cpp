#include "base/path.h"

#include <algorithm>
#include <array>
#include <vector>

#include "base/log.h"
#include "platform/file.h"
#include "platform/process.h"

namespace pelmo {
namespace {

constexpr std::string_view kSeparators = "\\/";

std::vector<std::string_view> SplitNames(std::string_view path) {
  std::vector<std::string_view> names;
  while (!path.empty()) {
    const std::string_view name = path.substr(0, path.find_first_of(kSeparators));
    if (!name.empty()) names.push_back(name);
    path.remove_prefix(std::min(name.size() + 1, path.size()));
  }
  return names;
}

const std::array<std::string, 4>& ModulePaths() {
  static const auto& paths = *new std::array<std::string, 4>([] {
    const std::string process = platform::ExecutablePath(), library = platform::LibraryPath();
    return std::array{Common::GetFolderOfPath(process), Common::GetFolderOfPath(library), process,
                      library};
  }());
  return paths;
}

}  // namespace

std::string GetModulePathPart(int part, bool* known) {
  const bool is_known = part >= kProcessFolder && part <= kLibraryFile;
  if (known) *known = is_known;
  return is_known ? ModulePaths()[static_cast<size_t>(part)] : std::string();
}

std::string GetModuleDirectory() { return GetModulePathPart(kLibraryFolder); }

std::string GetOrvaModulePath(std::string_view file_name,
                              std::initializer_list<std::string> other_folders) {
  if (file_name.empty()) {
    return ORVA_FAIL(std::string(), "[OrvaSDKGlobal]GetOrvaModulePath, input param is invalid");
  }
  ORVA_LOG(kTrace, "[OrvaSDKGlobal]GetOrvaModulePath, file_name = [{}]", file_name);

  std::vector<std::string> folders = {GetModulePathPart(kLibraryFolder),
                                      GetModulePathPart(kProcessFolder)};
  folders.insert(folders.end(), other_folders);
  for (const std::string& folder : folders) {
    if (folder.empty()) continue;
    std::string path = folder + '\\' + std::string(file_name);
    const bool exists = platform::PathExists(path);
    ORVA_LOG(kTrace, "[OrvaSDKGlobal]IsFileExist, file_path = [{}], ret = [{:d}]", path, exists);
    if (exists) return path;
  }
  return {};
}

std::string NormalizePath(std::string_view path, bool* inside) {
  if (inside) *inside = true;
  if (path.empty() || path == ".") return std::string(path);

  std::vector<std::string_view> kept;
  const auto is_drive = [&] { return kept.size() == 1 && kept.front().ends_with(':'); };
  for (std::string_view name : SplitNames(path)) {
    if (name == ".") continue;
    if (name != "..") {
      kept.push_back(name);
    } else if (!kept.empty() && kept.back() != ".." && !is_drive()) {
      kept.pop_back();
    } else {
      kept.push_back(name);
      if (inside) *inside = false;
    }
  }

  std::string result(IsPathSeparator(path.front()) ? 1 : 0, '\\');
  for (std::string_view name : kept) (result += name) += '\\';
  const bool ends_open = is_drive() || IsPathSeparator(path.back());
  if (!kept.empty() && !ends_open) result.pop_back();
  if (inside && result.empty()) *inside = false;
  return result;
}

std::string JoinPath4(std::string_view a, std::string_view b, std::string_view c,
                      std::string_view d, bool* inside) {
  std::string path(a);
  for (std::string_view part : {b, c, d}) {
    if (part.empty()) continue;
    if (!IsPathSeparator(part.front())) path += '\\';
    path += part;
  }
  return NormalizePath(path, inside);
}

std::string JoinPath(std::string_view a, std::string_view b, bool* inside) {
  return JoinPath4(a, b, {}, {}, inside);
}

namespace Common {

bool GetProcessDirectory(std::string* folder) {
  *folder = ModulePaths()[kProcessFolder];
  return !folder->empty();
}

bool GetProcessName(std::string* name) {
  const std::string& path = ModulePaths()[kProcessFile];
  *name = path.substr(path.rfind('\\') + 1);
  const size_t extension = name->find(".exe");
  if (extension == name->npos) return false;
  name->resize(extension);
  return true;
}

std::string GetParentFolder(std::string_view path) {
  std::string parent = NormalizePath(path);
  const size_t last = parent.size() > 1 ? parent.size() - 2 : 0;  // passes over a "\" at the end
  const size_t cut = parent.rfind('\\', last);
  if (cut != parent.npos) parent.resize(std::max<size_t>(cut, 1));  // "\" is above "\a"
  return parent;
}

std::string GetFolderOfPath(std::string_view path) {
  const size_t end = path.find_last_of(kSeparators);
  return std::string(path.substr(0, end == path.npos ? 0 : end));
}

std::string GetPathDirectory(std::string_view path) {
  const size_t end = path.find_last_of(kSeparators);
  return std::string(end == path.npos ? path : path.substr(0, end + 1));
}

}  // namespace Common
}  // namespace pelmo
