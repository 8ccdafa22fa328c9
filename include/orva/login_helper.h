// Who is signed in.
#pragma once

#include "orva/array.h"
#include "orva/id.h"
#include "orva/result.h"

namespace pelmo {

struct OrvaLoggedUserInfo {
  OrvaID orva_id{};
  OrvaBaseString nickname;
  OrvaBaseString avatar_url;
};

class IOrvaLoginHelper {
 public:
  /// `kFailure` while nobody is signed in.
  virtual OrvaResult GetLoggedUserID(OrvaID* orva_id) = 0;
  virtual OrvaResult GetLoggedUserInfo(OrvaLoggedUserInfo* info) = 0;

 protected:
  ~IOrvaLoginHelper() = default;
};

}  // namespace pelmo
