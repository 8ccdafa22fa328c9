#include "account/signed_in.h"

#include "account/game_ticket.h"
#include "account/login_site.h"
#include "account/player.h"
#include "base/log.h"
#include "base/redact.h"
#include "codec/json.h"
#include "codec/text_number.h"
#include "core/common_info.h"
#include "orva/share/proto/cs/appstore_message.pb.h"
#include "orva/share/proto/cs/user_profile_message.pb.h"
#include "service/json_to_message.h"
#include "service/service_wrapper.h"

namespace pelmo {
namespace {

/// Reads the player from the login site's answer. False when the answer is not valid.
bool ReadPlayer(const std::string& body, Player* player) {
  Json::Value answer;
  std::string error;
  if (!ParseJsonString(body, &answer, &error) || !answer.isObject()) {
    return ORVA_FAIL(false, "[OrvaLoginHelperImpl]SyncQueryOrvaTicket failed to parse ticket, {}",
                     error);
  }
  const Json::Value &result = answer["result"], &account = answer["hvb_id"],
                    &credential_json = answer["game_credential"];
  if (!result.isInt()) {
    return ORVA_FAIL(
        false, "[OrvaLoginHelperImpl]SyncQueryOrvaTicket failed, server return result is not int");
  }
  if (result.asInt() != 0) {
    return ORVA_FAIL(
        false, "[OrvaLoginHelperImpl]SyncQueryOrvaTicket failed, server return result({}) != 0",
        result.asInt());
  }
  if (!account.isString()) {
    return ORVA_FAIL(
        false,
        "[OrvaLoginHelperImpl]SyncQueryOrvaTicket failed, server return hvbid is not string");
  }
  const auto number = ReadLeadingNumber(account.asString());
  if (!number || number->value == 0) {
    return ORVA_FAIL(
        false, "[OrvaLoginHelperImpl]SyncQueryOrvaTicket failed, server return invalid hvbid: {}",
        account.asString());
  }
  if (!credential_json.isObject()) {
    return ORVA_FAIL(
        false, "[OrvaLoginHelperImpl]SyncQueryOrvaTicket failed, game_credential is not an object");
  }
  ::orva::GameCredential credential;
  if (!JsonToMessage(credential_json, &credential, &error, false)) {
    return ORVA_FAIL(false, "[OrvaLoginHelperImpl]SyncQueryOrvaTicket failed, parse pb failed {}",
                     error);
  }
  player->game_ticket = ConvertUserGameInfoToGameTicket(credential);
  if (!player->game_ticket || credential.orvaid() == 0) {
    return ORVA_FAIL(false,
                     "[OrvaLoginHelperImpl]SyncQueryOrvaTicket failed, game_credential is invalid");
  }
  player->id = credential.orvaid();
  player->account = number->value;
  return true;
}

/// Asks the login site whose login this is, and for this player's game ticket.
bool QueryPlayer(const std::string& usid, Player* player) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]SyncQueryOrvaTicket");
  if (usid.find_first_of("\r\n") != usid.npos) {  // would add header lines to each request
    return ORVA_FAIL(false, "[OrvaLoginHelperImpl]SyncQueryOrvaTicket failed, usid is invalid");
  }
  const HttpClientRequest request{.type = HttpClientRequest::kGet,
                                  .url = LoginSiteUrl("/api/get_game_orva_ticket"),
                                  .cookie = UsidCookie(usid)};
  HttpClientResponse response;
  if (!OrvaHttpClient::Instance().PerformHttpRequest(request, &response) || response.code != 0) {
    return ORVA_FAIL(false, "[OrvaLoginHelperImpl]SyncQueryOrvaTicket request failed {}, {}",
                     response.code, response.curl_code);
  }
  player->usid = usid;
  return ReadPlayer(response.body, player);
}

}  // namespace

bool SyncQueryOrvaTicket(const std::string& usid) {
  Player player;
  if (!QueryPlayer(usid, &player)) return false;
  SetPlayer(player);
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]SyncQueryOrvaTicket success");
  return true;
}

bool SyncRenewGameTicket(const std::string& usid) {
  Player player;
  if (!QueryPlayer(usid, &player)) {
    return ORVA_FAIL(false, "[OrvaLoginHelperImpl]SyncRenewGameTicket failed, will try again");
  }
  if (!RenewGameTicket(player)) {
    return ORVA_FAIL(false,
                     "[OrvaLoginHelperImpl]SyncRenewGameTicket, not taken: the ticket is of [{}]",
                     player.id);
  }
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]SyncRenewGameTicket success");
  return true;
}

bool SyncQueryUserInfo() {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]SyncQueryUserInfo");
  const OrvaID player = CurrentPlayer();
  ::orva::GetBatchUserProfileRequest request;
  request.set_gameid(CurrentGame());
  request.set_self_orvaid(player);
  request.set_request_type(::orva::kRequestTypeFriendOnly);
  request.add_user_profile_list()->set_orvaid(player);
  ::orva::GetBatchUserProfileResponse response;
  if (!OrvaServiceWrapper().Request("UserProfileServer.GetBatchUserProfile", request, &response)) {
    return ORVA_FAIL(false, "[OrvaLoginHelperImpl]SyncQueryUserInfo request failed");
  }
  if (response.result() != 0 || response.user_profile_list_size() != 1) {
    return ORVA_FAIL(false, "[OrvaLoginHelperImpl]SyncQueryUserInfo data wrong");
  }
  const ::orva::UserProfile& profile = response.user_profile_list(0);
  const std::string avatar = AbsoluteAvatarUrl(profile.avatar_url());
  SetPlayer({.id = player, .name = profile.nick_name(), .picture_url = avatar});
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]SyncQueryUserInfo finish url {}", Redact(avatar));
  return true;
}

void MarkUserStarted(OrvaGameID platform_game_id) {
  if (platform_game_id == 0) {
    ORVA_LOG(kError, "[OrvaLoginHelperImpl]MarkUserStartedOnGamePlatform, can not find game");
    return;
  }
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]MarkUserStartedOnGamePlatform, gameID {}",
           platform_game_id);
  ::orva::MarkUserStartedThirdpartyGamePlatformRequest request;
  request.set_game_id(platform_game_id);
  request.set_orva_id(CurrentPlayer());
  request.set_thirdparty_game_platform_id(CurrentGame());
  ::orva::MarkUserStartedThirdpartyGamePlatformResponse response;
  if (!OrvaServiceWrapper().Request("UserProfileServer.MarkUserStartedThirdpartyGamePlatform",
                                    request, &response)) {
    ORVA_LOG(kError, "[OrvaLoginHelperImpl]MarkUserStartedOnGamePlatform request failed");
  } else if (response.result() != 0) {
    ORVA_LOG(kError, "[OrvaLoginHelperImpl]MarkUserStartedOnGamePlatform server return {}",
             response.result());
  } else {
    ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]MarkUserStartedOnGamePlatform finish");
  }
}

std::string AbsoluteAvatarUrl(const std::string& url) {
  if (url.empty() || url.starts_with("http")) return url;
  return (url.starts_with("//") ? "https:" : "https://") + url;
}

}  // namespace pelmo
