#include "service/service_policy.h"

#include <algorithm>
#include <cstdlib>

#include "base/common.h"
#include "base/log.h"
#include "codec/json.h"
#include "platform/random.h"

namespace pelmo {
namespace {

constexpr int32_t kAnyIsp = 0, kOtherIsp = -1;

std::string RememberedFile() {
  std::string folder;
  if (!Common::GetProcessDirectory(&folder)) return {};
  return folder + "\\config\\orva_service.dat";
}

/// A member as text, whether it is written as a text or as a number.
std::string TextOf(const Json::Value& object, const char* name) {
  const Json::Value* member =
      object.isObject() ? object.find(name, name + std::string_view(name).size()) : nullptr;
  bool readable = member != nullptr && (member->isString() || member->isNumeric());
  return readable ? member->asString() : std::string();
}

}  // namespace

ServicePolicy& ServicePolicy::Instance() {
  static ServicePolicy& policy = *new ServicePolicy(RememberedFile());
  return policy;
}

void ServicePolicy::SetPolicy(std::string_view json) {
  Json::Value root;
  std::string error = "no object";
  if (!ParseJsonString(json, &root, &error) || !root.isObject()) {
    ORVA_LOG(kFatal, "[ServicePolicy]SetPolicy, failed: {}", error);
    return;
  }
  std::lock_guard lock(lock_);
  if (root["tunnel_policy"].isArray()) {
    for (const Json::Value& entry : root["tunnel_policy"]) {
      std::string domain = TextOf(entry, "domain"), isp = TextOf(entry, "isp");
      std::string addresses = TextOf(entry, "ip_list");
      if (domain.empty() || isp.empty() || addresses.empty()) continue;
      IspEntry news = ParseIsp(isp, addresses);
      seen_isps_.insert(news.isp);
      std::vector<IspEntry>& known = domains_[domain];
      if (std::ranges::find(known, news) == known.end()) known.push_back(std::move(news));
    }
  }
  const Json::Value& client = root["client_ip_info"];
  if (!client.isObject()) return;
  if (client.isMember("isp") && client["isp"].isInt()) client_isp_code_ = client["isp"].asInt();
  GetJsonString(client, "client_ip", true, &client_ip_);
  GetJsonString(client, "client_isp", true, &client_isp_);
  GetJsonString(client, "location", true, &location_);
  client_known_ = true;
}

ServicePolicy::IspEntry ServicePolicy::ParseIsp(const std::string& isp,
                                                const std::string& addresses) {
  IspEntry entry;
  entry.isp = static_cast<int32_t>(std::strtoul(isp.c_str(), nullptr, 0));
  if (entry.isp == 0) {
    entry.isp = isp == "dx"    ? 1
                : isp == "lt"  ? 4
                : isp == "yd"  ? 256
                : isp == "any" ? kAnyIsp
                               : kOtherIsp;
  }
  for (size_t at = 0; at < addresses.size();) {
    size_t end = std::min(addresses.find(',', at), addresses.size());
    if (end > at) entry.addresses.insert(addresses.substr(at, end - at));
    at = end + 1;
  }
  return entry;
}

bool ServicePolicy::GetDomainIpList(const std::string& domain,
                                    std::vector<std::string>* addresses) {
  std::lock_guard lock(lock_);
  auto found = domains_.find(domain);
  if (found == domains_.end()) return false;
  int32_t wanted = client_known_ ? client_isp_code_ : kAnyIsp;
  if (wanted != kAnyIsp && !seen_isps_.contains(wanted)) wanted = kOtherIsp;

  std::vector<std::string> fitting;
  for (const IspEntry& entry : found->second) {
    if (wanted != kAnyIsp && entry.isp != wanted && entry.isp != kAnyIsp) continue;
    fitting.insert(fitting.end(), entry.addresses.begin(), entry.addresses.end());
  }
  if (!fitting.empty()) {  // a random start, so that not all clients begin with the same address
    auto first = static_cast<std::ptrdiff_t>(platform::SmallRandom() % fitting.size());
    std::rotate(fitting.begin(), fitting.begin() + first, fitting.end());
  }
  addresses->insert(addresses->end(), fitting.begin(), fitting.end());
  return !addresses->empty();
}

bool ServicePolicy::HasDomainIp(const std::string& domain) {
  std::lock_guard lock(lock_);
  if (!std::exchange(remembered_loaded_, true)) LoadRemembered();
  return remembered_.contains(domain);
}

std::string ServicePolicy::GetDomainIp(const std::string& domain) const {
  std::lock_guard lock(lock_);
  auto found = remembered_.find(domain);
  return found != remembered_.end() ? found->second : std::string();
}

/// Loads the addresses that worked last, as far as the policy still lists them.
void ServicePolicy::LoadRemembered() {
  Json::Value root;
  if (!ParseJsonString(Common::ReadFileToString(file_), &root) || !root.isObject() ||
      !root["last_success_ip"].isArray()) {
    return;
  }
  for (const Json::Value& item : root["last_success_ip"]) {
    std::string domain, address;
    std::vector<std::string> listed;
    if (ReadJsonString(item, "domain", &domain) && ReadJsonString(item, "ip", &address) &&
        GetDomainIpList(domain, &listed) &&
        std::find(listed.begin(), listed.end(), address) != listed.end()) {
      remembered_[domain] = address;
    }
  }
}

void ServicePolicy::SaveRemembered() const {
  Json::Value root;
  Json::Value& list = root["last_success_ip"];
  for (const auto& [domain, address] : remembered_) {
    Json::Value item;
    item["domain"] = domain;
    item["ip"] = address;
    list.append(item);
  }
  platform::ReplaceFile(file_, JsonValueToString(root));
}

void ServicePolicy::MarkDomainIpAvailable(const std::string& domain, const std::string& address) {
  ORVA_LOG(kTrace, "[ServicePolicy]MarkDomainIpAvailable, domain={}, ip={}", domain, address);
  std::lock_guard lock(lock_);
  remembered_[domain] = address;
  SaveRemembered();
}

void ServicePolicy::MarkDomainIpUnavailable(const std::string& domain, const std::string& address) {
  ORVA_LOG(kTrace, "[ServicePolicy]MarkDomainIpUnavailable, domain={}, ip={}", domain, address);
  std::lock_guard lock(lock_);
  remembered_.erase(domain);
  SaveRemembered();
}

std::string ServicePolicy::GetLocation() const {
  std::lock_guard lock(lock_);
  return location_;
}

std::string ServicePolicy::GetClientIsp() const {
  std::lock_guard lock(lock_);
  return client_isp_;
}

}  // namespace pelmo
