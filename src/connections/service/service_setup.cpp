#include <curl/curl.h>

#include <atomic>
#include <mutex>

#include "base/log.h"
#include "base/redact.h"
#include "codec/json.h"
#include "core/settings.h"
#include "http/transfer.h"
#include "service/service_invoke.h"
#include "service/service_policy.h"

namespace pelmo::ServiceInvoke {
namespace {

struct Setup {
  std::mutex mutex;  // of all but the switches
  bool has_endpoint = false;
  bool started = false;  // libcurl
  std::string host = SettingText(Setting::kServiceHost);
  uint16_t port = 80;
  std::string scheme = "http";
  std::shared_ptr<const OrvaServiceTicket> orva_ticket = std::make_shared<OrvaServiceTicket>();
  std::shared_ptr<const OrvaServiceGameTicket> game_ticket =
      std::make_shared<OrvaServiceGameTicket>();
  std::shared_ptr<ICsProtocolMessage> relay;
  std::atomic<bool> offline = false;
  std::atomic<bool> https_forced = false;
};

Setup& GetSetup() {
  static Setup& setup = *new Setup;
  return setup;
}

template <typename T>
T Read(T Setup::*member) {
  std::lock_guard lock(GetSetup().mutex);
  return GetSetup().*member;
}

template <typename T>
void Write(T Setup::*member, T value) {
  std::lock_guard lock(GetSetup().mutex);
  std::swap(GetSetup().*member, value);  // the old value goes without the lock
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
  Setup& setup = GetSetup();
  std::lock_guard lock(setup.mutex);
  if (!setup.started) {
    curl_global_init(CURL_GLOBAL_ALL);
    setup.started = true;
  }
  if (setup.has_endpoint) return;
  setup.host = host;
  setup.port = port;
  setup.scheme = scheme;
  setup.has_endpoint = true;
}

void ServiceUninit() {
  Setup& setup = GetSetup();
  std::lock_guard lock(setup.mutex);
  // One clean-up for each start: the host may use libcurl as well.
  if (std::exchange(setup.started, false) && !IsTransferring()) curl_global_cleanup();
}

std::string GetServiceHost() { return Read(&Setup::host); }
uint16_t GetServicePort() { return Read(&Setup::port); }
std::string GetServiceScheme() { return Read(&Setup::scheme); }

void SetServiceParam(uint64_t game_id, uint64_t orva_id, uint64_t zone_id, uint64_t node_id) {
  ORVA_LOG(kTrace, "[ServiceInvoke]SetServiceParam, game_id={}, orva_id={}, zone_id={}, node_id={}",
           game_id, orva_id, zone_id, node_id);
}

void SetTunnelPolicy(std::string_view json) { ServicePolicy::Instance().SetPolicy(json); }

void SetOrvaTicket(const OrvaServiceTicket& ticket) {
  Write<std::shared_ptr<const OrvaServiceTicket>>(&Setup::orva_ticket,
                                                  std::make_shared<OrvaServiceTicket>(ticket));
}
std::shared_ptr<const OrvaServiceTicket> GetOrvaTicket() { return Read(&Setup::orva_ticket); }

void SetGameTicket(const OrvaServiceGameTicket& ticket) {
  Write<std::shared_ptr<const OrvaServiceGameTicket>>(
      &Setup::game_ticket, std::make_shared<OrvaServiceGameTicket>(ticket));
}
std::shared_ptr<const OrvaServiceGameTicket> GetGameTicket() { return Read(&Setup::game_ticket); }

void SetCsProtocolMessage(std::shared_ptr<ICsProtocolMessage> handler) {
  Write(&Setup::relay, std::move(handler));
}
std::shared_ptr<ICsProtocolMessage> GetCsProtocolMessage() { return Read(&Setup::relay); }

void SetOfflineMode(bool offline) { GetSetup().offline = offline; }
bool IsOfflineMode() { return GetSetup().offline; }
void SetHttpsForced(bool forced) { GetSetup().https_forced = forced; }
bool IsHttpsForced() { return GetSetup().https_forced; }

bool ParseServerErrorCode(const std::string& json, uint32_t* code) {
  ORVA_LOG(kTrace, "[ServiceInvoke]ParseServerErrorCode, json_param = [{}]", Redact(json));
  if (json.empty() || code == nullptr) {
    ORVA_LOG(kError, "[ServiceInvoke]ParseServerErrorCode, inpur param is invalid");
    return false;
  }
  Json::Value root;
  if (!ParseJsonString(json, &root) || !root.isObject()) {
    ORVA_LOG(kError, "[ServiceInvoke]ParseServerErrorCode, parse json value failed");
    return false;
  }
  return root.isMember("error_code") ? ReadErrorCode(root, code) : ReadPartErrors(root, code);
}

}  // namespace pelmo::ServiceInvoke
