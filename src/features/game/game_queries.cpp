// Questions about the platform's games to its servers.
#include "base/redact.h"
#include "core/operation.h"
#include "game/game_helper.h"
#include "game/web_records.h"
#include "orva/callback_mgr.h"
#include "orva/share/proto/cs/appstore_message.pb.h"
#include "platform/clock.h"
#include "service/service_wrapper.h"

namespace pelmo {
namespace {

constexpr int kBatch = 50;

/// Adds those games of a batch that the player owns.
bool QueryUserGames(::orva::QueryUserGameBatchRequest& request,
                    OrvaArray<OrvaGameOwnership>* game_list) {
  ::orva::QueryUserGameBatchResponse response;
  OrvaServiceWrapper service;
  if (!service.Request("AppStoreServer.QueryUserGameBatch", request, &response) ||
      response.result() != 0) {
    return ORVA_FAIL(false, "[OrvaGameHelperImpl]AsyncQueryPlayerGameList failed with {} {}",
                     service.result_code(), response.result());
  }
  for (const ::orva::UserGameInfo& game : response.user_game_list()) {
    if (game.state() != 0 && game.state() != 1) continue;
    game_list->PushBack({game.game_id(), game.state() == 0 ? 3u : 2u, game.expired_time()});
  }
  return true;
}

/// Adds descriptions of games, and removes the games that were found from `missing`.
void QueryGameInfos(const GameInfoByGameIdRequest& request, OrvaArray<OrvaGameInfo>* game_infos,
                    std::set<OrvaGameID>* missing) {
  GameInfoByGameIdResponse response;
  OrvaServiceWrapper service;
  if (!service.Request("/web/data_filter/game_info/by_game_id", request, &response)) {
    ORVA_LOG(kError, "[OrvaGameHelperImpl]AsyncQueryGameInfo failed with {} {}",
             service.transfer_error(), service.result_code());
  } else if (response.error_code != 0) {
    ORVA_LOG(kError, "[OrvaGameHelperImpl]AsyncQueryGameInfo failed with {} {}",
             response.error_code, Redact(response.error_message));
  } else {
    for (OrvaGameInfo& game : response.items) {
      missing->erase(game.game_id);
      game_infos->PushBack(std::move(game));
    }
  }
}

}  // namespace

OrvaResult OrvaGameHelperImpl::QueryAllGameList() {
  const OrvaGameID own = CurrentGame();
  GameListByPlatformResponse response;
  OrvaServiceWrapper service;
  if (!service.Request("/web/data_filter/game_info/by_platform", GameListByPlatformRequest{own},
                       &response)) {
    return ORVA_FAIL(kErrorNetworkError,
                     "[OrvaGameHelperImpl]QueryAllGameList failed, curl code = {}, http code = {}",
                     service.transfer_error(), service.result_code());
  }
  if (response.error_code != 0) {
    return ORVA_FAIL(kFailure,
                     "[OrvaGameHelperImpl]QueryAllGameList failed, error_code = {}, err_msg = {}",
                     response.error_code, Redact(response.error_message));
  }
  platform_game_id_ = response.game_ids.erase(own) != 0 ? own : 0;
  all_game_ids_.Set(std::move(response.game_ids));
  return kSuccess;
}

bool OrvaGameHelperImpl::EnsureAllGameList(uint64_t asked) {
  constexpr uint64_t kMinute = 60'000;
  if (CurrentPlayer() == 0) return false;
  const uint64_t now = platform::TickCount(), last = all_game_load_tick_;
  if (last != 0 && now - last < kMinute) return true;
  if (all_game_failure_tick_ > asked) return false;
  if (QueryAllGameList() != kSuccess) {
    all_game_failure_tick_ = platform::TickCount();
    return false;
  }
  all_game_load_tick_ = now;  // set last, since readers take it as the sign that there is a list
  return true;
}

bool OrvaGameHelperImpl::IsKnownGame(OrvaGameID game_id) const {
  return all_game_ids_.With([=](const auto& games) { return games.contains(game_id); });
}

OrvaGameID OrvaGameHelperImpl::FindPlatformGame() {
  return EnsureAllGameList() ? platform_game_id_.load() : 0;
}

OrvaResult OrvaGameHelperImpl::AsyncQueryPlayerGameList(const OrvaBaseString& user_data) {
  ORVA_LOG(kTrace, "[OrvaGameHelperImpl]AsyncQueryPlayerGameList");
  return PostOperation([self = shared_from_this(), user_data] {
    auto event = NewEvent<OrvaQueryPlayerGameListResult>(user_data);
    event->result = self->DoQueryPlayerGameList(&event->game_list);
    CallbackMgr::Instance().FireEvent(std::move(event));
  });
}

OrvaResult OrvaGameHelperImpl::DoQueryPlayerGameList(OrvaArray<OrvaGameOwnership>* game_list) {
  const uint64_t account = CurrentAccount();  // another player may sign in meanwhile
  const OrvaResult loaded = QueryAllGameList();
  if (loaded != kSuccess) return loaded;
  const std::set<OrvaGameID> games = all_game_ids_.Get();
  int batches = 0, failures = 0;
  for (auto game = games.begin(); game != games.end(); ++batches) {
    ::orva::QueryUserGameBatchRequest request;
    request.set_hvbid(account);
    while (game != games.end() && request.game_id_list_size() < kBatch) {
      request.add_game_id_list(*game++);
    }
    if (!QueryUserGames(request, game_list)) ++failures;
  }
  if (failures == 0) return kSuccess;
  return failures < batches ? kErrorPartialData : kFailure;
}

OrvaResult OrvaGameHelperImpl::AsyncQueryGameInfo(const OrvaArray<OrvaGameID>& game_ids,
                                                  const OrvaBaseString& user_data) {
  ORVA_LOG(kTrace, "[OrvaGameHelperImpl]AsyncQueryGameInfo");
  if (game_ids.empty()) return kErrorInvalidParam;
  return PostOperation([self = shared_from_this(), game_ids, user_data] {
    auto event = NewEvent<OrvaQueryGameInfoResult>(user_data);
    event->result = self->DoQueryGameInfo(game_ids, &event->game_infos);
    CallbackMgr::Instance().FireEvent(std::move(event));
  });
}

OrvaResult OrvaGameHelperImpl::DoQueryGameInfo(const OrvaArray<OrvaGameID>& game_ids,
                                               OrvaArray<OrvaGameInfo>* game_infos) {
  const OrvaResult loaded = QueryAllGameList();
  if (loaded != kSuccess) return loaded;
  GameInfoByGameIdRequest request{
      .filters = {"game_id", "game_name", "comments", "poster_url_v", "banner_icon_url"}};
  std::set<OrvaGameID> missing;
  for (const OrvaGameID& game_id : game_ids) {
    if (IsKnownGame(game_id)) request.game_ids.push_back(game_id);
    missing.insert(game_id);
    const bool is_last = &game_id == game_ids.end() - 1;
    if (request.game_ids.size() < kBatch && !is_last) continue;
    QueryGameInfos(request, game_infos, &missing);
    request.game_ids.clear();
  }
  if (game_infos->empty()) return kFailure;
  return missing.empty() ? kSuccess : kErrorPartialData;
}

}  // namespace pelmo
