// Signing in, and who is signed in.
//
// When the platform's client runs, the game learns soon after the first `OrvaFireEvents` who plays,
// and the player can call the platform's servers. `AsyncPelmoLogin` signs him in at the platform's
// web site too: its cookies, and addresses that need a login, can be had only then. Without the
// client nobody is signed in before it.
//
// All operations return at once; what they ask for comes as an event. One that does not answer
// `kSuccess` brings none.
#pragma once

#include <cstdint>

#include "orva/array.h"
#include "orva/base_string.h"
#include "orva/id.h"
#include "orva/result.h"

namespace pelmo {

struct OrvaLoggedUserInfo {
  OrvaID orva_id{};
  OrvaBaseString nickname;
  OrvaBaseString avatar_url;
};

class IOrvaLoginHelper {
 public:
  /// Asks the player for a yes, when the client knows him, or to sign in on a page. Brings an
  /// `OrvaLoginResult`, with `kFailure` when he does not want to. `kFailure` while a sign-in or a
  /// switch is under way. The option has no meaning yet.
  virtual OrvaResult AsyncPelmoLogin(const std::uint32_t& option,
                                     const OrvaBaseString& user_data) = 0;

  /// `kFailure` while nobody is signed in.
  virtual OrvaResult GetLoggedUserID(OrvaID* orva_id) = 0;
  virtual OrvaResult GetLoggedUserInfo(OrvaLoggedUserInfo* info) = 0;

  /// For a game server that wants to know who its player is. Brings an
  /// `OrvaAcquirePlatformSessionTicketResult`.
  virtual OrvaResult AsyncAcquirePlatformSessionTicket(const OrvaBaseString& user_data) = 0;

  /// Whether the platform's client has the same player as the game. `same` may be null. `kFailure`
  /// when that is not known.
  virtual OrvaResult IsAccountSameAsPelmo(bool* same) = 0;
  /// Asks the player whether the game shall go on as the client's one, and makes it so. Brings an
  /// `OrvaLoginSwitchResult`.
  virtual OrvaResult AsyncSwitchAccount(const OrvaBaseString& user_data) = 0;

  /// The player's name in another game. Brings an `OrvaRequestPlatformGameNicknameResult`.
  virtual OrvaResult AsyncRequestPlatformGameNickname(const OrvaGameID& game_id,
                                                      const OrvaBaseString& user_data) = 0;

 protected:
  ~IOrvaLoginHelper() = default;
};

}  // namespace pelmo
