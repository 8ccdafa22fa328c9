// Creates web pages, passes the platform's answers on to those in windows, and closes all of them
// when the library stops.
#pragma once

#include <cstdint>
#include <map>
#include <set>

#include "base/lock.h"
#include "browser/render_browser.h"
#include "browser/window_browser.h"
#include "contract/web.h"
#include "link/game_pipe.h"
#include "orva/browser.h"

namespace pelmo {

class OrvaBrowserHelperImpl final : public OrvaBrowserHelper {
 public:
  static OrvaBrowserHelperImpl& Instance();

  IOrvaBrowser* AsyncCreateBrowser(const OrvaBaseString& url, uint32_t window_width,
                                   uint32_t window_height, const OrvaBaseString& user_data,
                                   const BrowserWindowOptions&, OrvaResult* result) override;
  IOrvaBrowserRender* CreateCustomerDrawBrowser(const OrvaBaseString& url,
                                                const OrvaBaseString& user_data,
                                                const BrowserRenderOptions* options,
                                                OrvaResult* result) override;
  OrvaResult NavigateWebPage(const OrvaBaseString& url, bool display_in_new_tab) override;

  // Pages call these when the game has released them.
  void DeleteBrowser(uint32_t browser_id);
  void Forget(OrvaBrowserRender* page);

  /// Handles the platform's packages about pages in windows, and ignores others.
  void OnPlatformPackage(const GameMessage& package);
  void OnPlatformGone();

  /// Closes the pages that the game draws. The game may still release them afterwards.
  static void StopIfUsed();

 private:
  OrvaBrowserHelperImpl();

  void WebRenderSDKInit();
  uint32_t NextBrowserId();
  template <class Do>
  void ForBrowser(uint32_t browser_id, Do&& act);

  CriticalSectionLock lock_;  // guards the members below
  bool need_init_ = true;
  WebRender::IWebRenderSystem* xb_web_sys_ = nullptr;
  uint32_t next_browser_id_ = 0;
  std::map<uint32_t, OrvaBrowser*> browser_map_;
  std::set<OrvaBrowserRender*> pages_;
};

}  // namespace pelmo
