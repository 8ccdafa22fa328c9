// In whose name the servers are asked about works. Whoever starts something takes a copy, so that a
// run that has begun ends in its player's name, also after another one has signed in.
#pragma once

#include <memory>
#include <string>

#include "orva/id.h"
#include "service/server_call.h"
#include "service/session_stamp.h"

namespace pelmo {

struct WorkCaller {
  OrvaID orva_id = 0;
  OrvaGameID game_id = 0;
  std::shared_ptr<const OrvaServiceGameTicket> game_ticket;  // null: the current tickets count
  std::string player_name;

  /// With the ticket that is current now.
  static WorkCaller Now(OrvaID orva_id, OrvaGameID game_id);

  /// False when the ticket is another player's.
  bool IsSignedIn() const;

  /// A call to the user-space servers with everything that it needs. The log shows both messages,
  /// without signatures. `name` and the call's other texts are those of `ServerCall`.
  template <class Request>
  InvokeResult Invoke(ServerCall call, Request* request, google::protobuf::Message* answer) const {
    FillSessionStamp(request, orva_id, game_id);
    call.game_ticket = game_ticket.get();
    return call.Invoke(*request, answer);
  }
};

}  // namespace pelmo
