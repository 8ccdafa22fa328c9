/*
 * Adds sign-in parameters to an address, but only when its host lies in one of three domains from
 * the settings; other addresses come back unchanged. The host check decides who receives the
 * tickets, so it must not accept a host that a browser would read differently. Both log lines pass
 * the address through Redact, since it may carry tickets.
 */
#include "overlay/jump_url.h"

#include "base/log.h"
#include "base/redact.h"
#include "core/common_info.h"
#include "core/platform_info.h"
#include "core/settings.h"
#include "orva/login_account_mgr.h"
#include "platform/text.h"

namespace pelmo {
namespace {

/// The host of an address. Empty for an address with unusual parts: programs disagree on the host
/// of such an address, and the player's tickets go to the host that the browser finds.
std::string_view HostOf(std::string_view url) {
  const size_t scheme = url.find("://");
  if (scheme == url.npos || (!platform::SameName(url.substr(0, scheme), "http") &&
                             !platform::SameName(url.substr(0, scheme), "https"))) {
    return {};
  }
  std::string_view host = url.substr(scheme + 3);
  host = host.substr(0, host.find_first_of("/?#"));
  constexpr std::string_view kPlain =
      "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-.:";
  if (host.find_first_not_of(kPlain) != host.npos) return {};
  return host.substr(0, host.find(':'));  // without the port
}

}  // namespace

bool IsInDomain(const std::string& url, const std::string& domain) {
  const std::string_view host = HostOf(url);
  // HostOf gives an empty host for addresses it rejects, and an empty domain would match that. The
  // length check keeps the subtraction below from wrapping around.
  if (domain.empty() || host.size() < domain.size()) return false;
  const size_t rest = host.size() - domain.size();
  return platform::SameName(host.substr(rest), domain) && (rest == 0 || host[rest - 1] == '.');
}

std::string GetJumpUrl(OrvaGameID game_id, const std::string& url) {
  if (url.empty()) return ORVA_FAIL(url, "[OrvaCrossMgr]GetJumpUrl, input param is invalid");
  ORVA_LOG(kTrace, "[OrvaCrossMgr]GetJumpUrl, game_id = [{}], input_url = [{}]", game_id,
           Redact(url));

  const bool is_business = IsInDomain(url, SettingText(Setting::kWebDomain3));
  std::string jump = url;
  if (is_business || IsInDomain(url, SettingText(Setting::kWebDomain1)) ||
      IsInDomain(url, SettingText(Setting::kWebDomain2))) {
    const CommonInfo& common = CommonInfo::Instance();
    const OrvaPlatformInfo& platform = OrvaPlatformInfo::Instance();
    constexpr uint32_t kTestEnvironment = 2;
    jump +=
        (url.find('?') == url.npos ? "?hvb_id=" : "&hvb_id=") + std::to_string(CurrentAccount());
    jump += "&hvb_ticket=" + common.GetStringValue(TextKey::kWebTicket);
    if (is_business) jump += "&hvb_biz_ticket=" + common.GetStringValue(TextKey::kBusinessTicket);
    if (platform.GetPlatformEnvironmentType() == kTestEnvironment) jump += "&hvb_env=test";
    // Signed, so that account type 0 gives -1 and not a huge number; type 3 gives 2.
    const auto type = static_cast<int32_t>(OrvaLoginAccountMgr::Instance().GetLoginAccountType());
    jump += "&hvb_user_type=" + std::to_string(type - 1) + "&clienttype=cross";
    OrvaBaseString language;
    platform.GetPlatformLanguage(&language);
    jump += std::string("&language=") + language.text();
  }
  ORVA_LOG(kTrace, "[OrvaCrossMgr]GetJumpUrl, output_url = [{}]", Redact(jump));
  return jump;
}

}  // namespace pelmo
