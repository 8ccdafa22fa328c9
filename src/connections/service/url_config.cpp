#include "service/url_config.h"

#include "base/log.h"
#include "base/redact.h"
#include "core/settings.h"

namespace pelmo {

OrvaURLConfig& OrvaURLConfig::Instance() {
  static OrvaURLConfig& config = *new OrvaURLConfig;
  return config;
}

OrvaURLConfig::OrvaURLConfig() {
  SetConfiguredURL(21, SettingText(Setting::kUrlJumpPage));
  SetConfiguredURL(43, SettingText(Setting::kUrlUserSpace));
  SetConfiguredURL(51, SettingText(Setting::kUrlWishPlay));
}

OrvaResult OrvaURLConfig::GetConfiguredURL(uint32_t type, OrvaBaseString* url) const {
  if (url == nullptr) {
    ORVA_LOG(kError, "[OrvaURLConfig]GetConfiguredURL, input param is invalid");
    return kErrorInvalidParam;
  }
  std::lock_guard lock(lock_);
  auto found = urls_.find(type);
  if (found == urls_.end()) {
    ORVA_LOG(kError, "[OrvaURLConfig]GetConfiguredURL, no such url type[{}]", type);
    return kErrorInvalidParam;
  }
  *url = found->second;
  ORVA_LOG(kTrace, "[OrvaURLConfig]GetConfiguredURL, url_type = [{}], url = [{}]", type,
           Redact(found->second));
  return kSuccess;
}

void OrvaURLConfig::SetConfiguredURL(uint32_t type, const std::string& url) {
  std::lock_guard lock(lock_);
  if (url.empty()) {
    urls_.erase(type);
  } else {
    urls_[type] = url;
  }
}

}  // namespace pelmo
