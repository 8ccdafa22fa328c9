#include "core/sdk_global.h"

#include <utility>

#include "base/log.h"
#include "base/redact.h"
#include "core/common_info.h"

namespace pelmo {
namespace {

/// What the need for a proxy is remembered under.
std::string ServerOf(std::string_view url) {
  std::string root = OrvaSDKGlobal::GetRootUrl(url);
  return root.empty() ? std::string(url) : root;
}

}  // namespace

OrvaSDKGlobal& OrvaSDKGlobal::Instance() {
  static OrvaSDKGlobal& global = *new OrvaSDKGlobal;
  return global;
}

void OrvaSDKGlobal::SetOrvaSDKType(uint32_t type) {
  ORVA_LOG(kTrace, "[OrvaSDKGlobal]SetOrvaSDKType, type = [{}]", type);
  CommonInfo::Instance().SetIntValue(IntKey::kSdkType, type);
  sdk_type_ = type;
}

void OrvaSDKGlobal::SetModes(bool dev_mode, bool moc_mode) {
  dev_mode_ = dev_mode;
  moc_mode_ = moc_mode;
}

void OrvaSDKGlobal::SetPlatformSystemState(uint32_t state) {
  ORVA_LOG(kTrace, "[OrvaSDKGlobal]SetPlatformSystemState, state = [{}]", state);
  platform_state_ = state;
}

void OrvaSDKGlobal::SetGameProcess(OrvaGameID game_id, std::vector<uint32_t> processes) {
  std::lock_guard guard(lock_);
  if (processes.empty()) {
    game_processes_.erase(game_id);
  } else {
    game_processes_[game_id] = std::move(processes);
  }
}

bool OrvaSDKGlobal::GetGameProcess(OrvaGameID game_id, std::vector<uint32_t>* processes) const {
  if (processes == nullptr) return false;
  bool known = false;
  {
    std::lock_guard guard(lock_);
    auto game = game_processes_.find(game_id);
    known = game != game_processes_.end();
    if (known) *processes = game->second;
  }
  ORVA_LOG(known ? kTrace : kError, "[OrvaSDKGlobal]GetGameProcess, game_id = [{}], {}", game_id,
           known);
  return known;
}

void OrvaSDKGlobal::SetStorageSwitches(OrvaGameID game_id, StorageSwitches switches) {
  std::lock_guard lock(lock_);
  storage_switches_[game_id] = switches;
}

StorageSwitches OrvaSDKGlobal::GetStorageSwitches(OrvaGameID game_id) const {
  std::lock_guard lock(lock_);
  auto found = storage_switches_.find(game_id);
  return found != storage_switches_.end() ? found->second : StorageSwitches{};
}

void OrvaSDKGlobal::SetCertificateInfo(CertificateInfo info) {
  std::lock_guard guard(lock_);
  certificate_ = std::move(info);
}

CertificateInfo OrvaSDKGlobal::GetCertificateInfo() const {
  std::lock_guard guard(lock_);
  return certificate_;
}

bool OrvaSDKGlobal::IsUseCertificateVerify() const {
  const bool use = GetCertificateInfo().use_verify;
  ORVA_LOG(kTrace, "[OrvaSDKGlobal]IsUseCertificateVerify, ret = [{:d}]", use);
  return use;
}

void OrvaSDKGlobal::SetProxyInfo(std::optional<ProxyInfo> info) {
  std::lock_guard guard(lock_);
  proxy_ = std::move(info);
}

std::optional<ProxyInfo> OrvaSDKGlobal::GetProxyInfo() const {
  std::lock_guard guard(lock_);
  return proxy_;
}

bool OrvaSDKGlobal::IsProxyEnable() const {
  const bool enable = GetProxyInfo().has_value();
  ORVA_LOG(kTrace, "[OrvaSDKGlobal]IsProxyEnable, enable = {:d}", enable);
  return enable;
}

void OrvaSDKGlobal::SetNeedProxy(std::string_view url, bool need) {
  const std::string server = ServerOf(url);
  {
    std::lock_guard guard(lock_);
    need_proxy_[server] = need;
  }
  ORVA_LOG(kTrace, "[OrvaSDKGlobal]SetNeedProxy rooturl:{}, url:{}, need_proxy:{}", Redact(server),
           Redact(url), need);
}

bool OrvaSDKGlobal::IsNeedProxy(std::string_view url) const {
  ORVA_LOG(kTrace, "[OrvaSDKGlobal]IsNeedProxy call, url:{}", Redact(url));
  const std::string server = ServerOf(url);
  bool need = false;
  {
    std::lock_guard guard(lock_);
    auto known = need_proxy_.find(server);
    need = known != need_proxy_.end() && known->second;
  }
  ORVA_LOG(kTrace, "[OrvaSDKGlobal]IsNeedProxy url:{}, need_proxy:{}", Redact(server), need);
  return need;
}

std::string OrvaSDKGlobal::GetRootUrl(std::string_view url) {
  for (std::string_view scheme : {"http://", "https://"}) {
    if (!url.starts_with(scheme)) continue;
    size_t path = url.find('/', scheme.size());
    return path == url.npos ? std::string() : std::string(url.substr(0, path));
  }
  return {};
}

}  // namespace pelmo
