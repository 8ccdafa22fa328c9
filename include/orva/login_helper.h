// Who is signed in.
//
// The platform's client says it, soon after the first `OrvaFireEvents` or when it starts. Whoever
// it has named stays, also when the client ends or comes back with somebody else. He can call the
// platform's servers, but has no login at its web site: its cookies, and addresses that need one,
// cannot be had.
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
