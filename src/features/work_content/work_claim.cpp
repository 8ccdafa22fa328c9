#include "work_content/work_claim.h"

#include <set>

#include "base/common.h"
#include "base/guarded.h"
#include "platform/error.h"

namespace pelmo {
namespace {

/// The works whose folders this process has claimed.
Guarded<std::set<OrvaSpaceWorkID>>& SyncingSpaceWorks() {
  static auto& works = *new Guarded<std::set<OrvaSpaceWorkID>>;
  return works;
}

}  // namespace

std::unique_ptr<WorkClaim> WorkClaim::Take(OrvaSpaceWorkID work, const std::string& work_folder) {
  const bool is_free =
      SyncingSpaceWorks().With([work](auto& works) { return works.insert(work).second; });
  if (!is_free) return nullptr;
  std::unique_ptr<WorkClaim> claim(new WorkClaim(work));
  if (work_folder.empty() || !Common::CreateDirectoryRecursively(work_folder)) return claim;
  claim->lock_ = platform::FolderLock::Take(work_folder);
  if (!claim->lock_ && platform::LastError() == platform::kSharingViolation) return nullptr;
  return claim;
}

WorkClaim::~WorkClaim() {
  lock_.reset();
  SyncingSpaceWorks().With([this](auto& works) { works.erase(work_); });
}

}  // namespace pelmo
