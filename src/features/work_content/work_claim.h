// Says that somebody writes into a work's folder: one run, or one repair, over all objects and
// processes. Who holds the claim for a work need not fear for its temp area.
#pragma once

#include <memory>
#include <string>

#include "orva/space_work.h"
#include "platform/folder_lock.h"

namespace pelmo {

class WorkClaim {
 public:
  /// Makes the folder when it is missing. Null while somebody else has the claim. Where the folder
  /// cannot be made, the claim holds for this process only.
  static std::unique_ptr<WorkClaim> Take(OrvaSpaceWorkID work, const std::string& work_folder);
  ~WorkClaim();
  WorkClaim(const WorkClaim&) = delete;
  WorkClaim& operator=(const WorkClaim&) = delete;

 private:
  explicit WorkClaim(OrvaSpaceWorkID work) : work_(work) {}

  const OrvaSpaceWorkID work_;
  std::unique_ptr<platform::FolderLock> lock_;
};

}  // namespace pelmo
