// Renews the game's ticket while its player plays on.
#include <algorithm>

#include "account/login_helper.h"
#include "account/player.h"
#include "account/signed_in.h"
#include "base/catch_all.h"
#include "core/sdk_global.h"
#include "service/server_time.h"
#include "service/service_invoke.h"

namespace pelmo {
namespace {

constexpr uint64_t kShortestPause = 1, kLongestPause = 60;  // seconds
constexpr int64_t kHour = 3600;

}  // namespace

void OrvaLoginHelperImpl::Update(uint64_t tick) {
  if (tick < next_ticket_check_ || is_renewing_ticket_) return;
  // The pauses between attempts that fail grow. When one succeeds, the new ticket isn't due.
  const bool tries = IsTicketDue() && RenewTicket();
  ticket_pause_ = tries ? std::min(ticket_pause_ * 2, kLongestPause) : kShortestPause;
  next_ticket_check_ = tick + ticket_pause_ * 1000;
}

/// A ticket is due an hour before it ends by the servers' clock, or after half of a short life. The
/// client's tickets don't say when they end: they are due when the client doesn't renew them any
/// more.
bool OrvaLoginHelperImpl::IsTicketDue() {
  const auto ticket = ServiceInvoke::GetGameTicket();
  if (ticket->user_id == 0) return false;
  if (ticket->expire_time == 0) return GetPlayer().client_renews_ticket && HasClientLeftPlayer();
  const int64_t left = int64_t{ticket->expire_time} - GetServerTime();
  if (ticket != known_ticket_) {
    known_ticket_ = ticket;
    ticket_reserve_ = left > 0 ? std::min(left / 2, kHour) : kHour;
  }
  return left <= ticket_reserve_;
}

/// Whether the client is gone, or has another player than the game.
bool OrvaLoginHelperImpl::HasClientLeftPlayer() {
  bool same = false;
  return !PelmoConnector::Instance().IsConnected() ||
         (IsAccountSameAsPelmo(&same) == kSuccess && !same);
}

/// Asks the login site on a worker. False when that makes no sense now.
bool OrvaLoginHelperImpl::RenewTicket() {
  const std::string usid = GetPlayer().usid;
  if (usid.empty() || OrvaSDKGlobal::Instance().IsPlatformOffline()) return false;
  is_renewing_ticket_ = true;
  PostAsyncTask([self = shared_from_this(), usid] {
    CatchAll("[OrvaLoginHelperImpl]SyncRenewGameTicket", [&] { SyncRenewGameTicket(usid); });
    self->is_renewing_ticket_ = false;
  });
  return true;
}

}  // namespace pelmo
