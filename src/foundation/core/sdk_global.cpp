#include "core/sdk_global.h"

#include "base/log.h"
#include "core/common_info.h"

namespace pelmo {

OrvaSDKGlobal& OrvaSDKGlobal::Instance() {
  static OrvaSDKGlobal& global = *new OrvaSDKGlobal;
  return global;
}

void OrvaSDKGlobal::SetOrvaSDKType(uint32_t type) {
  ORVA_LOG(kTrace, "[OrvaSDKGlobal]SetOrvaSDKType, type = [{}]", type);
  CommonInfo::Instance().SetIntValue(IntKey::kSdkType, type);
  sdk_type_ = type;
}

void OrvaSDKGlobal::SetModes(bool dev_mode, bool moc_mode) {
  dev_mode_ = dev_mode;
  moc_mode_ = moc_mode;
}

void OrvaSDKGlobal::SetPlatformSystemState(uint32_t state) {
  ORVA_LOG(kTrace, "[OrvaSDKGlobal]SetPlatformSystemState, state = [{}]", state);
  platform_state_ = state;
}

}  // namespace pelmo
