// Reads a player's ticket for a game from the credentials that the sign-in brings.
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

/// Reads the credential that the platform's web site sends.
std::optional<GameTicketInfo> ConvertUserGameInfoToGameTicket(
    const ::orva::GameCredential& credential);
/// Reads the credential that the platform's client sends.
std::optional<GameTicketInfo> ConvertUserGameInfoToGameTicket(
    const ::orva::orva_game_protocol::OrvaGameCredentialInfo& credential);

}  // namespace pelmo
