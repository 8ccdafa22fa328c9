// The exclusive right to write to a work's folder on this machine, among all objects and processes.
#pragma once

#include <memory>
#include <string>

#include "orva/space_work.h"
#include "platform/folder_lock.h"

namespace pelmo {

class WorkClaim {
 public:
  /// Creates the folder when it is missing. Null while another run has the claim. If the folder
  /// can't be created, the claim only counts in this process.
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
