#include "core/platform_info.h"

#include "base/log.h"

namespace pelmo {

OrvaPlatformInfo& OrvaPlatformInfo::Instance() {
  static OrvaPlatformInfo& info = *new OrvaPlatformInfo;
  return info;
}

void OrvaPlatformInfo::SetPlatformClientType(uint32_t type) {
  ORVA_LOG(kTrace, "[OrvaPlatformInfo]SetPlatformClientType, platform_type = [{}]", type);
  client_type_ = type;
}

uint32_t OrvaPlatformInfo::GetPlatformClientType() const {
  const uint32_t type = client_type_;
  ORVA_LOG(kTrace, "[OrvaPlatformInfo]GetPlatformClientType, platform_type_ = [{}]", type);
  return type;
}

void OrvaPlatformInfo::SetPlatformEnvironmentType(uint32_t type) {
  ORVA_LOG(kTrace, "[OrvaPlatformInfo]SetPlatformEnvironmentType, environment_type = [{}]", type);
  environment_type_ = type;
}

uint32_t OrvaPlatformInfo::GetPlatformEnvironmentType() const {
  const uint32_t type = environment_type_;
  ORVA_LOG(kTrace, "[OrvaPlatformInfo]GetPlatformEnvironmentType, environment_type_ = [{}]", type);
  return type;
}

void OrvaPlatformInfo::SetPlatformClientRegion(uint32_t region) {
  ORVA_LOG(kTrace, "[OrvaPlatformInfo]SetPlatformClientRegion, platform_region = [{}]", region);
  client_region_ = region;
}

uint32_t OrvaPlatformInfo::GetPlatformClientRegion() const {
  const uint32_t region = client_region_;
  ORVA_LOG(kTrace, "[OrvaPlatformInfo]GetPlatformClientRegion, platform_region_ = [{}]", region);
  return region;
}

OrvaResult OrvaPlatformInfo::SetPlatformLanguage(const OrvaBaseString& language) {
  if (language.empty()) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[OrvaPlatformInfo]SetPlatformLanguage, input param is invalid");
  }
  ORVA_LOG(kTrace, "[OrvaPlatformInfo]SetPlatformLanguage, platform_language = [{}]", language);
  language_.Set(language);
  return kSuccess;
}

OrvaResult OrvaPlatformInfo::GetPlatformLanguage(OrvaBaseString* language) const {
  if (language == nullptr) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[OrvaPlatformInfo]GetPlatformLanguage, input param is invalid");
  }
  *language = language_.Get();
  ORVA_LOG(kTrace, "[OrvaPlatformInfo]GetPlatformLanguage, platform_language = [{}]", *language);
  return kSuccess;
}

}  // namespace pelmo
