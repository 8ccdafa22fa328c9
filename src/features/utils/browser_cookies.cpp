// The cookies with which a browser is signed in to the platform's pages.
#include <algorithm>
#include <optional>

#include "account/player.h"
#include "base/log.h"
#include "codec/json.h"
#include "core/operation.h"
#include "orva/callback_mgr.h"
#include "platform/clock.h"
#include "utils/platform_utils.h"
#include "utils/site_query.h"

namespace pelmo {
namespace {

constexpr std::string_view kName = "[OrvaPlatformUtilsImpl]DoSetupBrowserCookies";

/// The time between two renewals, at least: else games would ask the site in every frame.
constexpr int64_t kShortestMs = 60'000;

struct SiteCookies {
  OrvaArray<OrvaPlatformCookie> list;
  int64_t valid_ms = 0;
};

bool ReadNumber(const Json::Value& object, std::string_view name, uint64_t* number) {
  const Json::Value* const member = FindJsonMember(object, name);
  if (member == nullptr || !member->isUInt64()) return false;
  *number = member->asUInt64();
  return true;
}

OrvaPlatformCookieTime CookieTime(uint64_t unix_seconds) {
  const platform::CalendarTime time = platform::LocalTime(static_cast<int64_t>(unix_seconds));
  return {time.year, time.month, time.weekday, time.day, time.hour, time.minute, time.second, 0};
}

bool ReadCookie(const Json::Value& item, uint64_t expires, OrvaPlatformCookie* cookie) {
  uint32_t max_age = 0;
  for (const auto& [name, member] :
       {std::pair("url", &OrvaPlatformCookie::url), std::pair("name", &OrvaPlatformCookie::name),
        std::pair("value", &OrvaPlatformCookie::value),
        std::pair("domain", &OrvaPlatformCookie::domain)}) {
    std::string text;
    if (!ReadJsonString(item, name, &text)) return false;
    cookie->*member = text;
  }
  if (!GetJsonBool(item, "secure", true, &cookie->secure) ||
      !GetJsonBool(item, "http_only", true, &cookie->http_only) ||
      !GetJsonUInt(item, "max_age", true, &max_age)) {
    return false;
  }
  cookie->has_expires = max_age != 0;
  if (cookie->has_expires) cookie->expires = CookieTime(expires);
  return true;
}

/// Reads the cookies from the site's answer. Nothing when any part of it is invalid: the old
/// cookies are kept then.
std::optional<SiteCookies> ReadCookies(const Json::Value& answer) {
  constexpr uint64_t kEndOfYear3000 = 32'535'215'999, kEarlier = 600;  // seconds
  uint64_t expires = 0, issued = 0;
  if (!ReadNumber(answer, "exp", &expires)) {
    return ORVA_FAIL(std::nullopt, "{}, expires not uint64", kName);
  }
  if (expires == 0 || expires > kEndOfYear3000) {
    return ORVA_FAIL(std::nullopt, "{}, convert expires time failed", kName);
  }
  if (!ReadNumber(answer, "iat", &issued)) {
    return ORVA_FAIL(std::nullopt, "{}, iat not uint64", kName);
  }
  const Json::Value* const items = FindJsonMember(answer, "cookies");
  if (items == nullptr || !items->isArray()) {
    return ORVA_FAIL(std::nullopt, "{}, cookies not array", kName);
  }
  SiteCookies cookies{.valid_ms = std::max(
                          static_cast<int64_t>((expires - issued - kEarlier) * 1000), kShortestMs)};
  for (const Json::Value& item : *items) {
    if (!item.isObject()) return ORVA_FAIL(std::nullopt, "{}, cookies item not object", kName);
    OrvaPlatformCookie cookie;
    if (!ReadCookie(item, expires, &cookie)) return std::nullopt;
    cookies.list.PushBack(std::move(cookie));
  }
  return cookies;
}

template <class Event>
void FireCookies(std::string_view user_data, OrvaResult result,
                 OrvaArray<OrvaPlatformCookie> cookies) {
  auto event = NewEvent<Event>(user_data);
  event->result = result;
  event->cookies = std::move(cookies);
  CallbackMgr::Instance().FireEvent(std::move(event));
}

}  // namespace

OrvaResult OrvaPlatformUtilsImpl::AsyncSetupBrowserCookies(const OrvaBaseString& user_data) {
  return SetupBrowserCookies(user_data, true);
}

OrvaResult OrvaPlatformUtilsImpl::SetupBrowserCookies(std::string_view user_data, bool by_host) {
  if (closed_) return kFailure;
  if (cookie_setup_running_.exchange(true)) {
    ORVA_LOG(kWarning, "[OrvaPlatformUtilsImpl]AsyncSetupBrowserCookies already doing");
    return kFailure;
  }
  ORVA_LOG(kTrace, "[OrvaPlatformUtilsImpl]AsyncSetupBrowserCookies");
  return PostOperation([self = shared_from_this(), text = std::string(user_data), by_host] {
    const bool succeeded = self->DoSetupBrowserCookies();
    self->cookie_setup_running_ = false;
    OrvaArray<OrvaPlatformCookie> cookies;
    if (succeeded) cookies = self->cookies_.Get().list;
    const auto fire = by_host ? &FireCookies<OrvaPlatformSetupCookieResult>
                              : &FireCookies<OrvaPlatformCookieRefreshNotify>;
    fire(text, succeeded ? kSuccess : kFailure, std::move(cookies));
  });
}

bool OrvaPlatformUtilsImpl::DoSetupBrowserCookies() {
  while (true) {
    ORVA_LOG(kTrace, "{}", kName);
    const std::string usid = GetPlayer().usid;
    if (usid.empty()) return false;
    Json::Value answer;
    std::optional<SiteCookies> news;
    if (AskLoginSite(kName, "/api/get_upticket", usid, &answer)) news = ReadCookies(answer);
    const bool is_his = cookies_.With([&](Cookies& cookies) {
      if (GetPlayer().usid != usid) return false;  // another player has signed in meanwhile
      if (news) cookies = {std::move(news->list), news->valid_ms, platform::TickCount(), true};
      return true;
    });
    if (!is_his) continue;
    if (news) ORVA_LOG(kTrace, "{}, cookies valid ms: {}", kName, news->valid_ms);
    return news.has_value();
  }
}

OrvaResult OrvaPlatformUtilsImpl::GetBrowserCookies(OrvaArray<OrvaPlatformCookie>* cookies) {
  if (closed_ || cookies == nullptr) return kFailure;
  for (const OrvaPlatformCookie& cookie : cookies_.Get().list) cookies->PushBack(cookie);
  return kSuccess;
}

void OrvaPlatformUtilsImpl::CheckCookieRefresh(uint64_t tick) {
  const bool is_due = cookies_.With([=](Cookies& cookies) {
    if (!cookies.is_ready || static_cast<int64_t>(tick - cookies.set_tick) <= cookies.valid_ms) {
      return false;
    }
    // Due again in a minute, unless this renewal succeeds.
    cookies.set_tick = tick - static_cast<uint64_t>(cookies.valid_ms) + kShortestMs;
    return true;
  });
  if (is_due) SetupBrowserCookies("", false);
}

void OrvaPlatformUtilsImpl::OnOtherPlayer() {
  url_cache_.Set({});
  cookies_.With([](Cookies& cookies) {
    cookies.list = {};
    cookies.set_tick = platform::TickCount() - static_cast<uint64_t>(cookies.valid_ms) - 1;  // due
  });
}

}  // namespace pelmo
