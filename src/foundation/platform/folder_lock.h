// A folder that one user at a time works in, over all processes and threads.
#pragma once

#include <chrono>
#include <memory>

#include "platform/file.h"

namespace pelmo::platform {

class FolderLock {
 public:
  /// Waits for whoever has it for as long as `patience`. Null (last error) when there is no such
  /// folder, or when somebody still has it: `kSharingViolation`. File systems that know no locks
  /// give it to everybody.
  static std::unique_ptr<FolderLock> Take(
      const PathText& folder, std::chrono::milliseconds patience = std::chrono::milliseconds(0));
  /// Also when the process is killed.
  ~FolderLock();
  FolderLock(const FolderLock&) = delete;
  FolderLock& operator=(const FolderLock&) = delete;

 private:
  explicit FolderLock(int descriptor) : descriptor_(descriptor) {}

  const int descriptor_;
};

}  // namespace pelmo::platform
