// A folder that one user at a time works in, over all processes and threads.
#pragma once

#include <chrono>
#include <memory>

#include "platform/file.h"

namespace pelmo::platform {

class FolderLock {
 public:
  /// Waits up to `patience` while another user has the lock. Null (last error) when there is no
  /// such folder, or when the other user still has the lock: `kSharingViolation`. On file systems
  /// without locks everybody gets it.
  static std::unique_ptr<FolderLock> Take(
      const PathText& folder, std::chrono::milliseconds patience = std::chrono::milliseconds(0));
  /// Releases the lock. The system does so too when the process is killed.
  ~FolderLock();
  FolderLock(const FolderLock&) = delete;
  FolderLock& operator=(const FolderLock&) = delete;

 private:
  explicit FolderLock(int descriptor) : descriptor_(descriptor) {}

  const int descriptor_;
};

}  // namespace pelmo::platform
