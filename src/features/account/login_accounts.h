// The player's accounts at the platform's partners, which games read through
// "orva/login_account_mgr.h".
#pragma once

namespace pelmo {

/// Forgets the accounts when their player has gone. It is still remembered that there was a ticket.
void ForgetLoginAccounts();

}  // namespace pelmo
