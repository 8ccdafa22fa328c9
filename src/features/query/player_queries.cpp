// Questions about players: their names and pictures, and whether they are banned.
#include <fmt/format.h>

#include <functional>
#include <set>

#include "base/log.h"
#include "core/operation.h"
#include "core/settings.h"
#include "orva/share/proto/cs/anti_cheat_message.pb.h"
#include "orva/share/proto/cs/user_profile_message.pb.h"
#include "orva/share/proto/orva_server_error_code.pb.h"
#include "query/query_protocol_mgr.h"
#include "service/server_call.h"
#include "service/session_stamp.h"

namespace pelmo {
namespace {

constexpr uint32_t kMostPlayers = 50;
constexpr uint64_t kLargestProfile = 4096;  // in a reply
constexpr char kGetProfiles[] = "UserProfileServer.GetBatchUserProfile";

using ToDisplayID = std::function<OrvaID(OrvaID real_id)>;

::orva::GetBatchUserProfileRequest MakeRequest(OrvaGameID game_id, bool is_friend_only) {
  ::orva::GetBatchUserProfileRequest request;
  FillSessionStamp(&request);
  request.set_gameid(game_id);
  request.set_request_type(is_friend_only ? ::orva::kRequestTypeFriendOnly
                                          : ::orva::kRequestTypeNoRequest);
  return request;
}

PlayerPersonalInfo ToInfo(std::string_view name, const ::orva::UserProfile& profile,
                          OrvaID display_id, OrvaGameID game_id) {
  PlayerPersonalInfo info;
  info.orva_id = display_id;
  if (profile.state() != 0) {
    ORVA_LOG(kError, "{}, common_node error_code = [{}]", name, profile.state());
    info.error_code = profile.state() == ::orva::ORVA_ERROR_SERVER_USER_PROFILE_NOT_FRIEND
                          ? kErrorPlayerUserNotFriend
                          : kErrorPlayer;
    return info;
  }
  info.error_code = kSuccess;
  info.orva_level = profile.orva_level();
  info.nick_name = profile.nick_name();
  info.avatar_url = profile.avatar_url();
  info.email_address =
      fmt::format("r{}.g{}@{}", display_id, game_id, SettingText(Setting::kMailDomain));
  ORVA_LOG(kTrace, "{}, email_address_maker = [{}]", name, info.email_address.text());
  return info;
}

/// `players` stays as it was when the call or the server fails.
OrvaResult GetPlayers(ServerCall call, const ::orva::GetBatchUserProfileRequest& request,
                      const ToDisplayID& to_display_id, OrvaArray<PlayerPersonalInfo>* players) {
  const int asked = request.user_profile_list_size();
  call.largest_reply = kLargestProfile * static_cast<uint64_t>(asked + 1);
  ::orva::GetBatchUserProfileResponse response;
  const OrvaResult result = call.Ask(request, &response);
  if (result != kSuccess) return result;
  if (response.user_profile_list_size() > asked) {
    return ORVA_FAIL(kErrorBadReply, "{}, {} profiles for {} players", call.name,
                     response.user_profile_list_size(), asked);
  }
  OrvaArray<PlayerPersonalInfo> found;
  for (const ::orva::UserProfile& profile : response.user_profile_list()) {
    const OrvaID real_id = profile.orvaid();
    OrvaID display_id = to_display_id(real_id);
    if (display_id == 0) display_id = real_id;
    ORVA_LOG(kTrace, "{}, real_id = {}, display_id = {}", call.name, real_id, display_id);
    found.PushBack(ToInfo(call.name, profile, display_id, request.gameid()));
  }
  *players = std::move(found);
  return kSuccess;
}

}  // namespace

OrvaResult QueryProtocolMgrImpl::AsyncGetPlayersInfo(OrvaGameID game_id, OrvaID my_orva_id,
                                                     uint64_t my_hvb_id, bool is_friend_only,
                                                     const OrvaArray<OrvaID>& orva_ids,
                                                     const OrvaBaseString& user_data) {
  ORVA_LOG(kTrace,
           "[QueryProtocolMgr]AsyncGetPlayersInfo game_id = {}, my_orva_id = {}, my_hvb_id = {}, "
           "list_count = {}, is_friend_only = {}",
           game_id, my_orva_id, my_hvb_id, orva_ids.count(), static_cast<int>(is_friend_only));
  if (orva_ids.empty() || orva_ids.count() > kMostPlayers) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[QueryProtocolMgr]AsyncGetPlayersInfo orva_ids size is {}", orva_ids.count());
  }
  if (game_id == 0) {
    return ORVA_FAIL(kErrorInvalidParam, "[QueryProtocolMgr]AsyncGetPlayersInfo game_id = 0");
  }
  if (my_orva_id == 0 && my_hvb_id == 0) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[QueryProtocolMgr]AsyncGetPlayersInfo my_orva_id = 0 and my_hvb_id = 0");
  }
  const std::set<OrvaID> asked(orva_ids.begin(), orva_ids.end());
  if (asked.contains(0)) {
    return ORVA_FAIL(kErrorInvalidParam, "[QueryProtocolMgr]AsyncGetPlayersInfo, orva_id = 0");
  }
  return PostOperation([=, this, tag = std::string(user_data)] {
    auto event = NewEvent<OrvaUsersInfoData>(tag);
    event->player = my_orva_id;
    event->game = game_id;
    event->result = DoGetUserInfo(game_id, my_orva_id, my_hvb_id, is_friend_only, asked,
                                  &event->user_info_list);
    CallbackMgr::Instance().FireEvent(std::move(event));
  });
}

