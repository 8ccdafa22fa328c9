#include "platform/named_memory.h"

#include <algorithm>
#include <string>
#include <vector>

#include "platform/error.h"
#include "platform/process.h"
#include "platform/shared_file.h"

namespace pelmo::platform {
namespace {

/// Empty (last error) when it is no name, or when this user can have no folder there.
std::string PathOf(std::string_view name) {
  if (name.empty() || name == "." || name == ".." || name.find('\0') != name.npos) {
    SetLastError(kInvalidParameter);
    return {};
  }
  const std::string folder = OwnFolder("/dev/shm");
  if (folder.empty()) return {};
  std::string file(name);
  std::ranges::replace_if(
      file, [](char c) { return c == '\\' || c == '/'; }, '_');
  return folder + "/" + file;
}

PathText FolderOf(const PathText& path) {
  return PathText::AsSpelt(path.utf8().substr(0, path.utf8().rfind('/')));
}

/// By the last error: another process has made the memory meanwhile, or has removed the folder.
bool HaveOthersInterfered() {
  return LastError() == kAlreadyExists || LastError() == kFileNotFound ||
         LastError() == kPathNotFound;
}

/// Killed holders leave their files behind, also under names that nobody asks for again.
void RemoveUnheldBeside(const PathText& path) {
  for (const FileInfo& file : ListFolder(FolderOf(path)).value_or(std::vector<FileInfo>())) {
    DeleteFile(PathText::AsSpelt(FolderOf(path).utf8() + "/" + file.name));
  }
}

}  // namespace

NamedMemory::NamedMemory(const PathText& path, std::unique_ptr<SharedFile> file, size_t size,
                         bool existed)
    : path_(path), file_(std::move(file)), bytes_(file_->bytes().first(size)), existed_(existed) {}

NamedMemory::~NamedMemory() {
  file_.reset();
  const KeepLastError keep;
  DeleteFile(path_);
  RemoveFolder(FolderOf(path_));  // unless there is more in it
}

std::unique_ptr<NamedMemory> NamedMemory::Create(std::string_view name, size_t size) {
  if (size == 0) {
    SetLastError(kInvalidParameter);
    return nullptr;
  }
  constexpr int kMostTries = 1000;  // without /proc, each one fails as if others had interfered
  const uint32_t error_before = LastError();
  for (int tries = 1;; ++tries) {
    const PathText path = PathText::AsSpelt(PathOf(name));
    if (path.utf8().empty()) return nullptr;
    auto file = SharedFile::OpenUsed(path);
    const bool existed = file != nullptr;
    if (!file && LastError() == kFileNotFound) file = SharedFile::Create(path, size);
    if (!file && HaveOthersInterfered() && tries < kMostTries) continue;
    if (!file) return nullptr;
    if (file->bytes().size() < size) {
      SetLastError(kAccessDenied);
      return nullptr;
    }
    if (!existed) RemoveUnheldBeside(path);
    SetLastError(error_before);
    return std::unique_ptr<NamedMemory>(new NamedMemory(path, std::move(file), size, existed));
  }
}

std::unique_ptr<NamedMemory> NamedMemory::Open(std::string_view name) {
  const PathText path = PathText::AsSpelt(PathOf(name));
  if (path.utf8().empty()) return nullptr;
  auto file = SharedFile::OpenUsed(path);
  if (!file) {
    if (LastError() == kPathNotFound) SetLastError(kFileNotFound);
    const KeepLastError keep;
    RemoveFolder(FolderOf(path));  // it may have been made just now
    return nullptr;
  }
  const size_t size = file->bytes().size();
  return std::unique_ptr<NamedMemory>(new NamedMemory(path, std::move(file), size, true));
}

}  // namespace pelmo::platform
