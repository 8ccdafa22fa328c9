// What the UI engine gets from the library: its log, files, memory, cursor and sounds.
//
// The engine finds the services by itself, through a named memory (contract/vandu.h).
#pragma once

#include "base/lock.h"
#include "contract/vandu.h"
#include "ui/file_sys.h"

namespace pelmo {

/// Each service is made when it is first asked for, and stays.
class QMFUISetting final : public Vandu::ISetting {
 public:
  /// The first call publishes it, before there is an engine. Null when that is impossible.
  static QMFUISetting* Instance();
  /// The system error with which publishing has failed.
  static uint32_t PublishError();

  Vandu::ILogger* QueryLogger() override;
  Vandu::IUIScriptManager* QueryScriptManager() override;
  Vandu::ICommonFileSys* QueryFileSys() override;
  Vandu::IAlloc* QueryAlloc() override;
  Vandu::ISystemApiManager* QuerySystemApiManager() override;
  Vandu::IAudioPlayer* QueryAudioPlayer() override;

  /// Closes the windows' archive, if it is open.
  void ReleaseArchive();

 private:
  CriticalSectionLock lock_;  // making one service may ask for another
  Vandu::IUIScriptManager* script_manager_ = nullptr;
};

}  // namespace pelmo
