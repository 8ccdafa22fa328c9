// For tests that are the platform's own program.
#pragma once

#include <string>

#include "orva/platform_side.h"
#include "service/sandbox_testing.h"

namespace pelmo {

/// A ticket for an account, issued by the sandbox.
inline OrvaTicketInfo AccountTicket(const SandboxSite& servers, uint64_t account) {
  const auto ticket = servers.NewTicket<OrvaServiceTicket>("account=" + std::to_string(account));
  return {.user_id = ticket.user_id,
          .session_key = ticket.body_key,
          .ticket_length = ticket.ticket_length,
          .ticket = ticket.ticket};
}

}  // namespace pelmo
