#include "platform/folder_lock.h"

#include <fcntl.h>

#include <thread>

#include "platform/error.h"
#include "platform/file_descriptor.h"

namespace pelmo::platform {

std::unique_ptr<FolderLock> FolderLock::Take(const PathText& folder,
                                             std::chrono::milliseconds patience) {
  const std::string path = SystemPath(folder);
  const auto end = std::chrono::steady_clock::now() + patience;
  for (;;) {
    Descriptor opened = OpenDescriptor(path, O_RDONLY | O_DIRECTORY);
    if (!opened) {
      FailAt(path);
      return nullptr;
    }
    // Another folder may have taken its place before the lock was there.
    if (TryLockIfPossible(opened.get(), LOCK_EX) && IsFileAt(opened.get(), path)) {
      return std::unique_ptr<FolderLock>(new FolderLock(opened.Release()));
    }
    if (std::chrono::steady_clock::now() >= end) break;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  SetLastError(kSharingViolation);
  return nullptr;
}

FolderLock::~FolderLock() { UnlockAndClose(descriptor_); }

}  // namespace pelmo::platform
