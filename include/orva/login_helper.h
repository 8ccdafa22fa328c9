// Signing in, and who is signed in.
//
//   OrvaRegisterEvent(kOrvaLoginResult, handler);
//   OrvaPlatformFactory()->LoginHelper()->AsyncPelmoLogin(0, "");
//
// Where the platform's client runs, the game learns soon after its first `OrvaFireEvents` who
// plays, and may use all that needs a player; no event tells of it. `AsyncPelmoLogin` signs him in
// at the platform's web site too: its cookies and addresses can be had only then. Without the
// client nobody is signed in before it.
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
  OrvaBaseString game_nickname;      // and in that game
};

struct OrvaLoggedUserInfo {
  OrvaID orva_id{};
  OrvaBaseString nickname;
  OrvaBaseString avatar_url;
};

class IOrvaLoginHelper {
 public:
  /// Asks the player for a yes, when the client knows him, or to sign in on a page. Answered by an
  /// `OrvaLoginResult`: `kFailure` when he does not want to, or when it cannot be done. `kFailure`
  /// at once while a sign-in or a switch is under way. The option has no meaning yet.
  virtual OrvaResult AsyncPelmoLogin(const std::uint32_t& option,
                                     const OrvaBaseString& user_data) = 0;

  /// `kFailure` while nobody is signed in, as for the next two.
  virtual OrvaResult GetLoggedUserID(OrvaID* orva_id) = 0;
  virtual OrvaResult GetLoggedUserInfo(OrvaLoggedUserInfo* info) = 0;

  /// For a game server that wants to know who its player is. Answered by an
  /// `OrvaAcquirePlatformSessionTicketResult`.
  virtual OrvaResult AsyncAcquirePlatformSessionTicket(const OrvaBaseString& user_data) = 0;

  /// Whether the platform's client has the same player as the game. `same` may be null. `kFailure`
  /// when that is not known.
  virtual OrvaResult IsAccountSameAsPelmo(bool* same) = 0;
  /// Asks the player whether the game shall go on as the client's one, and makes it so. Answered by
  /// an `OrvaLoginSwitchResult`; where they are the same, without a question. `kFailure` at once
  /// where `IsAccountSameAsPelmo` answers it, and while a sign-in or a switch is under way.
  virtual OrvaResult AsyncSwitchAccount(const OrvaBaseString& user_data) = 0;

  /// The player's name in another game. Answered by an `OrvaRequestPlatformGameNicknameResult`.
  virtual OrvaResult AsyncRequestPlatformGameNickname(const OrvaGameID& game_id,
                                                      const OrvaBaseString& user_data) = 0;

 protected:
  ~IOrvaLoginHelper() = default;
};

}  // namespace pelmo
