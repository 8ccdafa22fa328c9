// A player's relation to a work: subscription, favourites and votes. Answers of the servers are
// cached for a minute, for the whole process.
#pragma once

#include <cstdint>
#include <optional>

#include "orva/space_work.h"
#include "work_records/work_caller.h"

namespace pelmo {

struct SpaceWorkCacheRecord {
  bool subscribed = false;
  uint32_t subscribed_tick = 0;  // time of the request in milliseconds; 0 without one
  bool favorite = false;
  uint32_t favorite_tick = 0;
  int32_t my_vote = 0;  // 0 to 5
  uint32_t my_vote_tick = 0;
};

/// Whether an answer from this time is still valid.
bool IsFresh(uint32_t tick);

std::optional<SpaceWorkCacheRecord> GetSpaceWorkCache(OrvaSpaceWorkID work, OrvaID player);
void SetSpaceWorkCache(const SpaceWorkCacheRecord& record, OrvaSpaceWorkID work, OrvaID player);

// These block. After a failure they return false or 0.

bool QuerySubscribe(const WorkCaller& caller, OrvaSpaceWorkID work);
bool QueryFavorite(const WorkCaller& caller, OrvaSpaceWorkID work);
int32_t QueryMyVote(const WorkCaller& caller, OrvaSpaceWorkID work);

}  // namespace pelmo
