// Who is signed in, for the game. The player himself is kept in "account/player.h".
#pragma once

#include <string>

#include "orva/login_helper.h"

namespace pelmo {

class OrvaLoginHelperImpl final : public IOrvaLoginHelper {
 public:
  OrvaResult GetLoggedUserID(OrvaID* orva_id) override;
  OrvaResult GetLoggedUserInfo(OrvaLoggedUserInfo* info) override;

  /// Of the player's login at the platform's web site; empty without one.
  std::string GetUsid() const;
};

}  // namespace pelmo
