// The numbers of positive and negative votes for works. They are cached for a day, for the whole
// process.
#pragma once

#include <map>
#include <set>

#include "orva/space_work.h"
#include "work_records/work_caller.h"

namespace pelmo {

using VoteDetails = OrvaArray<OrvaSpaceWorkVoteDetail>;

/// Fills in the votes of the works. Blocks. When the servers can't be reached, this returns false
/// and fills in only cached ones.
bool SyncQueryVoteDetail(const WorkCaller& caller, const std::set<OrvaSpaceWorkID>& works,
                         std::map<OrvaSpaceWorkID, VoteDetails>* details);

}  // namespace pelmo
