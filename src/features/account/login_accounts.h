// The accounts at the platform's partners, which "orva/login_account_mgr.h" gives to others.
#pragma once

namespace pelmo {

/// They belong to a player who has gone. That there has been a ticket stays true.
void ForgetLoginAccounts();

}  // namespace pelmo
