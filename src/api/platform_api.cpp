#include "api/platform_api.h"

#include <mutex>

#include "api/start_stop.h"
#include "base/exit_hook.h"
#include "base/log.h"
#include "core/sdk_global.h"
#include "platform/process.h"

namespace pelmo {

OrvaPlatformAPIImpl& OrvaPlatformAPIImpl::Instance() {
  static OrvaPlatformAPIImpl& api = *new OrvaPlatformAPIImpl;
  return api;
}

bool OrvaPlatformAPIImpl::OrvaInitialize(OrvaGameID game_id,
                                         const OrvaArray<OrvaBaseString>& arguments) {
  if (finalized_) return false;
  // A copy of the process that `fork` makes has none of the library's threads, and may have
  // inherited locks that these threads held. So the library counts as finalized there.
  static std::once_flag hook;
  std::call_once(hook, [] { platform::InForkedChild([] { Instance().finalized_ = true; }); });
  OwnLibraryExit();
  StartLog();
  ORVA_LOG(kTrace, "[OrvaPlatformAPIImpl]OrvaInitialize, game_id = {}", game_id);
  if (!StartWindows()) return false;
  ReadArguments(arguments);
  OrvaSDKGlobal::Instance().SetModes(dev_mode_, moc_mode_);
  StartServices(game_id, factory_);
  return true;
}

void OrvaPlatformAPIImpl::ReadArguments(const OrvaArray<OrvaBaseString>& arguments) {
  dev_mode_ = false;
  for (const OrvaBaseString& argument : arguments) {
    if (argument == "--orva_dev_mode" || argument == "--orva_debug_mode") {
      ORVA_LOG(kTrace, "[OrvaPlatformAPIImpl]OrvaInitialize, is dev mode");
      dev_mode_ = true;
    } else if (argument == "--orva_moc_mode") {
      ORVA_LOG(kTrace, "[OrvaPlatformAPIImpl]OrvaInitialize, is moc mode");
      moc_mode_ = true;
    }
  }
}

void OrvaPlatformAPIImpl::OrvaFireEvents() {
  if (!finalized_) Pump(factory_);
}

void OrvaPlatformAPIImpl::OrvaFinalize() {
  if (finalized_.exchange(true)) return;
  StopWindows();
  factory_.CleanUp();
  StopServices();
  StopLog();
}

}  // namespace pelmo
