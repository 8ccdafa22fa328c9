// A player's ticket for a game, as those bring it who sign him in.
#pragma once

#include <optional>

#include "service/appstore_info.h"

namespace orva {
class GameCredential;
namespace orva_game_protocol {
class OrvaGameCredentialInfo;
}
}  // namespace orva

namespace pelmo {

// Nothing for a credential that is too long for a ticket.

/// From the platform's web site.
std::optional<GameTicketInfo> ConvertUserGameInfoToGameTicket(
    const ::orva::GameCredential& credential);
/// From the platform's client.
std::optional<GameTicketInfo> ConvertUserGameInfoToGameTicket(
    const ::orva::orva_game_protocol::OrvaGameCredentialInfo& credential);

}  // namespace pelmo
