#include <google/protobuf/stubs/logging.h>

#include "base/guarded.h"
#include "base/log.h"
#include "base/redact.h"
#include "codec/json.h"
#include "core/sdk_global.h"
#include "core/settings.h"
#include "http/connection_pool.h"
#include "http/curl_library.h"
#include "http/transfer.h"
#include "service/service_invoke.h"
#include "service/service_policy.h"

namespace pelmo::ServiceInvoke {
namespace {

struct Endpoint {
  bool is_set = false;
  std::string host = SettingText(Setting::kServiceHost);
  uint16_t port = 80;
  std::string scheme = "http";
};

struct Setup {
  Guarded<Endpoint> endpoint;
  Guarded<std::shared_ptr<const OrvaServiceTicket>> orva_ticket{
      std::make_shared<OrvaServiceTicket>()};
  Guarded<std::shared_ptr<const OrvaServiceGameTicket>> game_ticket{
      std::make_shared<OrvaServiceGameTicket>()};
  Guarded<std::shared_ptr<ICsProtocolMessage>> relay;
};

Setup& GetSetup() {
  static Setup& setup = *new Setup;
  return setup;
}

google::protobuf::LogHandler* others_messages = nullptr;

/// libprotobuf would write to the game's standard error. It may be the game's library as well: what
/// it says of other messages than ours goes where it went before.
void OnProtobufMessage(google::protobuf::LogLevel level, const char* file, int line,
                       const std::string& text) {
  const bool is_ours = text.find("\"orva.") != text.npos || text.find("'orva.") != text.npos;
  if (is_ours) {
    ORVA_LOG(kError, "[libprotobuf]{}", text);
  } else if (others_messages != nullptr) {
    others_messages(level, file, line, text);
  }
}

bool ReadErrorCode(const Json::Value& object, uint32_t* code) {
  return ReadJsonUInt(object, "error_code", code);
}

/// Replies of some servers carry one error for each of their parts: the first that is set counts.
bool ReadPartErrors(const Json::Value& root, uint32_t* code) {
  std::vector<std::string> parts;
  if (root.isMember("achievement_meta_rsp")) {
    parts = {"achievement_meta_rsp", "achievement_rsp", "stats_meta_rsp", "stats_rsp"};
  } else if (root.isMember("achievement_result")) {
    parts = {"achievement_result", "stats_result"};
  }
  bool found = false;
  for (const std::string& part : parts) {
    if (!root.isMember(part)) {
      ORVA_LOG(kError, "[ServiceInvoke]ParseServerErrorCode, no [{}] value", part);
      continue;
    }
    if (!ReadErrorCode(root[part], code)) continue;
    found = true;
    if (*code == 0) continue;
    ORVA_LOG(kError, "[ServiceInvoke]ParseServerErrorCode, error_code = [{}]", *code);
    break;
  }
  return found;
}

}  // namespace

void ServiceInit(const std::string& host, uint16_t port, const std::string& scheme) {
  GetSetup().endpoint.With([&](Endpoint& endpoint) {
    if (endpoint.is_set) return;
    endpoint = {true, host, port, scheme};
    others_messages = google::protobuf::SetLogHandler(OnProtobufMessage);
  });
}

void ServiceUninit() {
  CloseKeptConnections();
  if (!IsTransferring()) CleanUpCurl();
}

std::string GetServiceHost() { return GetSetup().endpoint.Get().host; }
uint16_t GetServicePort() { return GetSetup().endpoint.Get().port; }
std::string GetServiceScheme() { return GetSetup().endpoint.Get().scheme; }

void SetServiceParam(uint64_t game_id, uint64_t orva_id, uint64_t zone_id, uint64_t node_id) {
  ORVA_LOG(kTrace, "[ServiceInvoke]SetServiceParam, game_id={}, orva_id={}, zone_id={}, node_id={}",
           game_id, orva_id, zone_id, node_id);
}

void SetTunnelPolicy(std::string_view json) { ServicePolicy::Instance().SetPolicy(json); }

void SetOrvaTicket(const OrvaServiceTicket& ticket) {
  GetSetup().orva_ticket.Set(std::make_shared<OrvaServiceTicket>(ticket));
}
std::shared_ptr<const OrvaServiceTicket> GetOrvaTicket() { return GetSetup().orva_ticket.Get(); }

void SetGameTicket(const OrvaServiceGameTicket& ticket) {
  GetSetup().game_ticket.Set(std::make_shared<OrvaServiceGameTicket>(ticket));
}
std::shared_ptr<const OrvaServiceGameTicket> GetGameTicket() {
  return GetSetup().game_ticket.Get();
}

void SetCsProtocolMessage(std::shared_ptr<ICsProtocolMessage> handler) {
  GetSetup().relay.Set(std::move(handler));
}
std::shared_ptr<ICsProtocolMessage> GetCsProtocolMessage() { return GetSetup().relay.Get(); }

bool IsOfflineMode() { return OrvaSDKGlobal::Instance().IsPlatformOffline(); }

bool ParseServerErrorCode(const std::string& json, uint32_t* code) {
  ORVA_LOG(kTrace, "[ServiceInvoke]ParseServerErrorCode, json_param = [{}]", Redact(json));
  if (json.empty() || code == nullptr) {
    return ORVA_FAIL(false, "[ServiceInvoke]ParseServerErrorCode, inpur param is invalid");
  }
  Json::Value root;
  if (!ParseJsonString(json, &root) || !root.isObject()) {
    return ORVA_FAIL(false, "[ServiceInvoke]ParseServerErrorCode, parse json value failed");
  }
  return root.isMember("error_code") ? ReadErrorCode(root, code) : ReadPartErrors(root, code);
}

}  // namespace pelmo::ServiceInvoke
