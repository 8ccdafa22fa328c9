// Who plays, and all that belongs to him.
//
// Two say it: the sign-in, and the platform's client, whose player counts only while nobody is
// signed in. What the rest of the library needs of him is put in its place here: the common values,
// the tickets of calls to the servers, the name in quality reports.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "orva/id.h"
#include "service/appstore_info.h"

namespace pelmo {

/// What is empty is not known.
struct Player {
  OrvaID id = 0;
  uint64_t account = 0;
  std::string name;
  std::string picture_url;
  std::string usid;  // his login at the platform's web site

  // Tickets: for calls to the servers, and for web pages of the platform
  std::optional<GameTicketInfo> game_ticket;
  std::string web_ticket;
  std::string business_ticket;
  std::string sign_ticket;
};

/// Signs a player in. Of the one who plays already only what is known now changes; of another one
/// nothing stays.
void SetPlayer(const Player& player);

/// All but the game ticket.
Player GetPlayer();

/// Called before another player takes the place of the one who plays, while nobody does.
void BeforeOtherPlayer(std::function<void(OrvaID leaving, OrvaID next)> call);

/// Called when another player has signed in and all that is his is in its place.
void OnOtherPlayer(std::function<void()> call);

/// Takes the client's player. Nobody else is replaced: false when another one plays. Of the one who
/// plays already he renews the tickets.
bool SetClientPlayer(const Player& player);

/// The client has new tickets for its player. He has them as soon as he plays: true when he does.
bool RenewClientTickets(const std::string& web_ticket, const std::string& sign_ticket);

}  // namespace pelmo
