#include "api/start_stop.h"

#include "base/common.h"
#include "base/log.h"
#include "base/string_encoder.h"
#include "base/task.h"
#include "core/common_info.h"
#include "core/log_cleaner.h"
#include "core/sdk_global.h"
#include "core/settings.h"
#include "orva/callback_mgr.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "platform/window.h"
#include "ui/qmf_ui.h"

namespace pelmo {

void StartLog() {
  platform::SetSystemCodePage(static_cast<uint32_t>(SettingInt(Setting::kSystemCodePage)));
  SetStringEncoderKey(SettingText(Setting::kStringEncoderKey));

  LogSettings log;
  std::u16string name;
  Common::GetProcessName(&name);
  log.name = WideToUtf8(name);
  log.encrypt = Common::IsLogCryptEnabled();
  log.service_keys = ReadLogServiceKeys({SettingText(Setting::kLogPublicKey1),
                                         SettingText(Setting::kLogPublicKey2),
                                         SettingText(Setting::kLogPublicKey3)});
  logger::Instance().Init(log);
  ClearLogFile(logger::Instance().LogFolder(), logger::Instance().LogFilePath());
  LoadLogLevel();
}

bool StartWindows() { return Qmf_ui::Instance().Init(); }

void StartServices(OrvaGameID game_id, [[maybe_unused]] bool dev_mode) {
  OrvaSDKGlobal::Instance().SetOrvaSDKType(kGameSide);
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);

  CommonInfo& common = CommonInfo::Instance();
  common.SetLongValue(LongKey::kGame, game_id);
  common.SetIntValue(IntKey::kStartTime, static_cast<uint32_t>(platform::UnixSeconds()));
  common.SetStringValue(TextKey::kServiceHost, SettingText(Setting::kServiceHost));
  common.SetIntValue(IntKey::kServicePort,
                     static_cast<uint32_t>(SettingInt(Setting::kServicePort)));
}

void Pump() {
  uint64_t tick = platform::TickCount();
  platform::DispatchWindowMessages();  // a host on this system has no message loop
  Async_task_mgr::Instance().RunMainThreadTasks();
  Qmf_ui::Instance().Update(static_cast<double>(static_cast<uint32_t>(tick)));
  CallbackMgr::Instance().PeekEvents();
}

void StopWindows() { Qmf_ui::Instance().Uninitialize(); }

void StopServices() { Async_task_mgr::Instance().Finalize(); }

void StopLog() { logger::Instance().Stop(); }

}  // namespace pelmo
