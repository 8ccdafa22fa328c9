// The platform's web pages for the player who is signed in, and its word filter on this machine.
//
//   IOrvaPlatformUtils* utils = OrvaPlatformFactory()->PlatformUtils();
//   OrvaRegisterEvent(kOrvaPlatformGetAuthenticatedURLResult, handler);
//   utils->AsyncGetAuthenticatedURL(0, "the shop");
//
// A player must be signed in, else the events have the result `kFailure`.
// `AsyncSetupBrowserCookies` and `AsyncGetUrl` need a player who has signed in with
// `AsyncPelmoLogin`.
#pragma once

#include <cstdint>

#include "orva/array.h"
#include "orva/base_string.h"
#include "orva/event.h"
#include "orva/result.h"
#include "orva/utils.h"

namespace pelmo {

/// Local time.
struct OrvaPlatformCookieTime {
  std::int32_t year = 1969;
  std::int32_t month = 12;
  std::int32_t day_of_week = 3;  // 0 is Sunday
  std::int32_t day_of_month = 31;
  std::int32_t hour = 23;
  std::int32_t minute = 59;
  std::int32_t second = 59;
  std::int32_t millisecond = 0;
};

struct OrvaPlatformCookie {
  OrvaBaseString url;
  OrvaBaseString name;
  OrvaBaseString value;
  OrvaBaseString domain;
  OrvaBaseString path = "/";
  bool secure = false;
  bool http_only = false;
  bool has_expires = false;  // false: the cookie ends with the browser
  OrvaPlatformCookieTime expires;
};

/// On success, `DirtyWordsFilter` can be used.
struct OrvaPlatformDirtyWordsFilterSetupResult
    : OrvaEvent<kOrvaPlatformDirtyWordsFilterSetupResult> {};

struct OrvaPlatformGetAuthenticatedURLResult : OrvaEvent<kOrvaPlatformGetAuthenticatedURLResult> {
  std::uint32_t page_type = 0;  // the type that was asked for
  OrvaBaseString authenticated_url;
  std::uint32_t expire_time = 0;  // seconds since 1970
};

struct OrvaPlatformSetupCookieResult : OrvaEvent<kOrvaPlatformSetupCookieResult> {
  OrvaArray<OrvaPlatformCookie> cookies;
};

/// The old cookies were about to end, or another player has signed in.
struct OrvaPlatformCookieRefreshNotify : OrvaEvent<kOrvaPlatformCookieRefreshNotify> {
  OrvaArray<OrvaPlatformCookie> cookies;
};

struct OrvaGetUrlResult : OrvaEvent<kOrvaGetUrlResult> {
  std::uint32_t url_type = 0;  // the type that was asked for
  OrvaBaseString url;
};

using OrvaDirtyWordsCheckResult = OrvaDirtyWordsResult;

class IOrvaPlatformUtils {
 public:
  // Games call these operations by position: a new one comes last.

  /// Fetches the platform's word database. Answered by an
  /// `OrvaPlatformDirtyWordsFilterSetupResult`, which may take up to 20 minutes when the servers
  /// fail. `kFailure` while an earlier call is under way.
  virtual OrvaResult AsyncSetupDirtyWordsFilter(const OrvaBaseString& user_data) = 0;

  /// Finds the database's words in a text of up to 16,383 bytes; with `replace_sensitive` they
  /// become asterisks. Some texts can't be checked, such as empty ones and those of more than 4,096
  /// characters: the platform decides whether they pass, are rejected, or make the call fail.
  /// Before the database is there, the call fails with `kErrorUtilsDirtyWordsNotReady`. `OrvaUtils`
  /// has the same operation, which can also ask the servers.
  virtual OrvaResult DirtyWordsFilter(const OrvaBaseString& text, bool replace_sensitive,
                                      OrvaDirtyWordsCheckResult* result) = 0;

  /// Gets an address that opens a page of the platform with the player signed in. The only page is
  /// 0, the shop. Answered by an `OrvaPlatformGetAuthenticatedURLResult`.
  virtual OrvaResult AsyncGetAuthenticatedURL(std::uint32_t page_type,
                                              const OrvaBaseString& user_data) = 0;

  /// Fetches the cookies with which a browser in the game is signed in to the platform's pages.
  /// Answered by an `OrvaPlatformSetupCookieResult`; from then on new ones come by themselves, each
  /// time with an `OrvaPlatformCookieRefreshNotify`. `kFailure` while cookies are being fetched.
  virtual OrvaResult AsyncSetupBrowserCookies(const OrvaBaseString& user_data) = 0;
  /// The cookies that came last; none before the first ones have come.
  virtual OrvaResult GetBrowserCookies(OrvaArray<OrvaPlatformCookie>* cookies) = 0;

  /// Gets the address of a page of the platform. Type 1 is the store; 0 is refused. Answered by an
  /// `OrvaGetUrlResult`.
  virtual OrvaResult AsyncGetUrl(std::uint32_t url_type, const OrvaBaseString& user_data) = 0;

 protected:
  ~IOrvaPlatformUtils() = default;
};

}  // namespace pelmo
