#include "works/space_work.h"

namespace pelmo {

OrvaResult SpaceWork::StartSync(const OrvaBaseString& /*user_data*/) { return kErrorUnimplemented; }

OrvaResult SpaceWork::GetSyncProgress(OrvaSpaceWorkSyncProgress* /*progress*/) {
  return kErrorUnimplemented;
}

OrvaResult SpaceWork::CancelSync() { return kErrorUnimplemented; }

/// Ends what runs for the work.
void SpaceWork::EndSync() {}

}  // namespace pelmo
