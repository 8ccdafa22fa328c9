// The platform's web pages, by the numbers of their types. The settings say which there are.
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
  /// An empty address takes the type away.
  void SetConfiguredURL(uint32_t type, const std::string& url);

 private:
  OrvaURLConfig();

  Guarded<std::map<uint32_t, std::string>> urls_;  // none is empty
};

}  // namespace pelmo
