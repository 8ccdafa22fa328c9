// The other games of the platform: describes them, tells which of them the player owns, and starts
// them.
//
//   OrvaRegisterEvent(kOrvaQueryPlayerGameListResult, handler);
//   OrvaPlatformFactory()->GameHelper()->AsyncQueryPlayerGameList("the start menu");
//
// A player must be signed in. An event with result 1101001 holds only a part of the answer: the
// rest couldn't be fetched.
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

// One of the platform's games has started or ended, whether or not this game has asked for it.

struct OrvaGameLaunchNotice : OrvaEvent<kOrvaGameLaunchNotice> {
  OrvaGameID launched_game_id = 0;
};

struct OrvaGameExitNotice : OrvaEvent<kOrvaGameExitNotice> {
  OrvaGameID exited_game_id = 0;
};

class IOrvaGameHelper {
 public:
  // Games call these operations by position: a new one comes last.

  /// Answered by an `OrvaQueryPlayerGameListResult`. The running game is not in the list.
  virtual OrvaResult AsyncQueryPlayerGameList(const OrvaBaseString& user_data) = 0;

  /// Names, comments and pictures. Answered by an `OrvaQueryGameInfoResult`.
  virtual OrvaResult AsyncQueryGameInfo(const OrvaArray<OrvaGameID>& game_ids,
                                        const OrvaBaseString& user_data) = 0;

  /// The state that the platform's client has reported, 1 or 2. 0 for games of which it has
  /// reported nothing.
  virtual std::uint32_t GetGameState(const OrvaGameID& game_id) = 0;

  /// Lets the platform's client start a game. When the client doesn't run, the program
  /// "PelmoLauncher/launcher.exe" beside the library is run, which has to start it. The call
  /// answers before anything has started. An `OrvaGameLaunchNotice` comes once the game has
  /// started; when it can't be started, nothing comes.
  virtual OrvaResult AsyncLaunchGame(const OrvaGameID& game_id) = 0;

 protected:
  ~IOrvaGameHelper() = default;
};

}  // namespace pelmo
