// Addresses of the platform's pages.
#include "account/player.h"
#include "base/log.h"
#include "codec/json.h"
#include "codec/text_number.h"
#include "core/operation.h"
#include "core/settings.h"
#include "orva/callback_mgr.h"
#include "orva/share/proto/cs/oauth_message.pb.h"
#include "platform/clock.h"
#include "service/service_wrapper.h"
#include "utils/platform_utils.h"
#include "utils/site_query.h"

namespace pelmo {
namespace {

/// The number may be too large for `SettingInt`, which still knows the default.
uint64_t ShopClient() {
  const auto number = ReadLeadingNumber(SettingText(Setting::kUrlShopClient));
  return number ? number->value : static_cast<uint64_t>(SettingInt(Setting::kUrlShopClient));
}

void QueryShopAddress(OrvaPlatformGetAuthenticatedURLResult* event) {
  const std::string& shop = SettingText(Setting::kUrlShop);
  if (shop.empty()) {
    ORVA_LOG(
        kError,
        "[OrvaPlatformUtilsImpl]AsyncGetAuthenticatedURL, orva.cfg names no \"shop\" in [urls]");
    return;
  }
  ::orva::GetAuthorizedUrlRequest request;
  request.set_game_id(CurrentGame());
  request.set_orva_id(CurrentPlayer());
  request.set_target_url(shop);
  request.set_client_id(ShopClient());
  request.mutable_account()->set_user_id("");
  request.mutable_account()->set_ticket("");
  request.set_state("");
  ::orva::GetAuthorizedUrlResponse response;
  OrvaServiceWrapper service(true);  // quiet: the address signs the player in, like a password
  if (!service.Request("Oauth20Service.GetAuthorizedUrl", request, &response)) {
    ORVA_LOG(kError, "[OrvaPlatformUtilsImpl]AsyncGetAuthenticatedURL request failed");
  } else if (response.result() != 0) {
    ORVA_LOG(kError, "[OrvaPlatformUtilsImpl]AsyncGetAuthenticatedURL serverreturn {}",
             response.result());
  } else {
    event->authenticated_url = response.authorized_url().c_str();
    if (response.has_expire_time()) event->expire_time = response.expire_time();
    event->result = kSuccess;
  }
}

}  // namespace

OrvaResult OrvaPlatformUtilsImpl::AsyncGetAuthenticatedURL(uint32_t page_type,
                                                           const OrvaBaseString& user_data) {
  constexpr uint32_t kShop = 0, kHour = 3600;
  if (closed_) return kFailure;
  return PostOperation([page_type, user_data] {
    auto event = NewEvent<OrvaPlatformGetAuthenticatedURLResult>(user_data);
    event->page_type = page_type;
    event->expire_time = static_cast<uint32_t>(platform::UnixSeconds()) + kHour;
    if (page_type == kShop) {
      QueryShopAddress(event.get());
    } else {
      event->result = kErrorInvalidParam;
    }
    CallbackMgr::Instance().FireEvent(std::move(event));
  });
}

OrvaResult OrvaPlatformUtilsImpl::AsyncGetUrl(uint32_t url_type, const OrvaBaseString& user_data) {
  if (closed_ || url_type == 0) return kFailure;
  return PostOperation([self = shared_from_this(), url_type, user_data] {
    auto event = NewEvent<OrvaGetUrlResult>(user_data);
    event->url_type = url_type;
    std::string url;
    if (self->DoQueryUrl(url_type, &url)) {
      event->url = url.c_str();
      event->result = kSuccess;
    }
    CallbackMgr::Instance().FireEvent(std::move(event));
  });
}

bool OrvaPlatformUtilsImpl::DoQueryUrl(uint32_t url_type, std::string* url) {
  constexpr uint32_t kStore = 1;
  constexpr std::string_view kName = "[OrvaPlatformUtilsImpl]DoQueryUrl";
  const bool is_known = url_cache_.With([&](const auto& urls) {
    const auto found = urls.find(url_type);
    if (found != urls.end()) *url = found->second;
    return found != urls.end();
  });
  if (is_known) return true;

  ORVA_LOG(kTrace, "{}", kName);
  const std::string usid = GetPlayer().usid;
  if (usid.empty()) return false;
  Json::Value answer;
  const bool is_store = url_type == kStore;
  if (!AskLoginSite(kName, is_store ? "/api/query_uri?type=store" : "/api/query_uri", usid,
                    &answer)) {
    return false;
  }
  std::string type;
  if (!ReadJsonString(answer, "type", &type)) {
    return ORVA_FAIL(false, "{}, type not string", kName);
  }
  if (type != (is_store ? "store" : "")) {
    return ORVA_FAIL(false, "{}, type not valid {}", kName, type);
  }
  if (!ReadJsonString(answer, "uri", url)) return ORVA_FAIL(false, "{}, uri not string", kName);
  url_cache_.With([&](auto& urls) {
    if (GetPlayer().usid == usid) urls[url_type] = *url;  // unless the player has changed meanwhile
  });
  return true;
}

}  // namespace pelmo
