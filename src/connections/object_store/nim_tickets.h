// Tickets for the object store. A ticket permits one kind of operation on an object: it holds an
// address and a signature for it. The platform's servers give out all tickets for a path at once.
// They are kept until the store says that one has expired.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "orva/id.h"
#include "service/tickets.h"

namespace pelmo {

/// The owner of the objects, in whose name the servers are asked.
struct NimOwner {
  /// The player who is signed in.
  static NimOwner Now(uint64_t storage_id);

  OrvaID player = 0;
  OrvaGameID game = 0;
  uint64_t storage_id = 0;
  /// The owner's game ticket, in case another player is signed in when the servers are asked.
  std::shared_ptr<const OrvaServiceGameTicket> game_ticket = {};
};

/// The operation that a ticket permits, with the server's number for it.
enum class NimTicketKind : uint32_t {
  kGet = 1,
  kPost = 2,
  kHead = 3,
  kDelete = 4,
  kPut = 5,
  kRead = 6,
  kList = 7,  // its address wants the path added
};

struct NimTicket {
  std::string sign;
  std::string url;
};

/// Answers a `NimObjectCode`. With `renew` the servers are asked even when a ticket is kept.
int GetTicket(const NimOwner& owner, const std::string& path, NimTicketKind kind, bool renew,
              NimTicket* ticket);

void ForgetTickets();

}  // namespace pelmo
