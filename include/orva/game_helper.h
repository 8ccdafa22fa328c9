// The other games of the platform: what they are, which of them the player has, and starting them.
//
//   IOrvaGameHelper* games = OrvaPlatformFactory()->GameHelper();
//   OrvaRegisterEvent(kOrvaQueryPlayerGameListResult, handler);
//   games->AsyncQueryPlayerGameList("the start menu");
//
// A player must be signed in. No call waits, and any thread may make it. A question that answers
// `kSuccess` brings one event with the text that came with it. The event's result 1101001 means
// that a part of what was asked for is missing.
#pragma once

#include <cstdint>

#include "orva/array.h"
#include "orva/base_string.h"
#include "orva/id.h"
#include "orva/result.h"

namespace pelmo {

class IOrvaGameHelper {
 public:
  /// Answered by an `OrvaQueryPlayerGameListResult`. The running game is not in the list.
  virtual OrvaResult AsyncQueryPlayerGameList(const OrvaBaseString& user_data) = 0;

  /// Names, comments and pictures. Answered by an `OrvaQueryGameInfoResult`.
  virtual OrvaResult AsyncQueryGameInfo(const OrvaArray<OrvaGameID>& game_ids,
                                        const OrvaBaseString& user_data) = 0;

  /// 1 or 2, as the platform's client says; 0 for all else, and until it has said something.
  virtual std::uint32_t GetGameState(const OrvaGameID& game_id) = 0;

  /// Has the platform's client start a game, and starts the client first where none runs. A game
  /// that cannot be started brings nothing. Whenever one of the platform's games starts or ends,
  /// whoever wanted it, an `OrvaGameLaunchNotice` or an `OrvaGameExitNotice` comes.
  virtual OrvaResult AsyncLaunchGame(const OrvaGameID& game_id) = 0;

 protected:
  ~IOrvaGameHelper() = default;
};

}  // namespace pelmo
