// The other games of the platform: what they are, which of them the player has, and starting them.
//
//   OrvaRegisterEvent(kOrvaQueryPlayerGameListResult, handler);
//   OrvaPlatformFactory()->GameHelper()->AsyncQueryPlayerGameList("the start menu");
//
// A player must be signed in. Result 1101001 of an event means that a part of what was asked for is
// missing.
#pragma once

#include <cstdint>

#include "orva/array.h"
#include "orva/base_string.h"
#include "orva/event.h"
#include "orva/id.h"
#include "orva/result.h"

namespace pelmo {

struct OrvaGameOwnership {
  OrvaGameID game_id = 0;
  std::uint32_t type = 0;  // 3 or 2, for the server's states 0 and 1
  std::uint64_t expire_time = 0;
};

struct OrvaQueryPlayerGameListResult : OrvaEvent<kOrvaQueryPlayerGameListResult> {
  OrvaArray<OrvaGameOwnership> game_list;
};

struct OrvaGameInfo {
  OrvaGameID game_id = 0;
  OrvaBaseString game_name;
  OrvaBaseString comments;
  OrvaBaseString banner_icon_url;
  OrvaBaseString poster_url_v;  // upright
};

struct OrvaQueryGameInfoResult : OrvaEvent<kOrvaQueryGameInfoResult> {
  OrvaArray<OrvaGameInfo> game_infos;
};

// One of the platform's games has started or ended, whoever wanted it.

struct OrvaGameLaunchNotice : OrvaEvent<kOrvaGameLaunchNotice> {
  OrvaGameID launched_game_id = 0;
};

struct OrvaGameExitNotice : OrvaEvent<kOrvaGameExitNotice> {
  OrvaGameID exited_game_id = 0;
};

class IOrvaGameHelper {
 public:
  /// Answered by an `OrvaQueryPlayerGameListResult`. The running game is not in the list.
  virtual OrvaResult AsyncQueryPlayerGameList(const OrvaBaseString& user_data) = 0;

  /// Names, comments and pictures. Answered by an `OrvaQueryGameInfoResult`.
  virtual OrvaResult AsyncQueryGameInfo(const OrvaArray<OrvaGameID>& game_ids,
                                        const OrvaBaseString& user_data) = 0;

  /// 1 or 2, as the platform's client says; 0 for all else, and until it has said something.
  virtual std::uint32_t GetGameState(const OrvaGameID& game_id) = 0;

  /// Has the platform's client start a game, and starts the client first where none runs. An
  /// `OrvaGameLaunchNotice` comes once the game has started; for one that cannot be started,
  /// nothing.
  virtual OrvaResult AsyncLaunchGame(const OrvaGameID& game_id) = 0;

 protected:
  ~IOrvaGameHelper() = default;
};

}  // namespace pelmo
