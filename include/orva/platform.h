// The seven functions through which a game reaches its platform.
//
// A game loads liborva.so, calls `OrvaInitialize`, registers handlers for the events that it
// wants, and calls `OrvaFireEvents` regularly: every handler runs there, on the game's own thread.
// `OrvaFinalize` ends the library's work; after it every function is safe to call and does nothing.
#pragma once

#include <cstdint>

#include "orva/array.h"
#include "orva/callback_mgr.h"
#include "orva/export.h"
#include "orva/game_helper.h"
#include "orva/id.h"
#include "orva/login_helper.h"
#include "orva/platform_utils.h"

namespace pelmo {

/// Hands out the platform's helpers. They belong to the library: never delete them. After
/// `OrvaFinalize` the factory returns null; a helper that a game has kept may still be called.
class IOrvaPlatformFactory {
 public:
  virtual IOrvaLoginHelper* LoginHelper() = 0;
  virtual IOrvaGameHelper* GameHelper() = 0;
  virtual IOrvaPlatformUtils* PlatformUtils() = 0;

 protected:
  ~IOrvaPlatformFactory() = default;
};

}  // namespace pelmo

extern "C" {

/// Starts the library for a game. With the argument "--orva_dev_mode" or "--orva_debug_mode" the
/// game's program need not be signed; "--orva_moc_mode" has no effect yet, others are ignored. Call
/// it on the thread that will call `OrvaFireEvents`: only there the platform's client is heard.
/// False when the platform's windows cannot be shown.
ORVA_API bool OrvaInitialize(pelmo::OrvaGameID game_id,
                             const pelmo::OrvaArray<pelmo::OrvaBaseString>& arguments);
/// Stops the library, within about a second, whatever it is doing. It cannot be started again. A
/// handler may call it, and is then the last one that is called. In a forked copy of the process
/// neither it nor `OrvaFireEvents` does anything.
ORVA_API void OrvaFinalize();
/// Runs the library's work on the calling thread and delivers what has happened. Call it often,
/// always from one thread; it does not wait.
ORVA_API void OrvaFireEvents();

/// Delivers every event with that identifier to the handler, until it is unregistered.
ORVA_API void OrvaRegisterEvent(uint32_t event_id, pelmo::IOrvaEvent* handler);
ORVA_API void OrvaUnregisterEvent(uint32_t event_id, pelmo::IOrvaEvent* handler);

/// The library's version, such as "1.0.0.1". The description is empty. Either may be null.
ORVA_API void OrvaGetSdkVersion(pelmo::OrvaBaseString* version, pelmo::OrvaBaseString* description);

ORVA_API pelmo::IOrvaPlatformFactory* OrvaPlatformFactory();
}
