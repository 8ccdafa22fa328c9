#include "account/login_helper.h"

#include "base/log.h"
#include "core/common_info.h"

namespace pelmo {

OrvaResult OrvaLoginHelperImpl::GetLoggedUserID(OrvaID* orva_id) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]GetLoggedUserID");
  OrvaID player = CurrentPlayer();
  if (player == 0) return kFailure;
  if (orva_id == nullptr) return kErrorInvalidParam;
  *orva_id = player;
  return kSuccess;
}

OrvaResult OrvaLoginHelperImpl::GetLoggedUserInfo(OrvaLoggedUserInfo* info) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]GetLoggedUserInfo");
  OrvaID player = CurrentPlayer();
  if (player == 0) return kFailure;
  if (info == nullptr) return kErrorInvalidParam;
  info->orva_id = player;
  info->nickname = CommonInfo::Instance().GetStringValue(TextKey::kPlayerName);
  info->avatar_url.clear();
  return kSuccess;
}

}  // namespace pelmo
