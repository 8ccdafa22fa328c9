// Leave to do something with an object of the store: an address, and a signature for it. The
// platform's servers give it for one path at a time, for all that can be done there. It is kept
// until the store says that it has expired.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "orva/id.h"
#include "service/tickets.h"

namespace pelmo {

/// Whose objects, and in whose name the servers are asked.
struct NimOwner {
  /// The player who is signed in.
  static NimOwner Now(uint64_t storage_id);

  OrvaID player = 0;
  OrvaGameID game = 0;
  uint64_t storage_id = 0;
  /// Serves when somebody else is signed in by then.
  std::shared_ptr<const OrvaServiceGameTicket> game_ticket = {};
};

/// What a ticket is for, by the numbers that the servers know.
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

/// Answers a `NimObjectCode`. `renew` asks the servers even if there is a ticket.
int GetTicket(const NimOwner& owner, const std::string& path, NimTicketKind kind, bool renew,
              NimTicket* ticket);

void ForgetTickets();

}  // namespace pelmo
