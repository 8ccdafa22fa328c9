#include "service/request_pack.h"

#include <algorithm>

#include "core/settings.h"
#include "service/service_invoke.h"

namespace pelmo {
namespace {

bool Contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

/// A method becomes part of an address.
bool IsMethodName(std::string_view method) {
  return !method.empty() && std::all_of(method.begin(), method.end(), [](unsigned char c) {
    return c > ' ' && c < 0x7F && c != '#' && c != '\\';
  });
}

std::string PathOf(const std::string& method, BodyKind kind) {
  if (ServiceInvoke::GetServiceHost() == SettingText(Setting::kDirectServiceHost)) {
    return "/rpc/orva." + method;
  }
  return kind == BodyKind::kJson ? "/api/api_orva" + method : "/api/api_orva/rpc/orva." + method;
}

}  // namespace

BodyKind BodyKindOf(std::string_view method) {
  if (Contains(method, "StorageServer.UploadFile") ||
      Contains(method, "StorageServer.DownLoadFile")) {
    return BodyKind::kPlain;
  }
  return Contains(method, "/web/data_filter") ? BodyKind::kJson : BodyKind::kEnciphered;
}

ServiceRequestPack::ServiceRequestPack(const std::string& method, std::string body,
                                       const OrvaServiceGameTicket* game_ticket)
    : kind_(BodyKindOf(method)),
      authentication_(kind_ == BodyKind::kEnciphered, game_ticket),
      error_(Pack(method, std::move(body))) {}

uint32_t ServiceRequestPack::Pack(const std::string& method, std::string body) {
  if (ServiceInvoke::IsOfflineMode()) return kClientOffline;
  credential_ = authentication_.GetCredential(body.size());
  if (credential_.empty()) return kClientNoCredential;
  if (body.empty() || !IsMethodName(method)) return kClientInvalidParameter;

  if (kind_ == BodyKind::kEnciphered) {
    std::optional<std::string> enciphered = authentication_.EncryptBody(body);
    if (!enciphered) return kClientCannotEncrypt;
    body_ = std::move(*enciphered);
  } else {
    body_ = std::move(body);
  }
  path_ = PathOf(method, kind_);
  headers_ = {std::string(kCredentialHeader) + ":" + credential_,
              kind_ == BodyKind::kJson ? "Content-Type: application/json"
                                       : "Content-Type: text/x-proto-pbstring"};
  return 0;
}

std::vector<std::string> ServiceRequestPack::HeadersWithLength() const {
  std::vector<std::string> headers = headers_;
  headers.push_back("Content-Length: " + std::to_string(body_.size()));
  return headers;
}

uint32_t ServiceRequestPack::Unpack(std::string reply, const std::optional<std::string>& credential,
                                    std::string* plain) const {
  if (kind_ == BodyKind::kEnciphered) {
    std::optional<std::string> body = authentication_.DecryptBody(reply);
    if (!body) return kClientCannotDecrypt;
    *plain = std::move(*body);
    return 0;
  }
  if (kind_ == BodyKind::kPlain) {
    if (!credential) return kClientNoReplyCredential;
    if (!authentication_.CheckResponseCredential(*credential, reply.size())) {
      return kClientWrongReplyCredential;
    }
  }
  if (reply.empty()) return kClientBadReply;
  *plain = std::move(reply);
  return 0;
}

}  // namespace pelmo
