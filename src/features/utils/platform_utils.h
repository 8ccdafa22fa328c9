// The platform utilities: web pages for the player, and the word filter.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "base/guarded.h"
#include "orva/platform_utils.h"

namespace pelmo {

class OrvaPlatformUtilsImpl final : public IOrvaPlatformUtils,
                                    public std::enable_shared_from_this<OrvaPlatformUtilsImpl> {
 public:
  OrvaResult AsyncSetupDirtyWordsFilter(const OrvaBaseString& user_data) override;
  OrvaResult DirtyWordsFilter(const OrvaBaseString& text, bool replace_sensitive,
                              OrvaDirtyWordsCheckResult* result) override;
  OrvaResult AsyncGetAuthenticatedURL(std::uint32_t page_type,
                                      const OrvaBaseString& user_data) override;
  OrvaResult AsyncSetupBrowserCookies(const OrvaBaseString& user_data) override;
  OrvaResult GetBrowserCookies(OrvaArray<OrvaPlatformCookie>* cookies) override;
  OrvaResult AsyncGetUrl(std::uint32_t url_type, const OrvaBaseString& user_data) override;

  /// Called in every frame with `TickCount`.
  void Update(uint64_t tick) { CheckCookieRefresh(tick); }
  /// From now on every operation answers `kFailure`.
  void Shutdown() { closed_ = true; }
  /// Called when another player has signed in: forgets what was fetched for the last player.
  void OnOtherPlayer();

 private:
  struct Cookies {
    OrvaArray<OrvaPlatformCookie> list;
    int64_t valid_ms = 0;
    uint64_t set_tick = 0;  // when the cookies came or were last asked for
    bool is_ready = false;  // true once cookies have come: from then on they are renewed
  };

  // dirty_words.cpp
  bool DoGetDirtyWordsCheckDatabase(bool full, std::string* database);
  bool SetupDirtyCheckUtility(const std::string& database);
  OrvaResult ProcessDirtyCheckFail(const OrvaBaseString& text, OrvaDirtyWordsCheckResult* result);

  // browser_cookies.cpp
  OrvaResult SetupBrowserCookies(std::string_view user_data, bool by_host);
  bool DoSetupBrowserCookies();
  void CheckCookieRefresh(uint64_t tick);

  // web_addresses.cpp
  bool DoQueryUrl(uint32_t url_type, std::string* url);

  std::atomic<bool> closed_ = false;
  std::atomic<bool> dirty_setup_running_ = false;
  std::atomic<bool> cookie_setup_running_ = false;
  Guarded<Cookies> cookies_;
  Guarded<std::map<uint32_t, std::string>> url_cache_;  // addresses for the current player, by type
};

}  // namespace pelmo
