// Signs players in, and tells who is signed in.
//
//   OrvaRegisterEvent(kOrvaLoginResult, handler);
//   OrvaPlatformFactory()->LoginHelper()->AsyncPelmoLogin(0, "");
//
// When the platform's client runs, the library learns the player from it soon after the first
// `OrvaFireEvents`, and everything that needs a player works; no event tells of that. The game's
// command line and the platform's language ("orva/utils.h") are there from the same frame on.
// `AsyncPelmoLogin` also signs the player in at the platform's web site, whose cookies and
// addresses are available only then. Without the client, nobody is signed in before
// `AsyncPelmoLogin`.
#pragma once

#include <cstdint>

#include "orva/base_string.h"
#include "orva/event.h"
#include "orva/id.h"
#include "orva/result.h"

namespace pelmo {

struct OrvaLoginResult : OrvaEvent<kOrvaLoginResult> {};

struct OrvaLoginSwitchResult : OrvaEvent<kOrvaLoginSwitchResult> {};

struct OrvaAcquirePlatformSessionTicketResult : OrvaEvent<kOrvaAcquirePlatformSessionTicketResult> {
  OrvaBaseString session_ticket;
};

struct OrvaRequestPlatformGameNicknameResult : OrvaEvent<kOrvaRequestPlatformGameNicknameResult> {
  OrvaGameID platform_game_id = 0;   // the game that was asked about
  OrvaBaseString platform_nickname;  // the player's name on the platform
  OrvaBaseString game_nickname;      // the player's name in that game
};

struct OrvaLoggedUserInfo {
  OrvaID orva_id{};
  OrvaBaseString nickname;
  OrvaBaseString avatar_url;
};

class IOrvaLoginHelper {
 public:
  // Games call these operations by position: a new one comes last.

  /// Signs the player in. When the platform's client knows the player, a window asks whether to
  /// play with this account; without the client the player signs in on a page. While the client
  /// runs and nobody is signed in there, the sign-in fails without a page: the player has to sign
  /// in at the client first. Answered by an `OrvaLoginResult`, with `kFailure` when the player
  /// declines or the sign-in fails. Declining signs nobody out: a player whom the game knows from
  /// the client goes on playing. When the page can't be loaded, the window shows an error, and the
  /// answer comes when the player closes it. `kFailure` at once while a sign-in or a switch is
  /// under way. `option` has no meaning yet. For games in full screen, see `AsyncCreateBrowser` in
  /// "orva/browser.h".
  virtual OrvaResult AsyncPelmoLogin(const std::uint32_t& option,
                                     const OrvaBaseString& user_data) = 0;

  /// `kFailure` while nobody is signed in. The next two operations answer the same.
  virtual OrvaResult GetLoggedUserID(OrvaID* orva_id) = 0;
  /// The name may be empty during a sign-in, but is there when the `OrvaLoginResult` comes.
  virtual OrvaResult GetLoggedUserInfo(OrvaLoggedUserInfo* info) = 0;

  /// Gets a ticket with which a game server can check who the player is; ask the operator how.
  /// Answered by an `OrvaAcquirePlatformSessionTicketResult`.
  virtual OrvaResult AsyncAcquirePlatformSessionTicket(const OrvaBaseString& user_data) = 0;

  /// Whether the platform's client has the same player as the game. `same` may be null. `kFailure`
  /// when that is not known.
  virtual OrvaResult IsAccountSameAsPelmo(bool* same) = 0;
  /// Asks whether the game should go on with the player of the platform's client, and if the answer
  /// is yes, signs that player in. Answered by an `OrvaLoginSwitchResult`. When the client has the
  /// same player as the game, there is no question. `kFailure` at once when `IsAccountSameAsPelmo`
  /// answers `kFailure`, and while a sign-in or a switch is under way.
  virtual OrvaResult AsyncSwitchAccount(const OrvaBaseString& user_data) = 0;

  /// The player's name in another game. Answered by an `OrvaRequestPlatformGameNicknameResult`.
  virtual OrvaResult AsyncRequestPlatformGameNickname(const OrvaGameID& game_id,
                                                      const OrvaBaseString& user_data) = 0;

 protected:
  ~IOrvaLoginHelper() = default;
};

}  // namespace pelmo
