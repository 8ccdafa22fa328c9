/*
 * Keeps what sessions have to know about each other: how many players have left, which sessions
 * are moving saves, and which players are in which game. These three are shared by the whole
 * process and guarded, while a session itself only compares its own data with them. It also sends
 * the progress events and quality reports of a run.
 */
#include "cloud_saves/sync_session.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "base/guarded.h"
#include "base/log.h"
#include "orva/callback_mgr.h"

namespace pelmo {
namespace {

// Created with new and never deleted, like the two below, so it stays usable while the process
// shuts down.
Guarded<uint64_t>& PlayersBefore() {
  static auto& count = *new Guarded<uint64_t>;
  return count;
}

// A multiset, because one session may be marked more than once at a time. It holds bare pointers
// that IsMarked follows, so a session must outlive its marks.
Guarded<std::multiset<const SyncSession*>>& SessionsThatMoveSaves() {
  static auto& sessions = *new Guarded<std::multiset<const SyncSession*>>;
  return sessions;
}

Guarded<std::map<OrvaGameID, std::set<OrvaID>>>& PlayersOfGames() {
  static auto& players = *new Guarded<std::map<OrvaGameID, std::set<OrvaID>>>;
  return players;
}

}  // namespace

MovesSaves::MovesSaves(const SyncSession& session) : session_(session) {
  SessionsThatMoveSaves().With([&](auto& sessions) { sessions.insert(&session); });
}

MovesSaves::~MovesSaves() {
  // Erases one entry through its iterator. Erasing by value would also drop the other marks of
  // this session.
  SessionsThatMoveSaves().With([this](auto& all) { all.erase(all.find(&session_)); });
}

bool MovesSaves::IsMarked(OrvaGameID game, OrvaID player) {
  return SessionsThatMoveSaves().With([=](const auto& sessions) {
    return std::ranges::any_of(sessions, [=](const SyncSession* session) {
      return session->game.game_id == game && session->AreUsedBy(player);
    });
  });
}

void SyncSession::OnPlayerLeaves() {
  PlayersBefore().With([](uint64_t& count) { ++count; });
}

uint64_t SyncSession::CountPlayersBefore() { return PlayersBefore().Get(); }

// Runs act only if no player has left since the session took its count. Comparison and call happen
// within one With, so that the count can't move on between them.
void SyncSession::ActForPlayer(const std::function<void()>& act) const {
  PlayersBefore().With([&](uint64_t count) {
    if (count == players_before) act();
  });
}

void SyncSession::SetPlayersOf(OrvaGameID game, std::set<OrvaID> players) {
  // Replaces the players of the game, so an empty set means that nobody plays it any more.
  PlayersOfGames().With([&](auto& games) { games[game] = std::move(players); });
}

bool SyncSession::IsGameRunning() const {
  return PlayersOfGames().With([this](const auto& games) {
    const auto players = games.find(game.game_id);
    return players != games.end() && std::ranges::any_of(players->second, [this](OrvaID player) {
             return AreUsedBy(player);
           });
  });
}

void SyncSession::FireSyncProgress(uint32_t progress, uint32_t left_time) const {
  // Automatic runs send no progress to the game.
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
  // A failure has no step of its own, so the place where it happened is reported as the step.
  ReportQuality(StorageReport::kFailed, static_cast<uint32_t>(place), code);
}

}  // namespace pelmo
