#include "object_store/nim_tickets.h"

#include <map>
#include <optional>
#include <tuple>

#include "base/guarded.h"
#include "core/common_info.h"
#include "object_store/nim_codes.h"
#include "orva/share/proto/cs/user_space_message.pb.h"
#include "service/server_call.h"
#include "service/service_invoke.h"
#include "service/session_stamp.h"

namespace pelmo {
namespace {

using ::orva::BatchGetTicketRequest;
using ::orva::BatchGetTicketResponse;

using TicketKey = std::tuple<OrvaID, uint64_t, std::string, NimTicketKind>;

Guarded<std::map<TicketKey, NimTicket>>& KnownTickets() {
  static auto& tickets = *new Guarded<std::map<TicketKey, NimTicket>>;
  return tickets;
}

TicketKey KeyOf(const NimOwner& owner, const std::string& path, NimTicketKind kind) {
  return {owner.player, owner.storage_id, path, kind};
}

std::optional<NimTicket> GetCachedTicket(const TicketKey& key) {
  return KnownTickets().With([&](const auto& tickets) {
    const auto found = tickets.find(key);
    return found != tickets.end() ? std::optional(found->second) : std::nullopt;
  });
}

void SetCachedTicket(const TicketKey& key, NimTicket ticket) {
  KnownTickets().With([&](auto& tickets) { tickets[key] = std::move(ticket); });
}

BatchGetTicketRequest MakeRequest(const NimOwner& owner, const std::string& path) {
  BatchGetTicketRequest request;
  const auto add = [&](NimTicketKind kind, BatchGetTicketRequest::SignType type) {
    BatchGetTicketRequest::Params& wanted = *request.add_params();
    wanted.set_sw_id(owner.storage_id);
    wanted.set_type(type);
    wanted.set_seg(static_cast<uint32_t>(kind));
    return &wanted;
  };
  for (const auto& [kind, method] :
       {std::pair(NimTicketKind::kGet, "get"), std::pair(NimTicketKind::kPost, "post"),
        std::pair(NimTicketKind::kHead, "head"), std::pair(NimTicketKind::kDelete, "delete"),
        std::pair(NimTicketKind::kPut, "put")}) {
    BatchGetTicketRequest::Params* wanted = add(kind, BatchGetTicketRequest::SIGN_TYPE_S3_WRITE);
    wanted->set_path(path);
    wanted->set_method(method);
  }
  add(NimTicketKind::kRead, BatchGetTicketRequest::SIGN_TYPE_READ);
  add(NimTicketKind::kList, BatchGetTicketRequest::SIGN_TYPE_WRITE);
  FillSessionStamp(&request, owner.player, owner.game);
  return request;
}

int KeepTicket(const NimOwner& owner, const std::string& path,
               const BatchGetTicketResponse::SignData& data) {
  if (data.retcode() != 0) return kObjectTicketRefused;
  if (data.sign().empty()) return kObjectTicketWithoutSign;
  if (data.url().empty()) return kObjectTicketWithoutUrl;
  const auto kind = static_cast<NimTicketKind>(data.req_params().seg());
  if (kind < NimTicketKind::kGet || kind > NimTicketKind::kList) return kObjectTicketUnknown;
  SetCachedTicket(KeyOf(owner, path, kind), {data.sign(), data.url()});
  return kObjectOk;
}

int RequestTicket(const NimOwner& owner, const std::string& path) {
  const auto current = ServiceInvoke::GetGameTicket();  // it may have been renewed
  const bool is_owners = current->credential_user_id == owner.player;
  const ServerCall call{.name = "[OrvaNimObject][RequestTicket]BatchGetTicket ",
                        .method = "UserSpaceServer.BatchGetTicket",
                        .request = "request\n{}",
                        .response = "response\n{}",
                        .failure = "http_code = {}",
                        .text_form = &google::protobuf::Message::DebugString,
                        .game_ticket = is_owners ? current.get() : owner.game_ticket.get()};
  const BatchGetTicketRequest request = MakeRequest(owner, path);
  BatchGetTicketResponse response;
  const InvokeResult result = call.Invoke(request, &response);
  if (!result.ok) return result.error != 0 ? static_cast<int>(result.error) : kObjectTicketRefused;
  if (response.retcode() != 0) return kObjectTicketRefused;
  if (response.sign_datas_size() != request.params_size()) return kObjectTicketsMissing;
  for (const auto& data : response.sign_datas()) {
    if (const int code = KeepTicket(owner, path, data); code != kObjectOk) return code;
  }
  return kObjectOk;
}

}  // namespace

NimOwner NimOwner::Now(uint64_t storage_id) {
  NimOwner owner{CurrentPlayer(), CurrentGame(), storage_id, ServiceInvoke::GetGameTicket()};
  if (owner.game_ticket->user_id == 0) owner.game_ticket = nullptr;
  return owner;
}

int GetTicket(const NimOwner& owner, const std::string& path, NimTicketKind kind, bool renew,
              NimTicket* ticket) {
  const TicketKey key = KeyOf(owner, path, kind);
  std::optional<NimTicket> known = renew ? std::nullopt : GetCachedTicket(key);
  if (!known) {
    if (const int code = RequestTicket(owner, path); code != kObjectOk) return code;
    known = GetCachedTicket(key);
  }
  if (!known) return kObjectNoTicket;
  *ticket = *std::move(known);
  return kObjectOk;
}

void ForgetTickets() { KnownTickets().Set({}); }

}  // namespace pelmo
