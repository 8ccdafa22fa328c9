/*
 * Answers three questions about a player and a work through one function, `Ask`, which tries the
 * cache before the servers and stores what it gets. Each question is a constant `State` that says
 * which members of the cached record belong to it. One record per work and player holds all three
 * answers, each with its own tick. The mutex guards only the map and isn't held during a request,
 * so two threads may ask for the same thing at once.
 */
#include "work_records/player_state.h"

#include <map>
#include <mutex>
#include <utility>

#include "base/log.h"
#include "core/sdk_global.h"
#include "orva/share/proto/cs/user_space_message.pb.h"
#include "platform/clock.h"

namespace pelmo {
namespace {

constexpr uint32_t kCountsFor = 60'000;

using Key = std::pair<OrvaSpaceWorkID, OrvaID>;

// Like the map below, the mutex is never destroyed, so threads that still run while the process
// exits can use it.
std::mutex& CacheLock() {
  static std::mutex& lock = *new std::mutex;
  return lock;
}
std::map<Key, SpaceWorkCacheRecord>& Cache() {
  static auto& cache = *new std::map<Key, SpaceWorkCacheRecord>;
  return cache;
}

/// The current tick, but never 0, which means that there was no request.
uint32_t Now() {
  // Cut to 32 bits, the tick starts again from 0 after about 49.7 days; `IsFresh` allows for that.
  const auto tick = static_cast<uint32_t>(platform::TickCount());
  return tick != 0 ? tick : 1;
}

/// Describes one of the three states: its place in the record, and the method of the servers.
template <class Request, class Response, class Value>
struct State {
  const char* name;
  const char* method;
  // Pointers to members let `Ask` read and write one answer without knowing which of the three it
  // is.
  Value SpaceWorkCacheRecord::*value;
  uint32_t SpaceWorkCacheRecord::*tick;
  Value (*read)(const Response& response);
};

template <class Request, class Response, class Value>
Value Ask(const State<Request, Response, Value>& state, const WorkCaller& caller,
          OrvaSpaceWorkID work) {
  // Comes before the cache, so offline even a fresh answer isn't used and the result is false or
  // 0.
  if (OrvaSDKGlobal::Instance().IsPlatformOffline()) {
    ORVA_LOG(kTrace, "[SpaceWork][{}]offline", state.name);
    return {};
  }
  // A new record has tick 0, which is never fresh and leads to a request.
  auto record = GetSpaceWorkCache(work, caller.orva_id).value_or(SpaceWorkCacheRecord());
  if (IsFresh(record.*state.tick)) return record.*state.value;

  Request request;
  request.set_orva_id(caller.orva_id);
  request.set_sw_id(work);
  Response response;
  const std::string name = "[SpaceWork][" + std::string(state.name) + "]";
  const InvokeResult call = caller.Invoke({.name = name,
                                           .method = state.method,
                                           .request = "request:\n{}",
                                           .response = "response:\n{}",
                                           .failure = ""},
                                          &request, &response);
  // Remains false or 0 when the call fails or the servers return an error. This is stored below
  // like an answer, so a failure replaces the earlier value and isn't retried while it is fresh.
  Value value{};
  if (call.ok && response.retcode() == 0) {
    value = state.read(response);
  } else {
    ORVA_LOG(kError, "{}invoke failed with {} retcode={}", name, call.ResultCode(),
             response.retcode());
  }
  // Read again because the request blocks: another thread may have stored one of the other answers
  // meanwhile, and writing back the copy from before would undo that.
  record = GetSpaceWorkCache(work, caller.orva_id).value_or(SpaceWorkCacheRecord());
  record.*state.value = value;
  record.*state.tick = Now();
  SetSpaceWorkCache(record, work, caller.orva_id);
  return value;
}

}  // namespace

bool IsFresh(uint32_t tick) {
  // The unsigned difference stays right when the tick wraps: from 4'294'967'000 to 1'000 it is
  // 1'296, which is fresh. An age of exactly 60'000 still counts.
  return tick != 0 && static_cast<uint32_t>(platform::TickCount()) - tick <= kCountsFor;
}

std::optional<SpaceWorkCacheRecord> GetSpaceWorkCache(OrvaSpaceWorkID work, OrvaID player) {
  ORVA_LOG(kTrace, "[SpaceWork][GetSpaceWorkCache]key=sw_id {} orva_id {}", work, player);
  std::lock_guard lock(CacheLock());
  const auto found = Cache().find({work, player});
  // Returns a copy, which can be used after the lock is released.
  return found != Cache().end() ? std::optional(found->second) : std::nullopt;
}

void SetSpaceWorkCache(const SpaceWorkCacheRecord& record, OrvaSpaceWorkID work, OrvaID player) {
  ORVA_LOG(kTrace, "[SpaceWork][SetSpaceWorkCache]key=sw_id {} orva_id {}", work, player);
  std::lock_guard lock(CacheLock());
  // Replaces the whole record with all three answers, so a caller that changes one has to start
  // from the stored record.
  Cache()[{work, player}] = record;
}

bool QuerySubscribe(const WorkCaller& caller, OrvaSpaceWorkID work) {
  constexpr State<::orva::QuerySubscribedRequest, ::orva::QuerySubscribedResponse, bool> kState{
      "QuerySubscribe", "UserSpaceServer.QuerySubscribed", &SpaceWorkCacheRecord::subscribed,
      &SpaceWorkCacheRecord::subscribed_tick,
      [](const ::orva::QuerySubscribedResponse& response) { return response.is_subscribed(); }};
  return Ask(kState, caller, work);
}

bool QueryFavorite(const WorkCaller& caller, OrvaSpaceWorkID work) {
  constexpr State<::orva::QueryFavoritedRequest, ::orva::QueryFavoritedResponse, bool> kState{
      "QueryFavorite", "UserSpaceServer.QueryFavorited", &SpaceWorkCacheRecord::favorite,
      &SpaceWorkCacheRecord::favorite_tick,
      [](const ::orva::QueryFavoritedResponse& response) { return response.is_favorite(); }};
  return Ask(kState, caller, work);
}

int32_t QueryMyVote(const WorkCaller& caller, OrvaSpaceWorkID work) {
  constexpr State<::orva::QueryScoreRequest, ::orva::QueryScoreResponse, int32_t> kState{
      "QueryMyVote", "UserSpaceServer.QueryScore", &SpaceWorkCacheRecord::my_vote,
      &SpaceWorkCacheRecord::my_vote_tick, [](const ::orva::QueryScoreResponse& response) {
        constexpr int32_t kBestScore = 5;
        const auto score = static_cast<int32_t>(response.score());
        // A score out of range counts as no vote instead of being limited: 7 gives 0, not 5.
        return score >= 0 && score <= kBestScore ? score : 0;
      }};
  return Ask(kState, caller, work);
}

}  // namespace pelmo
