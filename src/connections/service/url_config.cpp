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
    return ORVA_FAIL(kErrorInvalidParam, "[OrvaURLConfig]GetConfiguredURL, input param is invalid");
  }
  const std::string found = urls_.With([type](const auto& urls) {
    const auto entry = urls.find(type);
    return entry != urls.end() ? entry->second : std::string();
  });
  if (found.empty()) {
    return ORVA_FAIL(
        kErrorInvalidParam,
        "[OrvaURLConfig]GetConfiguredURL, no such url type[{}]: orva.cfg names none in "
        "[urls]",
        type);
  }
  *url = found;
  ORVA_LOG(kTrace, "[OrvaURLConfig]GetConfiguredURL, url_type = [{}], url = [{}]", type,
           Redact(found));
  return kSuccess;
}

void OrvaURLConfig::SetConfiguredURL(uint32_t type, const std::string& url) {
  urls_.With([&](auto& urls) {
    if (url.empty()) {
      urls.erase(type);
    } else {
      urls[type] = url;
    }
  });
}

}  // namespace pelmo
