#include "storage/storage_folder.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/common.h"
#include "base/folder_tree.h"
#include "base/log.h"
#include "platform/clock.h"
#include "platform/error.h"
#include "platform/folder_lock.h"
#include "platform/replacement.h"
#include "platform/text.h"

namespace pelmo {
namespace {

constexpr std::chrono::seconds kPatience{10};  // with other processes that change the description

bool IsMissing(uint32_t error) {
  return error == platform::kFileNotFound || error == platform::kPathNotFound;
}

/// Calls `visit` for each file below `folder + prefix`, with its path relative to `folder`. False
/// (last error) when the list may be incomplete.
template <typename Visit>
bool VisitFiles(const std::string& folder, const std::string& prefix, const Visit& visit) {
  const FolderTree tree = ReadFolderTree(folder + prefix);
  for (const TreeEntry& entry : tree.entries) {
    if (!entry.info.is_folder()) visit(prefix + platform::PortablePath(entry.path), entry.info);
  }
  if (tree.error != 0) platform::SetLastError(tree.error);
  return tree.error == 0;
}

}  // namespace

std::string NormalizeFileName(std::string_view name) {
  std::string normal = platform::PortablePath(name);
  Common::ReplaceAll(&normal, R"(\\)", R"(\)");
  return normal.erase(0, normal.find_first_not_of('\\'));
}

std::string StorageFolder::GetFileFullPath(std::string_view name) const {
  const bool is_file = !name.empty() && !IsPathSeparator(name.back());
  const bool has_drive = name.size() > 1 && name[1] == ':';
  bool inside = false;
  NormalizePath(name, &inside);
  if (is_file && !has_drive && inside && name.find('\0') == name.npos) {
    return FilesPath().append(name);
  }
  platform::SetLastError(platform::kFileNotFound);
  return {};
}

std::shared_ptr<const Descriptions> StorageFolder::Read() {
  const auto file = platform::GetFileInfo(description_path_);
  if (!file && !IsMissing(platform::LastError())) return nullptr;
  const int64_t write_time = file ? file->write_time : 0;
  const uint64_t size = file ? file->size : 0;
  return known_.With([&](Known& known) -> std::shared_ptr<const Descriptions> {
    if (known.descriptions && known.write_time == write_time && known.size == size) {
      return known.descriptions;
    }
    auto loaded = Load();
    if (!loaded) return nullptr;
    known = {std::make_shared<const Descriptions>(*std::move(loaded)), write_time, size};
    return known.descriptions;
  });
}

std::optional<StorageFileDescription> StorageFolder::Find(std::string_view name) {
  const auto descriptions = Read();
  if (!descriptions) return std::nullopt;
  const auto found = descriptions->find(name);
  return found == descriptions->end() ? std::nullopt : std::optional(found->second);
}

std::string StorageFolder::NameOf(std::string_view name) {
  std::string normal = NormalizeFileName(name);
  const auto files = Read();
  if (!files || files->contains(normal)) return normal;
  const auto known = std::ranges::find_if(
      *files, [&](const auto& file) { return platform::SameName(file.first, normal); });
  if (known != files->end()) return known->first;
  // A new save takes over the spelling of existing folders.
  const size_t length = normal.rfind('\\');
  if (length == normal.npos) return normal;
  const std::string path =
      platform::PortablePath(platform::SystemPath(FilesPath() + normal.substr(0, length)));
  const std::string found = path.substr(path.size() - std::min(path.size(), length));
  if (platform::SameName(found, normal.substr(0, length))) normal.replace(0, length, found);
  return normal;
}

std::optional<Descriptions> StorageFolder::Load() const {
  const auto text = platform::ReadWholeFile(description_path_);
  Descriptions descriptions;
  if (!text) {
    return IsMissing(platform::LastError()) ? std::optional(descriptions) : std::nullopt;
  }
  if (ParseDescriptions(*text, &descriptions)) {
    // The save of a record without a name must be one of the files that no record names.
    if (descriptions.erase("") != 0) descriptions.merge(DescribeFiles());
    return descriptions;
  }
  ORVA_LOG(kError,
           "[StorageHvbHelper][ParseDescriptionJsonFile] parse file failed, file path is {}",
           description_path_.utf8());
  return DescribeFiles();
}

Descriptions StorageFolder::DescribeFiles() const {
  Descriptions descriptions;
  ForEachFile([&](const std::string& name, const platform::FileInfo& file) {
    StorageFileDescription& description = descriptions[name];
    description.Filename = name;
    description.Modify = '1';
    description.Timestamp = std::to_string(Common::FileTimeToUnixTime(file.write_time));
  });
  return descriptions;
}

bool StorageFolder::Change(const std::function<void(Descriptions&)>& change) {
  const auto lock = platform::FolderLock::Take(root_, kPatience);
  const auto now = lock ? Read() : nullptr;
  if (!now) {
    return ORVA_FAIL(false,
                     "[StorageHvbHelper][SaveDescritpionJsonFile] Read File Failed, FilePath={}"
                     "error code={}",
                     description_path_.utf8(), platform::LastError());
  }
  std::call_once(is_tidy_, [this] { RemoveLeftovers(); });
  Descriptions next = *now;
  change(next);
  if (next == *now) return true;
  if (!platform::ReplaceFile(description_path_, DescriptionsToText(next))) {
    return ORVA_FAIL(false,
                     "[StorageHvbHelper][SaveDescritpionJsonFile] write file FilePath={}error:{}",
                     description_path_.utf8(), platform::LastError());
  }
  return true;
}

bool StorageFolder::SetAside(const std::string& name) const {
  const std::string path = GetFileFullPath(name);
  if (!platform::FileExists(path)) return true;
  const std::string folder = "files_" + std::to_string(platform::UnixSeconds()) + "_replaced\\";
  return Common::MoveFile(path, root_ + folder + name);
}

std::optional<uint64_t> StorageFolder::SharedSize() {
  const auto files = Read();
  if (!files) return std::nullopt;
  uint64_t size = 0;
  for (const auto& [name, file] : *files) {
    if (file.is_shared()) size += Common::GetFileSize(GetFileFullPath(name));
  }
  return size;
}

/// Deletes temporary files of processes that were killed. Nobody writes a description now, since
/// the caller holds its lock; a save that is being written is open, and can't be deleted.
void StorageFolder::RemoveLeftovers() const {
  const auto remove = [this](const std::string& name, const platform::FileInfo& file) {
    if (platform::IsReplacement(file.name)) platform::DeleteFile(root_ + name);
  };
  for (const auto& file : platform::ListFolder(root_).value_or(std::vector<platform::FileInfo>())) {
    remove(file.name, file);
  }
  VisitFiles(root_, "files\\", remove);
}

bool StorageFolder::ForEachFile(const Visit& visit) const {
  if (!platform::PathExists(FilesPath())) return true;
  return VisitFiles(FilesPath(), "", [&](const std::string& name, const platform::FileInfo& file) {
    if (!platform::IsReplacement(file.name)) visit(name, file);
  });
}

}  // namespace pelmo
