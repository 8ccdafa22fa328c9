#include "query/entry_message_wrapper.h"

#include "base/log.h"
#include "http/http_text.h"
#include "orva/callback_mgr.h"
#include "service/appstore_info.h"

namespace pelmo {

std::optional<OrvaServiceGameTicket> GetGameTicket(OrvaGameID game_id) {
  GameTicketInfo ticket;
  if (AppstoreInfo::Instance().GetGameTicketInfo(game_id, &ticket) == kSuccess) {
    return ToServiceTicket(ticket);
  }
  return ORVA_FAIL(std::nullopt,
                   "[QueryProtocolMgr]GetGameTicket, game_id[{}] has no authority info", game_id);
}

OrvaEntryMessageWrapper::OrvaEntryMessageWrapper(const std::string& method, std::string_view body,
                                                 OrvaGameID game_id) {
  ORVA_LOG(kTrace,
           "[OrvaEntryMessageWrapper]OrvaEntryMessageWrapper, service_method:{}, game_id:{}",
           method, game_id);
  if (game_id == 0) {
    Pack(method, body, nullptr);
  } else if (const auto ticket = GetGameTicket(game_id)) {
    Pack(method, body, &*ticket);
  } else {
    ORVA_LOG(kError, "[OrvaEntryMessageWrapper]OrvaEntryMessageWrapper, get game:{} ticket failed",
             game_id);
  }
}

void OrvaEntryMessageWrapper::Pack(const std::string& method, std::string_view body,
                                   const OrvaServiceGameTicket* ticket) {
  ORVA_LOG(kTrace, "[MessagePackWrapper]MessagePackWrapper, service_method = [{}]", method);
  pack_.emplace(method, std::string(body), ticket);
  if (pack_->error() != 0) {
    ORVA_LOG(kError,
             "[MessagePackWrapper]MessagePackWrapper, pack request failed, service_method = [{}], "
             "error_code = {}",
             method, pack_->error());
    return;
  }
  for (const std::string& line : pack_->HeadersWithLength()) headers_.PushBack(line);
  body_ = pack_->body();
}

bool OrvaEntryMessageWrapper::UnpackResponse(const OrvaArray<OrvaBaseString>& headers,
                                             const OrvaBaseString& body, OrvaBaseString* plain,
                                             uint32_t* code) {
  if (!pack_) return false;
  const uint32_t error = Unpack(headers, body, plain);
  if (error != 0) {
    return ORVA_FAIL(false, "[MessagePackWrapper]UnpackReponse failed, error_code = {}", error);
  }
  if (code != nullptr && pack_->kind() != BodyKind::kEnciphered) *code = 0;
  return true;
}

uint32_t OrvaEntryMessageWrapper::Unpack(const OrvaArray<OrvaBaseString>& headers,
                                         const OrvaBaseString& body, OrvaBaseString* plain) const {
  if (plain == nullptr) return kClientInvalidParameter;
  std::string text;
  const uint32_t error =
      pack_->error() != 0
          ? kClientNoAuthentication
          : pack_->Unpack(std::string(body), FindHeader(headers, "X-Orva-Credential"), &text);
  *plain = text;  // written last, since `plain` and `body` may be the same object
  return error;
}

uint32_t OrvaEntryMessageWrapper::NextTag() { return CallbackMgr::Instance().NextTag(); }

}  // namespace pelmo
