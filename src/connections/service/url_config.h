// The addresses of the platform's web pages, by type numbers. They come from the settings.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "base/guarded.h"
#include "orva/base_string.h"
#include "orva/result.h"

namespace pelmo {

class OrvaURLConfig {
 public:
  static OrvaURLConfig& Instance();

  /// `url` stays as it was when there is no such type.
  OrvaResult GetConfiguredURL(uint32_t type, OrvaBaseString* url) const;
  /// An empty address removes the type.
  void SetConfiguredURL(uint32_t type, const std::string& url);

 private:
  OrvaURLConfig();

  Guarded<std::map<uint32_t, std::string>> urls_;  // holds no empty address
};

}  // namespace pelmo
