// The player and game for requests about works. Each run keeps a copy from its start, so that it
// continues in its player's name after another player has signed in.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "orva/id.h"
#include "service/server_call.h"
#include "service/session_stamp.h"

namespace pelmo {

/// The largest reply with records of works, in bytes. Games may store much data in metadata.
constexpr uint64_t kLargestRecords = 16 << 20;

struct WorkCaller {
  OrvaID orva_id = 0;
  OrvaGameID game_id = 0;
  std::shared_ptr<const OrvaServiceGameTicket> game_ticket;  // null for the current one
  std::string player_name;

  /// Creates a caller with the current ticket.
  static WorkCaller Now(OrvaID orva_id, OrvaGameID game_id);

  /// False when the ticket belongs to another player.
  bool IsSignedIn() const;
  /// Returns the latest ticket of the player, since a ticket may expire during a run.
  std::shared_ptr<const OrvaServiceGameTicket> GetGameTicket() const;

  /// Calls the user-space servers. Both messages are logged without signatures. The texts of `call`
  /// are described at `ServerCall`.
  template <class Request>
  InvokeResult Invoke(ServerCall call, Request* request, google::protobuf::Message* answer) const {
    FillSessionStamp(request, orva_id, game_id);
    const auto ticket = GetGameTicket();
    call.game_ticket = ticket.get();
    return call.Invoke(*request, answer);
  }
};

}  // namespace pelmo
