// Who is signed in. The run that signs a player in stands elsewhere; it leaves the player and the
// name in the common values.
#pragma once

#include "orva/login_helper.h"

namespace pelmo {

class OrvaLoginHelperImpl final : public IOrvaLoginHelper {
 public:
  OrvaResult GetLoggedUserID(OrvaID* orva_id) override;
  OrvaResult GetLoggedUserInfo(OrvaLoggedUserInfo* info) override;
};

}  // namespace pelmo
