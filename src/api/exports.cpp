/*
 * The plain functions through which a host starts and ends the library, fires its events,
 * registers handlers and gets the factory. Each passes its work to an object of the library inside
 * `CatchAll`, together with its own name. Results are kept in locals outside the guarded part, so
 * there is something to return after an exception.
 */
#include "api/platform_api.h"
#include "base/catch_all.h"
#include "base/common.h"
#include "orva/platform.h"
#include "platform/version_note.h"

// No exception of the library ever reaches the host.

using pelmo::CatchAll;
using pelmo::OrvaPlatformAPIImpl;

ORVA_VERSION_NOTE(VERSION_1, VERSION_2, VERSION_3, VERSION_4);

bool OrvaInitialize(pelmo::OrvaGameID game_id,
                    const pelmo::OrvaArray<pelmo::OrvaBaseString>& arguments) {
  // Stays false when the start throws, so the host sees a failed start.
  bool started = false;
  CatchAll("[OrvaInitialize]",
           [&] { started = OrvaPlatformAPIImpl::Instance().OrvaInitialize(game_id, arguments); });
  return started;
}

void OrvaFinalize() {
  CatchAll("[OrvaFinalize]", [] { OrvaPlatformAPIImpl::Instance().OrvaFinalize(); });
}

void OrvaFireEvents() {
  CatchAll("[OrvaFireEvents]", [] { OrvaPlatformAPIImpl::Instance().OrvaFireEvents(); });
}

void OrvaRegisterEvent(uint32_t event_id, pelmo::IOrvaEvent* handler) {
  CatchAll("[OrvaRegisterEvent]",
           [=] { pelmo::CallbackMgr::Instance().AddCallback(event_id, handler); });
}

void OrvaUnregisterEvent(uint32_t event_id, pelmo::IOrvaEvent* handler) {
  CatchAll("[OrvaUnregisterEvent]",
           [=] { pelmo::CallbackMgr::Instance().RemoveCallback(event_id, handler); });
}

void OrvaGetSdkVersion(pelmo::OrvaBaseString* version, pelmo::OrvaBaseString* description) {
  CatchAll("[OrvaGetSdkVersion]", [=] {
    // Either pointer may be null and is then passed over.
    std::string text;
    pelmo::Common::GetCurrentModuleVersion(&text);
    if (version != nullptr) *version = text;
    if (description != nullptr) description->clear();
  });
}

pelmo::IOrvaPlatformFactory* OrvaPlatformFactory() {
  // The host gets null when fetching the factory throws.
  pelmo::IOrvaPlatformFactory* factory = nullptr;
  CatchAll("[OrvaPlatformFactory]",
           [&] { factory = OrvaPlatformAPIImpl::Instance().GetPlatformFactory(); });
  return factory;
}