OrvaResult QueryProtocolMgrImpl::DoGetUserInfo(OrvaGameID game_id, OrvaID my_orva_id,
                                               uint64_t my_hvb_id, bool is_friend_only,
                                               const std::set<OrvaID>& asked,
                                               OrvaArray<PlayerPersonalInfo>* players) {
  ::orva::GetBatchUserProfileRequest request = MakeRequest(game_id, is_friend_only);
  if (my_orva_id != 0) request.set_self_orvaid(my_orva_id);
  if (my_hvb_id != 0) request.set_self_hvbid(my_hvb_id);
  for (OrvaID id : asked) {
    request.add_user_profile_list()->set_orvaid(partners_.get_real_orva_id(id));
  }
  // A player that the game has asked for by the real identifier is answered under it.
  auto to_display_id = [&](OrvaID real_id) {
    return asked.contains(real_id) ? real_id : partners_.get_orva_display_id(real_id);
  };
  return GetPlayers({"[QueryProtocolMgr]DoGetUserInfo", kGetProfiles}, request, to_display_id,
                    players);
}

OrvaResult QueryProtocolMgrImpl::SyncGetPlayersInfo(const OrvaArray<OrvaID>& orva_ids,
                                                    OrvaArray<PlayerPersonalInfo>* user_info_list,
                                                    bool is_friend_only) {
  ORVA_LOG(kTrace, "[QueryProtocolMgr]SyncGetPlayersInfo, is_friend_only = [{}]",
           static_cast<int>(is_friend_only));
  const OrvaGameID game_id = CurrentGame();
  const OrvaID my_orva_id = CurrentPlayer();
  const uint64_t my_hvb_id = CurrentAccount();
  if (user_info_list == nullptr) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[QueryProtocolMgr]SyncGetPlayersInfo, user_info_list is NULL");
  }
  if (orva_ids.empty() || orva_ids.count() > kMostPlayers) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[QueryProtocolMgr]SyncGetPlayersInfo, orva_ids size is {}", orva_ids.count());
  }
  if (game_id == 0) {
    return ORVA_FAIL(kErrorInvalidParam, "[QueryProtocolMgr]SyncGetPlayersInfo, game_id = 0");
  }
  if (my_orva_id == 0 && my_hvb_id == 0) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[QueryProtocolMgr]SyncGetPlayersInfo my_orva_id = [{}], my_hvb_id = [{}]",
                     my_orva_id, my_hvb_id);
  }

  ::orva::GetBatchUserProfileRequest request = MakeRequest(game_id, is_friend_only);
  request.set_self_orvaid(my_orva_id);
  request.set_self_hvbid(my_hvb_id);
  for (OrvaID id : orva_ids) request.add_user_profile_list()->set_orvaid(id);
  constexpr ServerCall kCall{.name = "[QueryProtocolMgr]SyncGetPlayersInfo",
                             .method = kGetProfiles,
                             .request = ", request = [{}]",
                             .refusal = ", invoke failed, rsp.result = [{}]"};
  return GetPlayers(kCall, request, partners_.get_orva_display_id, user_info_list);
}

OrvaResult QueryProtocolMgrImpl::SyncQueryPlayerBannedStatus(OrvaGameID game_id, OrvaID orva_id,
                                                             PlayerBannedStatusInfo* info) {
  if (game_id == 0 || orva_id == 0 || info == nullptr) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[QueryProtocolMgr]SyncQueryPlayerBannedStatus, input param is invalid");
  }
  ORVA_LOG(kTrace, "[QueryProtocolMgr]SyncQueryPlayerBannedStatus, game_id = [{}], orva_id = [{}]",
           game_id, orva_id);
  constexpr ServerCall kCall{.name = "[QueryProtocolMgr]SyncQueryPlayerBannedStatus",
                             .method = "AntiCheatServer.QueryPlayerIsBanned",
                             .failure = ", invoke failed[{}]",
                             .refusal = ", ret = [{}]"};
  ::orva::QueryPlayerIsBannedRequest request;
  ::orva::QueryPlayerIsBannedResponse response;
  request.set_gameid(game_id);
  request.set_orvaid(orva_id);
  const OrvaResult result = kCall.Ask(request, &response);
  if (result != kSuccess) return result;
  if (response.orvaid() != orva_id) {
    return ORVA_FAIL(kFailure,
                     "[QueryProtocolMgr]SyncQueryPlayerBannedStatus, orva_id[{}] = rsp.orvaid[{}]",
                     orva_id, response.orvaid());
  }
  if (response.gameid() != game_id) {
    return ORVA_FAIL(kFailure,
                     "[QueryProtocolMgr]SyncQueryPlayerBannedStatus, game_id[{}] = rsp.gameid[{}]",
                     game_id, response.gameid());
  }
  // A reply without the field doesn't mean that the player is banned, though the field's default
  // does.
  const bool is_banned = response.has_player_banned_status() &&
                         response.player_banned_status() == ::orva::kEnumPlayerBannedStatusYes;
  ORVA_LOG(kTrace, "[QueryProtocolMgr]SyncQueryPlayerBannedStatus, status = [{}]",
           static_cast<int>(response.player_banned_status()));
  *info = {is_banned ? 2u : 1u, response.ban_end_time(), response.server_time()};
  return kSuccess;
}

}  // namespace pelmo
