#include "platform/folder_lock.h"

#include <fcntl.h>

#include "platform/error.h"
#include "platform/file_descriptor.h"

namespace pelmo::platform {

std::unique_ptr<FolderLock> FolderLock::Take(const PathText& folder) {
  const std::string path = SystemPath(folder);
  Descriptor opened = OpenDescriptor(path, O_RDONLY | O_DIRECTORY);
  if (!opened) {
    FailAt(path);
    return nullptr;
  }
  if (!TryLockIfPossible(opened.get(), LOCK_EX)) {
    SetLastError(kSharingViolation);
    return nullptr;
  }
  return std::unique_ptr<FolderLock>(new FolderLock(opened.Release()));
}

FolderLock::~FolderLock() { UnlockAndClose(descriptor_); }

}  // namespace pelmo::platform
