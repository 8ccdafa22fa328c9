// The services that the library offers the UI engine: log, files, memory, cursor and sounds.
//
// The engine finds the services by itself, through a named memory (contract/vandu.h).
#pragma once

#include "base/lock.h"
#include "contract/vandu.h"
#include "ui/file_sys.h"

namespace pelmo {

/// Each service is created by the first request for it, and never deleted.
class QMFUISetting final : public Vandu::ISetting {
 public:
  /// The first call publishes the services; it must come before the engine is loaded. Null when
  /// they can't be published.
  static QMFUISetting* Instance();
  /// The system error that has prevented publishing.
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
  CriticalSectionLock lock_;  // recursive: a service may request another one while it is created
  Vandu::IUIScriptManager* script_manager_ = nullptr;
};

}  // namespace pelmo
