// In whose name the servers are asked about works. Whoever starts something takes a copy, so that a
// run that has begun ends in its player's name, also after another one has signed in.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "orva/id.h"
#include "service/server_call.h"
#include "service/session_stamp.h"

namespace pelmo {

/// Bytes of a reply that brings records of works: games may keep much in their metadata.
constexpr uint64_t kLargestRecords = 16 << 20;

struct WorkCaller {
  OrvaID orva_id = 0;
  OrvaGameID game_id = 0;
  std::shared_ptr<const OrvaServiceGameTicket> game_ticket;  // null: the current tickets count
  std::string player_name;

  /// With the ticket that is current now.
  static WorkCaller Now(OrvaID orva_id, OrvaGameID game_id);

  /// False when the ticket is another player's.
  bool IsSignedIn() const;
  /// His ticket as it is by now: runs may take longer than one is good for.
  std::shared_ptr<const OrvaServiceGameTicket> GetGameTicket() const;

  /// A call to the user-space servers with everything that it needs. The log shows both messages,
  /// without signatures. `name` and the call's other texts are those of `ServerCall`.
  template <class Request>
  InvokeResult Invoke(ServerCall call, Request* request, google::protobuf::Message* answer) const {
    FillSessionStamp(request, orva_id, game_id);
    const auto ticket = GetGameTicket();
    call.game_ticket = ticket.get();
    return call.Invoke(*request, answer);
  }
};

}  // namespace pelmo
