#include "vfs/win_file_sys.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "package/error.h"
#include "package/path.h"
#include "platform/error.h"
#include "platform/text.h"

namespace pelmo::vfs {
namespace {

using platform::Access;
using platform::Disposition;
using platform::File;
using platform::Share;

/// The entries of a folder as they were when the listing began, in the order of packages.
class WinFileIterator final : public IFileIterator {
 public:
  explicit WinFileIterator(std::vector<platform::FileInfo> entries) {
    for (auto& entry : entries) entries_.emplace_back(platform::Utf8ToWide(entry.name), entry);
    std::sort(entries_.begin(), entries_.end(),
              [](const auto& a, const auto& b) { return PathLess()(a.first, b.first); });
  }

  bool Next(VFSFileInfo* info) {
    if (next_ == entries_.size()) return false;
    const auto& [name, entry] = entries_[next_++];
    *info = {};
    info->SetName(name);
    info->size = entry.is_folder() ? 0 : static_cast<uint32_t>(entry.size);
    info->attributes = entry.attributes;
    return true;
  }

 private:
  std::vector<std::pair<std::u16string, platform::FileInfo>> entries_;
  size_t next_ = 0;
};

uint32_t SizeOf(const File& file) {
  const auto size = file.Size();
  if (size) return static_cast<uint32_t>(*size);
  SetLastError(kErrorSeek);
  return kInvalidSize;
}

bool ClimbsUp(std::u16string_view path) {
  for (size_t start = 0; start <= path.size();) {
    const size_t end = std::min(path.find_first_of(u"\\/", start), path.size());
    if (path.substr(start, end - start) == u"..") return true;
    start = end + 1;
  }
  return false;
}

}  // namespace

WinFileSys::~WinFileSys() { Unload(); }

uint32_t WinFileSys::Load(std::u16string_view path, std::string_view /*key*/, bool /*read_only*/,
                          uint32_t* /*file_count*/) {
  if (!VFS_PathExists(path)) return Fail(kErrorNotFound);
  if (!VFS_IsDirectory(path)) return Fail(kErrorNotAFolder);
  root_ = path;
  return id_ = file_sys_ids_.Alloc();
}

bool WinFileSys::Unload() {
  for (const auto& [id, record] : open_files_) file_ids_.Release(id);
  open_files_.clear();
  if (id_ != 0) file_sys_ids_.Release(std::exchange(id_, 0));
  root_.clear();
  return true;
}

// Names come from packages too, whose makers may want to write outside of the folder.
std::u16string WinFileSys::GetFullPath(std::u16string_view path) const {
  if (ClimbsUp(path)) return {};
  return path == u"\\" ? root_ : VFS_JoinPath(root_, path);
}

std::optional<File> WinFileSys::OpenForReading(std::u16string_view path) const {
  auto file =
      File::Open(GetFullPath(path), Access::kRead, Share::kRead, Disposition::kOpenExisting);
  if (!file) SetLastError(kErrorOpen);
  return file;
}

uint32_t WinFileSys::OpenFile(std::u16string_view path) {
  auto file = OpenForReading(path);
  if (!file) return 0;
  const uint32_t id = file_ids_.Alloc();
  open_files_[id].file = std::move(*file);
  return id;
}

WinFileSys::OpenFileRecord* WinFileSys::Find(uint32_t file) {
  const auto found = open_files_.find(file);
  if (found != open_files_.end()) return &found->second;
  SetLastError(kErrorInvalidArgument);
  return nullptr;
}

bool WinFileSys::CloseFile(uint32_t file) {
  OpenFileRecord* record = Find(file);
  if (!record) return false;
  const bool closed = record->file.Close();
  if (!closed) SetLastError(kErrorClose);
  open_files_.erase(file);
  file_ids_.Release(file);
  return closed;
}

bool WinFileSys::ReadFile(uint32_t file, std::span<std::byte> buffer, uint32_t* read) {
  *read = 0;
  OpenFileRecord* record = Find(file);
  if (!record) return false;
  const auto done = record->file.ReadAt(record->position, buffer);
  if (!done) return Fail(kErrorRead);
  *read = static_cast<uint32_t>(*done);
  record->position += *read;
  return true;
}

int32_t WinFileSys::SeekFile(uint32_t file, int32_t offset, uint32_t origin) {
  OpenFileRecord* record = Find(file);
  if (!record) return -1;
  int64_t position = offset;
  if (origin == 1) position += record->position;
  if (origin == 2) {
    const uint32_t size = SizeOf(record->file);
    if (size == kInvalidSize) return -1;
    position += size;
  }
  if (position < 0 || position > INT32_MAX) {
    SetLastError(kErrorSeek);
    return -1;
  }
  record->position = static_cast<uint32_t>(position);
  return static_cast<int32_t>(position);
}

uint32_t WinFileSys::GetFileSizeByPath(std::u16string_view path) {
  const auto file = OpenForReading(path);
  return file ? SizeOf(*file) : kInvalidSize;
}

uint32_t WinFileSys::GetFileSize(uint32_t file) {
  const OpenFileRecord* record = Find(file);
  return record ? SizeOf(record->file) : kInvalidSize;
}

bool WinFileSys::FileExists(std::u16string_view path) { return VFS_PathExists(GetFullPath(path)); }

bool WinFileSys::GetFileInfo(std::u16string_view path, VFSFileInfo* info) {
  const auto found = platform::GetFileInfo(GetFullPath(path));
  if (!found) return Fail(kErrorNotFound);
  *info = {};
  info->SetName(VFS_GetLastPathPart(path));
  info->size = found->is_folder() ? 0 : static_cast<uint32_t>(found->size);
  info->attributes = found->attributes;
  return true;
}

std::unique_ptr<IFileIterator> WinFileSys::FindFirstChild(std::u16string_view path,
                                                          VFSFileInfo* info) {
  const std::u16string folder = GetFullPath(path);
  auto entries = platform::ListFolder(folder);
  if (!entries) {
    if (VFS_IsDirectory(folder)) SetLastError(kErrorRead);
    return nullptr;
  }
  auto iterator = std::make_unique<WinFileIterator>(std::move(*entries));
  if (!iterator->Next(info)) return nullptr;
  return iterator;
}

bool WinFileSys::FindNextChild(IFileIterator& iterator, VFSFileInfo* info) {
  return static_cast<WinFileIterator&>(iterator).Next(info);
}

bool WinFileSys::CreateFile(std::u16string_view path, bool is_folder, uint8_t /*filter_id*/,
                            uint32_t /*piece_size*/) {
  const std::u16string full_path = GetFullPath(path);
  const bool created =
      is_folder ? platform::CreateFolder(full_path)
                : File::Open(full_path, Access::kWrite, Share::kRead, Disposition::kCreateNew)
                      .has_value();
  if (created) return true;
  const uint32_t error = platform::LastError();
  const bool exists = error == platform::kFileExists || error == platform::kAlreadyExists;
  return Fail(exists ? kErrorExists : kErrorCreate);
}

bool WinFileSys::FillFile(std::u16string_view path, std::span<const std::byte> data,
                          uint32_t total_size) {
  auto file =
      File::Open(GetFullPath(path), Access::kWrite, Share::kRead, Disposition::kOpenExisting);
  if (!file) return Fail(kErrorOpen);
  const auto size = file->Size();
  if (!size) return Fail(kErrorSeek);
  if (*size + data.size() > total_size) {
    VFS_LogError("VFileSys::FillFile() 分次写入数据时，源数据大小有误，终止写入");
    return Fail(kErrorInvalidArgument);
  }
  if (!file->WriteAt(*size, data)) return Fail(kErrorWrite);
  return file->Close() || Fail(kErrorClose);
}

bool WinFileSys::DeleteFile(std::u16string_view path) {
  const std::u16string full_path = GetFullPath(path);
  const auto info = platform::GetFileInfo(full_path);
  if (!info) return Fail(kErrorNotFound);
  const bool is_link = (info->attributes & platform::kAttributeLink) != 0;
  const bool deleted = info->is_folder() && !is_link ? platform::RemoveFolder(full_path)
                                                     : platform::DeleteFile(full_path);
  return deleted || Fail(kErrorDelete);
}

}  // namespace pelmo::vfs
