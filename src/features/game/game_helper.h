// The game helper. It knows the platform's games from the web site, and their states from the
// platform's client, whose link it listens to.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "base/guarded.h"
#include "link/pelmo_connector.h"
#include "orva/game_helper.h"
#include "platform/clock.h"

namespace pelmo {

class OrvaGameHelperImpl final : public IOrvaGameHelper,
                                 public PelmoReceiver,
                                 public std::enable_shared_from_this<OrvaGameHelperImpl> {
 public:
  // game_queries.cpp
  OrvaResult AsyncQueryPlayerGameList(const OrvaBaseString& user_data) override;
  OrvaResult AsyncQueryGameInfo(const OrvaArray<OrvaGameID>& game_ids,
                                const OrvaBaseString& user_data) override;
  /// The number under which the platform lists the running game; 0 when it doesn't list the game.
  /// This may wait for the web site: call it on a worker, when a player is signed in.
  OrvaGameID FindPlatformGame();

  uint32_t GetGameState(const OrvaGameID& game_id) override;
  OrvaResult AsyncLaunchGame(const OrvaGameID& game_id) override;

  void OnConnected() override;
  void OnServerPush(const PelmoMessage& message) override;
  void OnDisconnected() override {}

 private:
  // game_queries.cpp. These wait for the servers.
  OrvaResult QueryAllGameList();
  /// Loads the platform's list of games, unless that was done within the last minute. False when it
  /// can't be loaded. `asked` is when the caller's request came: if a load has failed since then,
  /// this doesn't try again.
  bool EnsureAllGameList(uint64_t asked = platform::TickCount());
  OrvaResult DoQueryPlayerGameList(OrvaArray<OrvaGameOwnership>* game_list);
  OrvaResult DoQueryGameInfo(const OrvaArray<OrvaGameID>& game_ids,
                             OrvaArray<OrvaGameInfo>* game_infos);
  bool IsKnownGame(OrvaGameID game_id) const;

  OrvaResult LaunchGame(OrvaGameID game_id, bool is_pending);
  void LaunchGameByClient(OrvaGameID game_id, bool is_pending);
  void LaunchGameByLauncher(OrvaGameID game_id);
  void LaunchPendingGame();
  void KeepGameStates(const std::vector<PlatformSDKGameState>& states);

  Guarded<std::set<OrvaGameID>> all_game_ids_;          // without the running game
  std::atomic<OrvaGameID> platform_game_id_ = 0;        // the running game, if it is among them
  std::atomic<uint64_t> all_game_load_tick_ = 0;        // of the last load; 0 before it
  std::atomic<uint64_t> all_game_failure_tick_ = 0;     // when one failed last
  std::atomic<OrvaGameID> pending_launch_game_id_ = 0;  // waits for the client to come up
  Guarded<std::map<OrvaGameID, uint32_t>> game_states_;
  std::atomic<uint32_t> launch_queue_ = 0;  // serial queue that starts games in their order
  uint32_t notice_queue_ = 0;               // serial queue for the client's notices
};

}  // namespace pelmo
