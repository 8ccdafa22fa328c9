/*
 * Checks how the process-wide store of partner accounts merges successive writes, and which writes
 * announce a ticket. The single test works on the shared instance, so its steps depend on the
 * values that earlier steps left behind and can't be reordered. A listener counts the events.
 */
#include "orva/login_account_mgr.h"

#include <gtest/gtest.h>

#include "orva/callback_mgr.h"

namespace pelmo {
namespace {

// Listens for as long as it lives. Its destructor takes the pointer back from the manager, which
// would otherwise keep pointing to a dead object.
struct TicketCounter final : IOrvaEvent {
  TicketCounter() { CallbackMgr::Instance().AddCallback(kOrvaLoginAccountTicketUpdate, this); }
  ~TicketCounter() { CallbackMgr::Instance().RemoveCallback(kOrvaLoginAccountTicketUpdate, this); }
  void OnOrvaEvent(uint32_t, EventBase* event) override { count += event->result == kSuccess; }

  // Lets the manager deliver waiting events before the total is read. The total is never reset, so
  // expected counts include the earlier steps.
  int Count() {
    CallbackMgr::Instance().PeekEvents();
    return count;
  }
  int count = 0;
};

TEST(LoginAccountMgr, KeepsWhatNobodyReplacesAndTellsOfTickets) {
  OrvaLoginAccountMgr& accounts = OrvaLoginAccountMgr::Instance();
  TicketCounter tickets;
  accounts.SetYXAccountLoginInfo({"ada", "", "client", "web"});
  EXPECT_FALSE(accounts.IsAccountTicketAvailable());
  EXPECT_EQ(tickets.Count(), 0);

  // Both writes carry a key, so each announces a ticket, although the second repeats the first:
  // the count goes from 0 to 2. Their empty fields leave "ada" and "client" in place, and "new"
  // survives the last write.
  accounts.SetYXAccountLoginInfo({"", "key", "", "new"});
  accounts.SetYXAccountLoginInfo({"", "key", "", ""});
  EXPECT_TRUE(accounts.IsAccountTicketAvailable());
  EXPECT_EQ(tickets.Count(), 2);
  OrvaYXAccountLoginInfo yx;
  EXPECT_EQ(accounts.GetYXAccountLoginInfo(&yx), kSuccess);
  EXPECT_EQ(yx.open_id, "ada");
  EXPECT_EQ(yx.skey, "key");
  EXPECT_EQ(yx.client_sign_ticket, "client");
  EXPECT_EQ(yx.web_sign_ticket, "new");

  // Without a ticket the first write stays silent. The second adds one event, from 2 to 3, and
  // keeps the "m" of the first.
  accounts.SetMivoAccountLoginInfo({"m", ""});
  accounts.SetMivoAccountLoginInfo({"", "ticket"});
  EXPECT_EQ(tickets.Count(), 3);
  OrvaMivoAccountLoginInfo mivo;
  EXPECT_EQ(accounts.GetMivoAccountLoginInfo(&mivo), kSuccess);
  EXPECT_EQ(mivo.open_id, "m");
  EXPECT_EQ(mivo.temporary_ticket, "ticket");

  EXPECT_EQ(accounts.GetLoginAccountType(), 0u);
  accounts.SetLoginAccountType(7);
  EXPECT_EQ(accounts.GetLoginAccountType(), 7u);
  EXPECT_EQ(accounts.GetYXAccountLoginInfo(nullptr), kErrorInvalidParam);
  EXPECT_EQ(accounts.GetMivoAccountLoginInfo(nullptr), kErrorInvalidParam);
}

}  // namespace
}  // namespace pelmo
