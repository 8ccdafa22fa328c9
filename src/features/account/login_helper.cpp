/*
 * Answers a game's questions about its player and follows the link to the platform's client. The
 * getters read the stored player at once, while the requests for a ticket or a nickname post an
 * operation that asks a server and then fires one event, whether it succeeded or not. The link's
 * handlers release a sign-in that waits for the client, and empty the remembered client user
 * whenever it may be outdated.
 */
#include "account/login_helper.h"

#include "account/player.h"
#include "base/log.h"
#include "core/common_info.h"
#include "core/operation.h"
#include "orva/callback_mgr.h"
#include "orva/share/proto/cs/session_keeper_message.pb.h"
#include "orva/share/proto/cs/user_profile_message.pb.h"
#include "service/service_wrapper.h"

namespace pelmo {

OrvaResult OrvaLoginHelperImpl::GetLoggedUserID(OrvaID* orva_id) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]GetLoggedUserID");
  const OrvaID player = CurrentPlayer();
  // This check comes first, so a null pointer gives kFailure while nobody is signed in, and
  // kErrorInvalidParam only afterwards. On failure the caller's variable is not touched.
  if (player == 0) return kFailure;
  if (orva_id == nullptr) return kErrorInvalidParam;
  *orva_id = player;
  return kSuccess;
}

OrvaResult OrvaLoginHelperImpl::GetLoggedUserInfo(OrvaLoggedUserInfo* info) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]GetLoggedUserInfo");
  // Number, name and picture come from one copy, so they belong to the same player even if a
  // switch happens between the two readings. A 0 in either reading counts as nobody.
  const Player player = GetPlayer();
  if (player.id == 0 || CurrentPlayer() == 0) return kFailure;
  if (info == nullptr) return kErrorInvalidParam;
  *info = {player.id, player.name, player.picture_url};
  return kSuccess;
}

OrvaResult OrvaLoginHelperImpl::AsyncAcquirePlatformSessionTicket(const OrvaBaseString& user_data) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]AsyncAcquirePlatformSessionTicket");
  if (CurrentPlayer() == 0) return kFailure;
  // The caller's text is copied for the operation, which must not depend on the argument's
  // lifetime.
  return PostOperation([tag = std::string(user_data)] {
    // Made before the request, so that the event names the player who has asked.
    auto event = NewEvent<OrvaAcquirePlatformSessionTicketResult>(tag);
    ::orva::GetAuthSessionTicketRequest request;
    // Takes the number from the event instead of reading it again, so the ticket is requested for
    // the same player whom the event names, even during a switch.
    request.mutable_player()->set_orvaid(event->player);
    request.mutable_player()->set_gameid(CurrentGame());
    request.set_start_time(CommonInfo::Instance().GetIntValue(IntKey::kStartTime));
    ::orva::GetAuthSessionTicketResponse response;
    const bool answered = OrvaServiceWrapper(true).Request(
        "SessionKeeperServer.GetAuthSessionTicket", request, &response);
    event->session_ticket = response.ticket();
    // Success needs both an answer and a result of 0 in it. Otherwise the event goes out with the
    // result that NewEvent gave it.
    if (answered && response.result() == 0) event->result = kSuccess;
    CallbackMgr::Instance().FireEvent(std::move(event));
  });
}

OrvaResult OrvaLoginHelperImpl::AsyncRequestPlatformGameNickname(const OrvaGameID& game_id,
                                                                 const OrvaBaseString& user_data) {
  if (game_id == 0) {
    return ORVA_FAIL(kErrorInvalidParam,
                     "[OrvaLoginHelperImpl]AsyncRequestPlatformGameNickname game id is invalid");
  }
  return PostOperation([game_id, tag = std::string(user_data)] {
    // Made before the request, so that the event names the player who has asked.
    auto event = NewEvent<OrvaRequestPlatformGameNicknameResult>(tag);
    // Filled in before the request, so that events of failed requests also tell the game's number
    // and the platform's name.
    event->platform_game_id = game_id;
    event->platform_nickname = GetPlayer().name;
    ::orva::QueryThirdpartyGamePlatformUserProfileRequest request;
    request.set_gameid(game_id);
    request.set_self_hvbid(CurrentAccount());
    request.set_request_type(::orva::kRequestTypeFriendOnly);
    request.add_user_profile_list()->set_hvbid(CurrentAccount());
    ::orva::QueryThirdpartyGamePlatformUserProfileResponse response;
    const bool answered = OrvaServiceWrapper().Request(
        "UserProfileServer.QueryThirdpartyGamePlatformUserProfile", request, &response);
    // Three outcomes are told apart: no answer is a network error, a result of 0 with exactly one
    // profile is a success, and anything else, such as 0 or 2 profiles, counts as no data.
    if (!answered) {
      event->result = kErrorNetworkError;
      ORVA_LOG(kError, "[OrvaLoginHelperImpl]AsyncRequestPlatformGameNickname request failed");
    } else if (response.result() == 0 && response.user_profile_list_size() == 1) {
      event->result = kSuccess;
      event->game_nickname = response.user_profile_list(0).nick_name();
    } else {
      event->result = kErrorNoData;
      ORVA_LOG(kError, "[OrvaLoginHelperImpl]AsyncRequestPlatformGameNickname data wrong");
    }
    ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]AsyncRequestPlatformGameNickname finish");
    CallbackMgr::Instance().FireEvent(std::move(event));
  });
}

// The client

void OrvaLoginHelperImpl::OnConnected() {
  // The exchange takes the waiter out, so it is called once at most, whichever of connecting and
  // disconnecting comes first.
  if (const auto waiter = connection_waiter_.Exchange(nullptr)) waiter(true);
  AskPelmoUser();
}

void OrvaLoginHelperImpl::AskPelmoUser() {
  const Chain chain = PromiseMakeShared();
  chain->OnMainThread();
  chain->Then([self = shared_from_this(), chain] { self->AsyncQueryUserInfoFromPelmo(chain); });
  // When the client can't be asked, an unknown user is remembered rather than an outdated one.
  chain->Fail([self = shared_from_this()] { self->pelmo_user_.Set({}); });
}

void OrvaLoginHelperImpl::OnDisconnected() {
  // The waiting sign-in is not failed by this: with false it goes on to the login window.
  if (const auto waiter = connection_waiter_.Exchange(nullptr)) waiter(false);
  Async_task_mgr::Instance().PostMainThreadTask([] { GetAccountSwitchWindow()->Close(); });
  pelmo_user_.Set({});
  std::lock_guard lock(client_info_lock_);
  has_client_info_ = false;  // the client that starts next may have another player
}

void OrvaLoginHelperImpl::OnPelmoUser(uint64_t account, OrvaID player) {
  {
    // WaitForClientInfo tests the flag under the same lock, so the change can't slip in between
    // its test and its sleep and leave it waiting for the full time.
    std::lock_guard lock(client_info_lock_);
    has_client_info_ = true;
  }
  client_info_came_.notify_all();
  // One matching number that isn't 0 is enough: a remembered account 5 without a player number
  // fits the call (5, 9). If neither fits, the old user is dropped before the client is asked, so
  // that the old name isn't shown for the new user meanwhile.
  if (pelmo_user_.Get().Is(account, player)) return;
  pelmo_user_.Set({});
  AskPelmoUser();
}

}  // namespace pelmo
