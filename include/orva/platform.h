// The seven functions through which a game reaches its platform. It calls `OrvaInitialize` once,
// registers handlers for the events that it wants, and calls `OrvaFireEvents` in every frame: all
// handlers run there. `OrvaFinalize` ends the library's work; after it every function is safe to
// call and does nothing.
//
// "orva/event.h" says what holds for all operations. These headers have them:
//
//   load.h            loads the library, for games that do not link it
//   login_helper.h    signing in, and who plays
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
// and those for the program with which the platform starts games: platform_side.h, dlc.h,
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

/// Hands out the platform's helpers. They belong to the library: never delete them. After
/// `OrvaFinalize` there are none, and these are null; one that a game has kept may still be called.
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

/// Starts the library for a game. Call it on the thread that will call `OrvaFireEvents`: only there
/// the platform's client is heard. False when the files are missing that belong beside the library,
/// and after `OrvaFinalize`. The arguments may hold
///
///   --orva_dev_mode or --orva_debug_mode  the game's program need not be signed
///   --orva_moc_mode                       the word filter takes the platform's full list
///
/// An unsigned program starts without the first one too, but the platform's client does not tell it
/// who plays.
ORVA_API bool OrvaInitialize(pelmo::OrvaGameID game_id,
                             const pelmo::OrvaArray<pelmo::OrvaBaseString>& arguments);
/// Stops the library, within about a second, whatever it is doing. It cannot be started again. Call
/// it on the thread that calls `OrvaFireEvents`. A handler may do so, and is then the last one that
/// is called. In a forked copy of the process neither it nor `OrvaFireEvents` does anything.
ORVA_API void OrvaFinalize();
/// Runs the library's work on the calling thread and delivers what has happened. Call it often,
/// always from one thread; it does not wait.
ORVA_API void OrvaFireEvents();

/// The handler gets every event with that identifier until it is unregistered, which must happen
/// before it is destroyed.
ORVA_API void OrvaRegisterEvent(uint32_t event_id, pelmo::IOrvaEvent* handler);
ORVA_API void OrvaUnregisterEvent(uint32_t event_id, pelmo::IOrvaEvent* handler);

/// The library's version, such as "1.0.0.1". The description is empty. Either may be null.
ORVA_API void OrvaGetSdkVersion(pelmo::OrvaBaseString* version, pelmo::OrvaBaseString* description);

/// May be asked before `OrvaInitialize` too.
ORVA_API pelmo::IOrvaPlatformFactory* OrvaPlatformFactory();
}
