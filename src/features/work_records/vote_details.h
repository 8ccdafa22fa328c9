// How many players like works, and how many do not. Kept for a day, for the whole process.
#pragma once

#include <map>
#include <set>

#include "orva/space_work.h"
#include "work_records/work_caller.h"

namespace pelmo {

using VoteDetails = OrvaArray<OrvaSpaceWorkVoteDetail>;

/// Blocks. False when the servers could not be asked: then only the known ones are there.
bool SyncQueryVoteDetail(const WorkCaller& caller, const std::set<OrvaSpaceWorkID>& works,
                         std::map<OrvaSpaceWorkID, VoteDetails>* details);

}  // namespace pelmo
