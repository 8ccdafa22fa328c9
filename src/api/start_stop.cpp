#include "api/start_stop.h"

#include <atomic>

#include "api/overlay_link.h"
#include "api/platform_link.h"
#include "base/common.h"
#include "base/log.h"
#include "browser/browser_helper.h"
#include "bus/log/bus_log.h"
#include "codec/json.h"
#include "codec/string_encoder.h"
#include "core/common_info.h"
#include "core/log_cleaner.h"
#include "core/sdk_global.h"
#include "core/settings.h"
#include "download/download_mgr.h"
#include "input/ime_input.h"
#include "orva/callback_mgr.h"
#include "package/format.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "platform/window.h"
#include "service/appstore_info.h"
#include "service/qos.h"
#include "service/service_invoke.h"
#include "storage/storage_helper.h"
#include "tasks/stop.h"
#include "tasks/task.h"
#include "ui/qmf_ui.h"
#include "utils/utils.h"

namespace pelmo {
namespace {

/// The service policy from the settings: the servers' addresses for the customers of each carrier.
std::string DefaultTunnelPolicy() {
  const struct {
    const char* isp;
    Setting addresses;
  } kCarriers[] = {{"dx", Setting::kAddressesDx},
                   {"lt", Setting::kAddressesLt},
                   {"yd", Setting::kAddressesYd},
                   {"cap", Setting::kAddressesCap}};
  Json::Value policy;
  for (const auto& carrier : kCarriers) {
    Json::Value entry;
    entry["domain"] = SettingText(Setting::kServiceHost);
    entry["ip_list"] = SettingText(carrier.addresses);
    entry["isp"] = carrier.isp;
    policy["tunnel_policy"].append(entry);
  }
  return JsonValueToString(policy);
}

void ClearLogs() {
  const std::string log = logger::Instance().LogFilePath();
  ClearLogFile(logger::Instance().LogFolder(), log);
  // Where the player can't write to that folder, the log lies in the current one, which is often
  // the player's home.
  if (Common::GetFolderOfPath(log) == ".") ClearLogFile(".", log, true);
}

std::atomic<bool> has_windows = false;  // a game may call frames and the stop without a start

IQmf_ui& Windows() {
  static IQmf_ui& windows = *[] {
    vfs::SetDefaultKey(SettingText(Setting::kArchiveKey));
    return GetQMFUI();
  }();
  return windows;
}

}  // namespace

void StartLog() {
  platform::SetSystemCodePage(static_cast<uint32_t>(SettingInt(Setting::kSystemCodePage)));
  SetStringEncoderKey(SettingText(Setting::kStringEncoderKey));

  LogSettings log;
  Common::GetProcessName(&log.name);
  log.encrypt = Common::IsLogCryptEnabled();
  log.service_keys = ReadLogServiceKeys({SettingText(Setting::kLogPublicKey1),
                                         SettingText(Setting::kLogPublicKey2),
                                         SettingText(Setting::kLogPublicKey3)});
  logger::Instance().Init(log);
  ClearLogs();
  LoadLogLevel();
  if (const std::string& device = SettingText(Setting::kBusLog); !device.empty()) {
    bus::mlane_init_log(bus::BusLogDevice(device, logger::Instance().LogFolder()));
  }
}

bool StartWindows() {
  has_windows = true;
  return Windows().Init();
}

void StartServices(OrvaGameID game_id, const OrvaPlatformFactoryImpl& factory) {
  StartPlatformLink(game_id, factory);
  OrvaUtilsImpl::Instance().SetWarningOutputAvailable(OrvaSDKGlobal::Instance().IsDevMode());
  OrvaSDKGlobal::Instance().SetOrvaSDKType(kGameSide);
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);

  CommonInfo& common = CommonInfo::Instance();
  common.SetLongValue(LongKey::kGame, game_id);
  common.SetIntValue(IntKey::kStartTime, static_cast<uint32_t>(platform::UnixSeconds()));
  OrvaUtilsImpl::Instance().SetLaunchTick(platform::TickCount());

  AppstoreInfo::Instance().Initialize(SettingText(Setting::kServiceHost),
                                      static_cast<uint32_t>(SettingInt(Setting::kServicePort)),
                                      SettingInt(Setting::kServiceHttps) != 0);
  ServiceInvoke::SetTunnelPolicy(DefaultTunnelPolicy());
}

void Pump(OrvaPlatformFactoryImpl& factory) {
  const uint64_t tick = platform::TickCount();
  platform::DispatchWindowMessages();  // a host on this system has no message loop
  OrvaImeInput::Instance().Update();
  Async_task_mgr::Instance().RunMainThreadTasks();
  if (IsStopping()) return;  // a handler has stopped the library
  OverlayLink::Instance().Update();
  factory.Update(tick);
  if (has_windows) Windows().Update(static_cast<double>(static_cast<uint32_t>(tick)));
  CallbackMgr::Instance().PeekEvents();
}

void StopWindows() {
  if (has_windows) Windows().Uninitialize();
}

void StopServices() {
  OrvaBrowserHelperImpl::StopIfUsed();
  OrvaImeInput::Instance().Stop();  // gives the keyboard back to the game
  DownloadMgrImpl::StopIfUsed();
  StorageHvbHelperImpl::Instance().Shutdown();  // what a save still waits for needs the workers
  OverlayLink::Instance().Stop();
  StopPlatformLink();
  Async_task_mgr::Instance().Finalize();
  // A game that ends without this function still has a player, and saves, in its destructors.
  CommonInfo::Instance().SetLongValue(LongKey::kPlayer, 0);
  Qos::Instance().Stop();
  ServiceInvoke::ServiceUninit();
}

void StopLog() { logger::Instance().Stop(); }

}  // namespace pelmo
