/*
 * Turns the two kinds of credentials into the same ticket structure. A shared template checks the
 * lengths and copies the common fields, then each overload fills in what only its own kind
 * carries. A credential whose key or ticket doesn't fit gives no ticket at all.
 */
#include "account/game_ticket.h"

#include <algorithm>

#include "base/log.h"
#include "orva/share/proto/cs/appstore_message.pb.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

/// Reads the fields that both kinds of credentials have in common.
template <typename Credential>
std::optional<GameTicketInfo> Convert(const Credential& credential, OrvaID player) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]ConvertUserGameInfoToGameTicket");
  const std::string& key = credential.session_key();
  const std::string& ticket = credential.encrypted_game_ticket();
  GameTicketInfo info{.game_id = credential.game_id(), .orva_id = player};
  GameCredentialBlock& block = info.credential;
  // Checked before anything is copied, since the blocks have a fixed size and std::copy doesn't
  // look at the end of its target.
  if (key.size() > block.session_key.size() || ticket.size() > block.ticket.size()) {
    return ORVA_FAIL(std::nullopt,
                     "[OrvaLoginHelperImpl]ConvertUserGameInfoToGameTicket, too long: key [{}], "
                     "ticket [{}]",
                     key.size(), ticket.size());
  }
  block.game_id = info.game_id;
  block.orva_id = player;
  block.key_id = credential.key_id();
  std::copy(key.begin(), key.end(), block.session_key.begin());
  block.ticket_length = static_cast<uint32_t>(ticket.size());
  std::copy(ticket.begin(), ticket.end(), block.ticket.begin());
  // Both places get the server's number at first; the overload for the client's credential then
  // replaces the first one.
  block.random[0] = block.random[1] = credential.server_random();
  info.agent_client_type = credential.agent_client_type();
  info.client_type = credential.client_type();
  info.login_account_type = credential.login_account_type();
  // A longer region is cut, not refused. The last byte is left out of the copy and keeps its
  // initial zero, which ends the text.
  credential.personal_home_region().copy(info.home_region.data(), info.home_region.size() - 1);
  return info;
}

}  // namespace

std::optional<GameTicketInfo> ConvertUserGameInfoToGameTicket(
    const ::orva::GameCredential& credential) {
  std::optional<GameTicketInfo> ticket = Convert(credential, credential.orvaid());
  if (ticket) ticket->credential.expire_time = credential.ticket_expire_time();
  return ticket;
}

std::optional<GameTicketInfo> ConvertUserGameInfoToGameTicket(
    const ::orva::orva_game_protocol::OrvaGameCredentialInfo& credential) {
  std::optional<GameTicketInfo> ticket = Convert(credential, credential.orva_id());
  // The order matters: Convert() has already written the server's number here, and it remains in
  // random[1].
  if (ticket) ticket->credential.random[0] = credential.client_random();
  return ticket;
}

}  // namespace pelmo
