// The seven functions through which a game reaches its platform. A game calls `OrvaInitialize`
// once, registers handlers for the events that it wants, and calls `OrvaFireEvents` in every frame,
// where all handlers run. `OrvaFinalize` ends the library's work; after it every function is safe
// to call and does nothing, but the factory's helpers are null from then on.
//
// "orva/event.h" has the rules that all operations keep to. The operations stand in these headers:
//
//   load.h            loads the library, for games that do not link it
//   login_helper.h    signing in, and the player who is signed in
//   game_helper.h     the platform's other games
//   platform_utils.h  the platform's pages, and its word filter
//   utils.h           time, pictures, texts of results and other small things
//   payment.h         buying goods
//   dlc.h             additional content
//   download.h        large files
//   storage.h         the player's saves
//   space_work.h      works that players make and share
//   friend_push_msg.h short messages between players
//   browser.h         web pages in the game
//   text_input.h      writing with an input method
//   http_session.h    plain web requests
//
// The program with which the platform starts games also uses platform_side.h, dlc.h,
// remote_storage.h, login_account_mgr.h, query_protocol_mgr.h and entry_message_wrapper.h.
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

/// Hands out the platform's helpers, which belong to the library: never delete them. After
/// `OrvaFinalize` the answers are null; a helper that a game has kept may still be called.
class IOrvaPlatformFactory {
 public:
  // Games call these operations by position: a new one comes last.

  virtual IOrvaLoginHelper* LoginHelper() = 0;
  virtual IOrvaGameHelper* GameHelper() = 0;
  virtual IOrvaPlatformUtils* PlatformUtils() = 0;

 protected:
  ~IOrvaPlatformFactory() = default;
};

}  // namespace pelmo

extern "C" {

/// Starts the library for a game. Call it on the thread that will call `OrvaFireEvents`: messages
/// of the platform's client arrive only there. False when files are missing that belong beside the
/// library, and after `OrvaFinalize`. The arguments may contain
///
///   --orva_dev_mode or --orva_debug_mode  the game's program need not be signed
///   --orva_moc_mode                       the word filter uses the platform's full list
///
/// An unsigned program starts without the first one too, but the platform's client then doesn't
/// tell it who is signed in.
///
/// The programs that show the library's windows are children of the game's process. So wait for
/// programs of your own by their numbers: a wait for all children may last until `OrvaFinalize`.
ORVA_API bool OrvaInitialize(pelmo::OrvaGameID game_id,
                             const pelmo::OrvaArray<pelmo::OrvaBaseString>& arguments);
/// Stops the library within about a second, whatever it is doing. It can't be started again: an
/// engine that restarts inside its process leaves the library running, and calls `OrvaInitialize`
/// again for the same game. Call this on the thread that calls `OrvaFireEvents`. A handler may call
/// it, and is then the last one that runs. In a copy of the process that `fork` made, this and
/// `OrvaFireEvents` do nothing.
ORVA_API void OrvaFinalize();
/// Does the library's work that belongs on the game's thread, and delivers events. Call it often,
/// and always on the same thread; it doesn't wait. A handler may call it too, such as one that
/// opens a dialog with a loop of its own. An exception that leaves a handler is only logged.
ORVA_API void OrvaFireEvents();

/// The handler gets every event with that identifier until it is unregistered. Unregister it before
/// you destroy it.
ORVA_API void OrvaRegisterEvent(uint32_t event_id, pelmo::IOrvaEvent* handler);
ORVA_API void OrvaUnregisterEvent(uint32_t event_id, pelmo::IOrvaEvent* handler);

/// The library's version, such as "1.0.0.1". The description is empty. Either may be null.
ORVA_API void OrvaGetSdkVersion(pelmo::OrvaBaseString* version, pelmo::OrvaBaseString* description);

/// May be called before `OrvaInitialize` too.
ORVA_API pelmo::IOrvaPlatformFactory* OrvaPlatformFactory();
}
