#include "work_records/work_caller.h"

#include "core/common_info.h"
#include "service/service_invoke.h"

namespace pelmo {

WorkCaller WorkCaller::Now(OrvaID orva_id, OrvaGameID game_id) {
  WorkCaller caller{.orva_id = orva_id,
                    .game_id = game_id,
                    .game_ticket = ServiceInvoke::GetGameTicket(),
                    .player_name = CommonInfo::Instance().GetStringValue(TextKey::kPlayerName)};
  if (caller.game_ticket->user_id == 0) caller.game_ticket = nullptr;
  return caller;
}

bool WorkCaller::IsSignedIn() const {
  return game_ticket == nullptr || game_ticket->credential_user_id == orva_id;
}

std::shared_ptr<const OrvaServiceGameTicket> WorkCaller::GetGameTicket() const {
  const auto current = ServiceInvoke::GetGameTicket();
  const bool is_renewed = game_ticket != nullptr && current->credential_user_id == orva_id;
  return is_renewed ? current : game_ticket;
}

}  // namespace pelmo
