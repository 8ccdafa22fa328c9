// The player who is signed in, with the tickets and texts that belong to this player.
//
// A player comes from a sign-in, or from the platform's client; the client's player counts only
// while nobody has signed in. Setting a player here also updates what the rest of the library
// reads: the common values, the tickets of calls to the servers, and the account in quality
// reports.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "orva/id.h"
#include "service/appstore_info.h"

namespace pelmo {

/// Empty members are unknown.
struct Player {
  OrvaID id = 0;
  uint64_t account = 0;
  std::string name;
  std::string picture_url;
  std::string usid;  // the player's login at the platform's web site

  // Tickets: for calls to the servers, and for web pages of the platform
  std::optional<GameTicketInfo> game_ticket;
  bool client_renews_ticket = false;  // the game ticket comes from the platform's client
  std::string web_ticket;
  std::string business_ticket;
  std::string sign_ticket;
};

/// Signs a player in. When this player is signed in already, only members that are not empty are
/// updated; when another one was, nothing of that player stays.
void SetPlayer(const Player& player);

/// Takes a new game ticket of the player who is signed in. False when the player has another login
/// at the platform's web site meanwhile, or is another one.
bool RenewGameTicket(const Player& player);

/// The signed-in player, without the game ticket.
Player GetPlayer();

/// Sets a function that is called between two players: when `leaving` isn't signed in any more, and
/// `next` isn't yet.
void BeforeOtherPlayer(std::function<void(OrvaID leaving, const Player& next)> call);

/// Sets a function that is called when another player has signed in and everything about this
/// player has been updated.
void OnOtherPlayer(std::function<void()> call);

/// Signs in the player of the platform's client, unless another player is signed in: then the
/// answer is false. When this player is signed in already, the tickets are renewed. `before` is
/// called when this is certain, but nobody can see a new player yet; it can't ask for the player.
bool SetClientPlayer(const Player& player, const std::function<void()>& before = {});

/// Takes new tickets for the player of the platform's client. True when that player is signed in;
/// else the tickets are kept until this is so.
bool RenewClientTickets(const std::string& web_ticket, const std::string& sign_ticket);

}  // namespace pelmo
