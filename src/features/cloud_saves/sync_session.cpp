#include "cloud_saves/sync_session.h"

#include <set>
#include <utility>
#include <vector>

#include "base/guarded.h"
#include "base/log.h"
#include "core/sdk_global.h"
#include "link/named_pipe_mgr.h"
#include "orva/callback_mgr.h"

namespace pelmo {
namespace {

Guarded<uint64_t>& PlayersBefore() {
  static auto& count = *new Guarded<uint64_t>;
  return count;
}

Guarded<std::multiset<OrvaGameID>>& GamesWithMovingSaves() {
  static auto& games = *new Guarded<std::multiset<OrvaGameID>>;
  return games;
}

}  // namespace

MovesSaves::MovesSaves(OrvaGameID game) : game_(game) {
  GamesWithMovingSaves().With([game](auto& games) { games.insert(game); });
}

MovesSaves::~MovesSaves() {
  GamesWithMovingSaves().With([this](auto& games) { games.erase(games.find(game_)); });
}

bool MovesSaves::IsMarked(OrvaGameID game) {
  return GamesWithMovingSaves().With([game](const auto& games) { return games.contains(game); });
}

void SyncSession::OnPlayerLeaves() {
  PlayersBefore().With([](uint64_t& count) { ++count; });
}

uint64_t SyncSession::CountPlayersBefore() { return PlayersBefore().Get(); }

void SyncSession::ActForPlayer(const std::function<void()>& act) const {
  PlayersBefore().With([&](uint64_t count) {
    if (count == players_before) act();
  });
}

bool SyncSession::IsGameRunning() const {
  std::vector<uint32_t> processes;
  return OrvaSDKGlobal::Instance().GetOrvaSDKType() == kPlatformSide &&
         NamedPipeMgr::Instance().GetGameProcess(game.game_id, &processes) && !processes.empty();
}

void SyncSession::FireSyncProgress(uint32_t progress, uint32_t left_time) const {
  if (auto_sync) return;
  auto event = NewEvent<StorageSyncProgress>();
  event->progress = progress;
  event->left_time = left_time;
  ORVA_LOG(kTrace,
           "[OrvaRemoteStorageImpl][OrvaRemoteStorageImpl::FireSyncProgress] progress:{}, "
           "left_time:{}",
           progress, left_time);
  CallbackMgr::Instance().FireEvent(std::move(event));
}

void SyncSession::ReportQuality(StorageReport report, uint32_t step, uint32_t code) const {
  Report(report, {step, start_tick, code, first_time, last_result, auto_sync});
}

void SyncSession::ReportFailure(SyncPlace place, uint32_t code) const {
  ReportQuality(StorageReport::kFailed, static_cast<uint32_t>(place), code);
}

}  // namespace pelmo
