// The exclusive right to write to a work's folder on this machine, among all objects and processes.
//
// A run that is going on keeps other runs away. Whoever is about to end only lets the next run of
// this process wait.
#pragma once

#include <memory>
#include <string>

#include "orva/space_work.h"
#include "platform/folder_lock.h"

namespace pelmo {

class WorkClaim {
 public:
  enum class Holder {
    kRun,
    kEndingRun,  // cancelled or released
    kShortTask   // also a run that has nothing left to do
  };

  /// For a run. Creates the folder when it is missing, and never waits. Null while another run has
  /// the claim. If the folder can't be created, the claim only counts in this process.
  static std::unique_ptr<WorkClaim> Take(OrvaSpaceWorkID work, const std::string& work_folder);
  /// For a short task, which lets the next run wait. Waits for other short tasks, but not for runs.
  static std::unique_ptr<WorkClaim> TakeBriefly(OrvaSpaceWorkID work,
                                                const std::string& work_folder);
  ~WorkClaim();
  WorkClaim(const WorkClaim&) = delete;
  WorkClaim& operator=(const WorkClaim&) = delete;

  /// Must be called when the run is about to end. The holder only changes to a later kind.
  void SetHolder(Holder holder);
  /// Whether earlier claims to the work still exist. Until then the folder must not be used.
  bool IsWaiting() const;
  /// Waits for the end of earlier claims. False when the library stops before.
  bool Await() const;

 private:
  struct Claims;

  WorkClaim(OrvaSpaceWorkID work, const std::string& folder, Holder holder,
            std::shared_ptr<platform::FolderLock> lock)
      : work_(work), folder_(folder), holder_(holder), lock_(std::move(lock)) {}
  static std::unique_ptr<WorkClaim> Make(OrvaSpaceWorkID work, const std::string& folder,
                                         Holder holder);

  const OrvaSpaceWorkID work_;
  const std::string folder_;
  Holder holder_;
  std::shared_ptr<platform::FolderLock> lock_;  // a waiting claim shares that of the earlier one
};

}  // namespace pelmo
