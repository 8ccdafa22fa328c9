#include "platform/named_memory.h"

#include <algorithm>
#include <string>
#include <vector>

#include "platform/error.h"
#include "platform/process.h"
#include "platform/shared_file.h"

namespace pelmo::platform {
namespace {

constexpr const char* kFolder = "/dev/shm/";

/// What all names of this user begin with.
std::string Prefix() { return Scope() + "." + std::to_string(CurrentUserId()) + "."; }

/// Empty (last error) when it is no name.
std::string PathOf(std::string_view name) {
  if (name.empty() || name.find('\0') != name.npos) {
    SetLastError(kInvalidParameter);
    return {};
  }
  std::string file = Prefix() + std::string(name);
  std::ranges::replace_if(
      file, [](char c) { return c == '\\' || c == '/'; }, '_');
  return kFolder + file;
}

/// Killed holders leave their files behind, also under names that nobody asks for again.
void RemoveUnheld() {
  const std::string prefix = Prefix();
  for (const FileInfo& file : ListFolder(kFolder).value_or(std::vector<FileInfo>())) {
    if (!file.name.starts_with(prefix)) continue;
    DeleteFile(PathText::AsSpelt(PathOf(std::string_view(file.name).substr(prefix.size()))));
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
}

std::unique_ptr<NamedMemory> NamedMemory::Create(std::string_view name, size_t size) {
  const PathText path = PathText::AsSpelt(PathOf(name));
  if (path.utf8().empty() || size == 0) {
    SetLastError(kInvalidParameter);
    return nullptr;
  }
  const uint32_t error_before = LastError();
  for (;;) {
    auto file = SharedFile::OpenUsed(path);
    const bool existed = file != nullptr;
    if (!file && LastError() == kFileNotFound) file = SharedFile::Create(path, size);
    if (!file && LastError() == kAlreadyExists) continue;
    if (!file) return nullptr;
    if (file->bytes().size() < size) {
      SetLastError(kAccessDenied);
      return nullptr;
    }
    if (!existed) RemoveUnheld();
    SetLastError(error_before);
    return std::unique_ptr<NamedMemory>(new NamedMemory(path, std::move(file), size, existed));
  }
}

std::unique_ptr<NamedMemory> NamedMemory::Open(std::string_view name) {
  const PathText path = PathText::AsSpelt(PathOf(name));
  auto file = path.utf8().empty() ? nullptr : SharedFile::OpenUsed(path);
  if (!file) return nullptr;
  const size_t size = file->bytes().size();
  return std::unique_ptr<NamedMemory>(new NamedMemory(path, std::move(file), size, true));
}

}  // namespace pelmo::platform
