// The data that all runs of a synchroniser share: the player and the game, the options of the
// current run, and reports about it.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <vector>

#include "cloud_saves/storage_reports.h"
#include "orva/remote_storage.h"

namespace pelmo {

struct SyncSession;

/// Marks that a run moves or replaces a player's saves on this machine. A game that starts
/// meanwhile learns where they are when there is no mark any more. So the mark must be set before
/// `IsGameRunning` is asked, and not while a run waits for servers.
class MovesSaves {
 public:
  explicit MovesSaves(const SyncSession& session);
  ~MovesSaves();
  MovesSaves(const MovesSaves&) = delete;
  MovesSaves& operator=(const MovesSaves&) = delete;

  static bool IsMarked(OrvaGameID game, OrvaID player);

 private:
  const SyncSession& session_;
};

struct SyncSession {
  RemoteStorageGameInfo game;  // only changed by `Initial`, when there is no run

  // The options of the last check. They also count for the transfers after it.
  bool first_time = true;
  uint32_t start_tick = 0;

  uint64_t players_before = 0;            // `CountPlayersBefore` when the current run was requested
  std::atomic<uint32_t> last_result = 0;  // of the last run over a work
  std::atomic<bool> auto_sync = false;
  std::atomic<bool> is_stopped = false;  // the current run shall end without an event

  /// Must be called before another player signs in: the current runs then end as failures.
  static void OnPlayerLeaves();
  /// How many players have left this process.
  static uint64_t CountPlayersBefore();
  bool HasPlayerLeft() const { return CountPlayersBefore() != players_before; }
  /// Calls `act` unless the player of the run has left. `OnPlayerLeaves` waits until it returns.
  void ActForPlayer(const std::function<void()>& act) const;

  /// Whether the saves may be in use when this player plays. 0 is a player whom the platform's
  /// program doesn't know.
  bool AreUsedBy(OrvaID player) const {
    return game.use_fixed_path || player == game.user_id || player == 0;
  }
  /// Notes who has played in the processes of a game that are running.
  static void SetPlayersOf(OrvaGameID game, std::set<OrvaID> players);
  /// Whether another process may be using the saves. Always false in a game's own process, which
  /// may synchronise its saves itself.
  bool IsGameRunning() const;

  template <class T>
  std::unique_ptr<T> NewEvent() const {
    auto event = std::make_unique<T>();
    event->player = game.user_id;
    event->game = game.game_id;
    return event;
  }
  void FireSyncProgress(uint32_t progress, uint32_t left_time) const;

  void Report(StorageReport report, const std::vector<uint32_t>& numbers) const {
    ReportStorage(game.user_id, game.game_id, report, numbers);
  }
  /// Sends a report with the data of the run. The meaning of `step` and `code` depends on the
  /// report.
  void ReportQuality(StorageReport report, uint32_t step = 0, uint32_t code = 0) const;
  void ReportFailure(SyncPlace place, uint32_t code = 0) const;
};

}  // namespace pelmo
