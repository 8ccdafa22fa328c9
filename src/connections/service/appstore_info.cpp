#include "service/appstore_info.h"

#include <algorithm>

#include "base/log.h"
#include "core/common_info.h"
#include "service/qos.h"
#include "service/service_invoke.h"

namespace pelmo {
namespace {

OrvaServiceTicket ToServiceTicket(const OrvaTicketInfo& ticket) {
  OrvaServiceTicket out;
  out.user_id = ticket.user_id;
  out.body_key = ticket.session_key;
  out.reserved = ticket.reserved;
  out.ticket_length = static_cast<uint16_t>(ticket.ticket_length);
  std::copy_n(ticket.ticket.begin(), ticket.ticket_length, out.ticket.begin());
  out.client_random = ticket.client_random;
  out.server_random = ticket.server_random;
  out.agent_client_type = ticket.agent_client_type;
  out.client_type = ticket.client_type;
  out.login_account_type = ticket.login_account_type;
  std::copy_n(ticket.home_region.begin(), ticket.home_region.size() - 1, out.home_region.begin());
  return out;
}

}  // namespace

OrvaServiceGameTicket ToServiceTicket(const GameTicketInfo& ticket) {
  const GameCredentialBlock& credential = ticket.credential;
  OrvaServiceGameTicket out;
  out.game_id = ticket.game_id;
  out.state = 1;
  out.user_id = ticket.orva_id;
  out.reserved[0] = UINT32_MAX;
  out.credential_user_id = credential.orva_id;
  out.credential_game_id = credential.game_id;
  out.key_id = credential.key_id;
  std::copy_n(credential.session_key.begin(), out.body_key.size(), out.body_key.begin());
  out.key_end = credential.session_key.back();
  size_t length = std::min<size_t>(credential.ticket_length, credential.ticket.size());
  out.ticket_length = static_cast<uint16_t>(length);
  std::copy_n(credential.ticket.begin(), length, out.ticket.begin());
  std::copy_n(credential.random, 2, out.random);
  out.expire_time = credential.expire_time;
  return out;
}

AppstoreInfo& AppstoreInfo::Instance() {
  static AppstoreInfo& info = *new AppstoreInfo;
  return info;
}

bool AppstoreInfo::Initialize(const std::string& host, uint32_t port, bool use_https) {
  if (host.empty() || port == 0 || port > UINT16_MAX) {
    return ORVA_FAIL(false, "[AppstoreInfo]Initialize, input param is invalid");
  }
  ORVA_LOG(kTrace,
           "[AppstoreInfo]Initialize, orva_ip = [{}], orva_port = [{}], "
           "use_https_protocol = [{}]",
           host, port, static_cast<int>(use_https));
  CommonInfo::Instance().SetStringValue(TextKey::kServiceHost, host);
  CommonInfo::Instance().SetIntValue(IntKey::kServicePort, port);
  ServiceInvoke::ServiceInit(host, static_cast<uint16_t>(port), use_https ? "https" : "http");
  return true;
}

bool AppstoreInfo::IsGood(const OrvaTicketInfo& ticket) {
  return ticket.status == 0 && ticket.user_id != 0 && ticket.ticket_length != 0 &&
         ticket.ticket_length <= ticket.ticket.size();
}

OrvaResult AppstoreInfo::UpdateOrvaTicket(const OrvaTicketInfo& ticket) {
  uint64_t account = CurrentAccount();
  if (account == 0) {
    return ORVA_FAIL(kFailure, "[AppstoreInfo]UpdateOrvaTicket, hvb_id_ is invalid");
  }
  Qos::Instance().SetUserId(account);
  if (!IsGood(ticket) || ticket.user_id != account) {
    return ORVA_FAIL(kErrorInvalidParam, "[AppstoreInfo]UpdateOrvaTicket, info is invalid");
  }
  ServiceInvoke::SetOrvaTicket(ToServiceTicket(ticket));
  {
    std::lock_guard lock(lock_);
    orva_ticket_ = ticket;
  }
  ORVA_LOG(kTrace, "[AppstoreInfo]UpdateOrvaTicket, client_random = [{}], ticket_len = [{}]",
           uint32_t{ticket.client_random}, uint32_t{ticket.ticket_length});
  return kSuccess;
}

OrvaTicketInfo AppstoreInfo::GetOrvaTicket() const {
  std::lock_guard lock(lock_);
  return orva_ticket_;
}

OrvaResult AppstoreInfo::UpdateGameTicket(const GameTicketInfo& ticket) {
  KeepGameTicket(ticket);
  ServiceInvoke::SetGameTicket(ToServiceTicket(ticket));
  ORVA_LOG(kTrace, "[AppstoreInfo]UpdateGameTicket, game_id_ = [{}], ticket_len = [{}]",
           OrvaGameID{ticket.game_id}, uint32_t{ticket.credential.ticket_length});
  return kSuccess;
}

void AppstoreInfo::KeepGameTicket(const GameTicketInfo& ticket) {
  std::lock_guard lock(lock_);
  game_tickets_[ticket.game_id] = ticket;
}

OrvaResult AppstoreInfo::GetGameTicketInfo(OrvaGameID game_id, GameTicketInfo* ticket) const {
  std::lock_guard lock(lock_);
  auto found = game_tickets_.find(game_id);
  if (found == game_tickets_.end()) return kFailure;
  *ticket = found->second;
  return kSuccess;
}

void AppstoreInfo::ForgetTickets() {
  {
    std::lock_guard lock(lock_);
    orva_ticket_ = {};
    game_tickets_.clear();
  }
  ServiceInvoke::SetOrvaTicket({});
  ServiceInvoke::SetGameTicket({});
}

}  // namespace pelmo
