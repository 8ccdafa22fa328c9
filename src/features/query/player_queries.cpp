// What the platform knows of players: who they are, and whether they are banned.
#include <fmt/format.h>

#include <functional>
#include <set>

#include "core/operation.h"
#include "core/settings.h"
#include "orva/share/proto/cs/anti_cheat_message.pb.h"
#include "orva/share/proto/cs/user_profile_message.pb.h"
#include "orva/share/proto/orva_server_error_code.pb.h"
#include "query/query_protocol_mgr.h"
#include "query/server_query.h"
#include "service/session_stamp.h"

namespace pelmo {
namespace {

constexpr uint32_t kMostPlayers = 50;
constexpr char kGetProfiles[] = "UserProfileServer.GetBatchUserProfile";

using ToDisplayID = std::function<OrvaID(OrvaID real_id)>;

::orva::GetBatchUserProfileRequest MakeRequest(OrvaGameID game_id, bool is_friend_only) {
  ::orva::GetBatchUserProfileRequest request;
  request.mutable_stamp()->mutable_session_id()->set_guid(NewGuidText());
  request.set_gameid(game_id);
  request.set_request_type(is_friend_only ? ::orva::kRequestTypeFriendOnly
                                          : ::orva::kRequestTypeNoRequest);
  return request;
}

PlayerPersonalInfo ToInfo(const char* operation, const ::orva::UserProfile& profile,
                          OrvaID display_id, OrvaGameID game_id) {
  PlayerPersonalInfo info;
  info.orva_id = display_id;
  if (profile.state() != 0) {
    ORVA_LOG(kError, "[QueryProtocolMgr]{}, common_node error_code = [{}]", operation,
             profile.state());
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
  ORVA_LOG(kTrace, "[QueryProtocolMgr]{}, email_address_maker = [{}]", operation,
           info.email_address.text());
  return info;
}

/// `players` stays as it was when the call or the server fails.
OrvaResult GetPlayers(const ServerQuery& query, const ::orva::GetBatchUserProfileRequest& request,
                      const ToDisplayID& to_display_id, OrvaArray<PlayerPersonalInfo>* players) {
  ::orva::GetBatchUserProfileResponse response;
  const OrvaResult result = query.CallForSuccess(request, &response);
  if (result != kSuccess) return result;
  OrvaArray<PlayerPersonalInfo> found;
  for (const ::orva::UserProfile& profile : response.user_profile_list()) {
    const OrvaID real_id = profile.orvaid();
    OrvaID display_id = to_display_id(real_id);
    if (display_id == 0) display_id = real_id;
    ORVA_LOG(kTrace, "[QueryProtocolMgr]{}, real_id = {}, display_id = {}", query.operation,
             real_id, display_id);
    found.PushBack(ToInfo(query.operation, profile, display_id, request.gameid()));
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
    ORVA_LOG(kError, "[QueryProtocolMgr]AsyncGetPlayersInfo orva_ids size is {}", orva_ids.count());
    return kErrorInvalidParam;
  }
  if (game_id == 0) {
    ORVA_LOG(kError, "[QueryProtocolMgr]AsyncGetPlayersInfo game_id = 0");
    return kErrorInvalidParam;
  }
  if (my_orva_id == 0 && my_hvb_id == 0) {
    ORVA_LOG(kError, "[QueryProtocolMgr]AsyncGetPlayersInfo my_orva_id = 0 and my_hvb_id = 0");
    return kErrorInvalidParam;
  }
  const std::set<OrvaID> asked(orva_ids.begin(), orva_ids.end());
  if (asked.contains(0)) {
    ORVA_LOG(kError, "[QueryProtocolMgr]AsyncGetPlayersInfo, orva_id = 0");
    return kErrorInvalidParam;
  }
  PostAsyncTask([=, this, tag = std::string(user_data)] {
    auto event = NewEvent<OrvaUsersInfoData>(tag);
    event->player = my_orva_id;
    event->game = game_id;
    event->result = DoGetUserInfo(game_id, my_orva_id, my_hvb_id, is_friend_only, asked,
                                  &event->user_info_list);
    CallbackMgr::Instance().FireEvent(std::move(event));
  });
  return kSuccess;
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
  // Who was asked for under the real identifier keeps it.
  auto to_display_id = [&](OrvaID real_id) {
    return asked.contains(real_id) ? real_id : partners_.get_orva_display_id(real_id);
  };
  return GetPlayers({"DoGetUserInfo", kGetProfiles}, request, to_display_id, players);
}

OrvaResult QueryProtocolMgrImpl::SyncGetPlayersInfo(const OrvaArray<OrvaID>& orva_ids,
                                                    OrvaArray<PlayerPersonalInfo>* user_info_list,
                                                    bool is_friend_only) {
  ORVA_LOG(kTrace, "[QueryProtocolMgr]SyncGetPlayersInfo, is_friend_only = [{}]",
           static_cast<int>(is_friend_only));
  const CommonInfo& common = CommonInfo::Instance();
  const OrvaGameID game_id = common.GetLongValue(LongKey::kGame);
  const OrvaID my_orva_id = common.GetLongValue(LongKey::kPlayer);
  const uint64_t my_hvb_id = common.GetLongValue(LongKey::kAccount);
  if (user_info_list == nullptr) {
    ORVA_LOG(kError, "[QueryProtocolMgr]SyncGetPlayersInfo, user_info_list is NULL");
    return kErrorInvalidParam;
  }
  if (orva_ids.empty() || orva_ids.count() > kMostPlayers) {
    ORVA_LOG(kError, "[QueryProtocolMgr]SyncGetPlayersInfo, orva_ids size is {}", orva_ids.count());
    return kErrorInvalidParam;
  }
  if (game_id == 0) {
    ORVA_LOG(kError, "[QueryProtocolMgr]SyncGetPlayersInfo, game_id = 0");
    return kErrorInvalidParam;
  }
  if (my_orva_id == 0 && my_hvb_id == 0) {
    ORVA_LOG(kError, "[QueryProtocolMgr]SyncGetPlayersInfo my_orva_id = [{}], my_hvb_id = [{}]",
             my_orva_id, my_hvb_id);
    return kErrorInvalidParam;
  }

  ::orva::GetBatchUserProfileRequest request = MakeRequest(game_id, is_friend_only);
  request.set_self_orvaid(my_orva_id);
  request.set_self_hvbid(my_hvb_id);
  for (OrvaID id : orva_ids) request.add_user_profile_list()->set_orvaid(id);
  constexpr ServerQuery kQuery{.operation = "SyncGetPlayersInfo",
                               .method = kGetProfiles,
                               .request_name = "request",
                               .refusal_name = "invoke failed, rsp.result = "};
  return GetPlayers(kQuery, request, partners_.get_orva_display_id, user_info_list);
}

OrvaResult QueryProtocolMgrImpl::SyncQueryPlayerBannedStatus(OrvaGameID game_id, OrvaID orva_id,
                                                             PlayerBannedStatusInfo* info) {
  if (game_id == 0 || orva_id == 0 || info == nullptr) {
    ORVA_LOG(kError, "[QueryProtocolMgr]SyncQueryPlayerBannedStatus, input param is invalid");
    return kErrorInvalidParam;
  }
  ORVA_LOG(kTrace, "[QueryProtocolMgr]SyncQueryPlayerBannedStatus, game_id = [{}], orva_id = [{}]",
           game_id, orva_id);
  constexpr ServerQuery kQuery{.operation = "SyncQueryPlayerBannedStatus",
                               .method = "AntiCheatServer.QueryPlayerIsBanned",
                               .failure_name = "invoke failed",
                               .refusal_name = "ret = "};
  ::orva::QueryPlayerIsBannedRequest request;
  ::orva::QueryPlayerIsBannedResponse response;
  request.set_gameid(game_id);
  request.set_orvaid(orva_id);
  const OrvaResult result = kQuery.CallForSuccess(request, &response);
  if (result != kSuccess) return result;
  if (response.orvaid() != orva_id) {
    ORVA_LOG(kError, "[QueryProtocolMgr]SyncQueryPlayerBannedStatus, orva_id[{}] = rsp.orvaid[{}]",
             orva_id, response.orvaid());
    return kFailure;
  }
  if (response.gameid() != game_id) {
    ORVA_LOG(kError, "[QueryProtocolMgr]SyncQueryPlayerBannedStatus, game_id[{}] = rsp.gameid[{}]",
             game_id, response.gameid());
    return kFailure;
  }
  // The schema's default is the first value, which says "banned".
  const bool is_banned = response.has_player_banned_status() &&
                         response.player_banned_status() == ::orva::kEnumPlayerBannedStatusYes;
  ORVA_LOG(kTrace, "[QueryProtocolMgr]SyncQueryPlayerBannedStatus, status = [{}]",
           static_cast<int>(response.player_banned_status()));
  *info = {is_banned ? 2u : 1u, response.ban_end_time(), response.server_time()};
  return kSuccess;
}

}  // namespace pelmo
