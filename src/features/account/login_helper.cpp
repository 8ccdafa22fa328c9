#include "account/login_helper.h"

#include "account/player.h"
#include "base/log.h"
#include "core/common_info.h"

namespace pelmo {

OrvaResult OrvaLoginHelperImpl::GetLoggedUserID(OrvaID* orva_id) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]GetLoggedUserID");
  const OrvaID player = CurrentPlayer();
  if (player == 0) return kFailure;
  if (orva_id == nullptr) return kErrorInvalidParam;
  *orva_id = player;
  return kSuccess;
}

OrvaResult OrvaLoginHelperImpl::GetLoggedUserInfo(OrvaLoggedUserInfo* info) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]GetLoggedUserInfo");
  const Player player = GetPlayer();
  if (player.id == 0) return kFailure;
  if (info == nullptr) return kErrorInvalidParam;
  *info = {player.id, player.name, player.picture_url};
  return kSuccess;
}

std::string OrvaLoginHelperImpl::GetUsid() const { return GetPlayer().usid; }

}  // namespace pelmo
