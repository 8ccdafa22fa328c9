// What is known of the platform client that the library runs beside.
#pragma once

#include <atomic>
#include <cstdint>

#include "base/guarded.h"
#include "orva/base_string.h"
#include "orva/result.h"

namespace pelmo {

class OrvaPlatformInfo {
 public:
  static OrvaPlatformInfo& Instance();

  void SetPlatformClientType(uint32_t type);
  uint32_t GetPlatformClientType() const;
  void SetPlatformEnvironmentType(uint32_t type);
  uint32_t GetPlatformEnvironmentType() const;
  void SetPlatformClientRegion(uint32_t region);
  uint32_t GetPlatformClientRegion() const;

  /// Such as "zh_CN". An empty text is refused.
  OrvaResult SetPlatformLanguage(const OrvaBaseString& language);
  OrvaResult GetPlatformLanguage(OrvaBaseString* language) const;

 private:
  std::atomic<uint32_t> client_type_ = 0;
  std::atomic<uint32_t> environment_type_ = 0;
  std::atomic<uint32_t> client_region_ = 1;
  Guarded<OrvaBaseString> language_{"zh_CN"};
};

}  // namespace pelmo
