// The tickets of the player's account and games, and the endpoint that they are for.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>

#include "orva/id.h"
#include "orva/platform_side.h"
#include "orva/result.h"
#include "service/tickets.h"

namespace pelmo {

#pragma pack(push, 1)

/// A game's ticket as the sign-in obtains it.
struct GameCredentialBlock {
  OrvaGameID game_id = 0;
  OrvaID orva_id = 0;
  uint64_t key_id = 0;
  std::array<uint8_t, 17> session_key{};
  uint32_t ticket_length = 0;
  std::array<char, 1024> ticket{};
  uint32_t random[2] = {};
  uint32_t expire_time = 0;
};

struct GameTicketInfo {
  OrvaGameID game_id = 0;
  OrvaID orva_id = 0;
  GameCredentialBlock credential;

  // How the player has signed in. Only dedicated servers are told.
  uint32_t agent_client_type = 0;
  uint32_t client_type = 0;
  uint32_t login_account_type = 0;
  std::array<char, 24> home_region{};  // ends with a zero
};

#pragma pack(pop)

/// The same ticket in the form in which calls carry it.
OrvaServiceGameTicket ToServiceTicket(const GameTicketInfo& ticket);

class AppstoreInfo {
 public:
  static AppstoreInfo& Instance();

  /// Sets the platform's servers up for all calls; the first endpoint stays.
  bool Initialize(const std::string& host, uint32_t port, bool use_https);

  /// Whether the ticket is complete.
  static bool IsGood(const OrvaTicketInfo& ticket);
  /// `kErrorInvalidParam` when the ticket belongs to another player than the one who is signed in.
  OrvaResult UpdateOrvaTicket(const OrvaTicketInfo& ticket);
  OrvaTicketInfo GetOrvaTicket() const;

  /// Later calls carry this ticket.
  OrvaResult UpdateGameTicket(const GameTicketInfo& ticket);
  /// Keeps the ticket for calls that are made in the name of its game; other calls don't carry it.
  void KeepGameTicket(const GameTicketInfo& ticket);
  /// The last ticket of that game. `kFailure` when there was none.
  OrvaResult GetGameTicketInfo(OrvaGameID game_id, GameTicketInfo* ticket) const;

  /// Forgets the tickets of the account and of all games, when their player has gone.
  void ForgetTickets();

 private:
  AppstoreInfo() = default;

  mutable std::mutex lock_;
  OrvaTicketInfo orva_ticket_;
  std::map<OrvaGameID, GameTicketInfo> game_tickets_;
};

}  // namespace pelmo
