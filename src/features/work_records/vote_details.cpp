#include "work_records/vote_details.h"

#include <utility>

#include "base/log.h"
#include "core/sdk_global.h"
#include "orva/share/proto/cs/user_space_message.pb.h"
#include "work_records/timed_cache.h"

namespace pelmo {
namespace {

TimedCache<OrvaSpaceWorkID, VoteDetails>& Cache() {
  constexpr uint64_t kDay = 86'400'000;
  static auto& cache = *new TimedCache<OrvaSpaceWorkID, VoteDetails>(kDay);
  return cache;
}

using Stats = ::orva::GetScoreStatsResponse::SpaceWorkScoreStats;

VoteDetails DetailsOf(const Stats& stats) {
  constexpr int32_t kBestScore = 5, kFirstGoodScore = 3;
  VoteDetails details;
  for (const auto& line : stats.stats()) {
    if (line.score() > kBestScore) continue;
    const bool is_good = line.score() >= kFirstGoodScore;
    details.PushBack(
        {is_good ? kOrvaSpaceWorkRatingLike : kOrvaSpaceWorkRatingDislike, line.player_number()});
  }
  return details;
}

}  // namespace

bool SyncQueryVoteDetail(const WorkCaller& caller, const std::set<OrvaSpaceWorkID>& works,
                         std::map<OrvaSpaceWorkID, VoteDetails>* details) {
  if (OrvaSDKGlobal::Instance().IsPlatformOffline()) {
    ORVA_LOG(kTrace, "[UserSpaceBaseHelper][SyncQueryVoteDetail]offline");
    return false;
  }
  ::orva::GetScoreStatsRequest request;
  for (OrvaSpaceWorkID work : works) {
    auto known = Cache().Get(work);
    if (!known) request.add_sw_ids(work);
    details->insert_or_assign(work, std::move(known).value_or(VoteDetails()));
  }
  if (request.sw_ids().empty()) return true;

  ::orva::GetScoreStatsResponse response;
  const ServerCall call{.name = "[UserSpaceHelper][SyncQueryVoteDetail]",
                        .method = "UserSpaceServer.GetScoreStats",
                        .request = "{}",
                        .response = "{}",
                        .failure = "GetScoreStats invoke failed, http code = [{}]",
                        .refusal = "GetScoreStats retcode != 0, retcode = [{}]",
                        .game_ticket = caller.game_ticket.get()};
  if (call.Ask(request, &response) != kSuccess) return false;

  for (const Stats& stats : response.stats()) {
    const auto entry = details->find(stats.sw_id());
    if (stats.retcode() == 0 && entry != details->end()) entry->second = DetailsOf(stats);
  }
  // The answer lacks works without votes. They are cached, too.
  for (OrvaSpaceWorkID work : request.sw_ids()) Cache().Set(work, (*details)[work]);
  return true;
}

}  // namespace pelmo
