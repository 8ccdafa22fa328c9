// A sign-in through the platform's client, which knows its player already.
#include "account/login_helper.h"
#include "account/login_site.h"
#include "base/common.h"
#include "base/log.h"
#include "base/redact.h"
#include "core/common_info.h"
#include "core/settings.h"
#include "tasks/timer.h"

namespace pelmo {
namespace {

// In milliseconds.
constexpr uint32_t kClientMayThink = 5000;    // about who its player is
constexpr uint32_t kClientMayFollow = 30000;  // an address of the login site

/// All but ASCII letters, digits and "-_.~".
std::string UrlEncode(const std::string& text) {
  std::string encoded;
  for (const char c : text) {
    const bool is_plain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
                          (c >= '0' && c <= '9') ||
                          std::string_view("-_.~").find(c) != std::string::npos;
    encoded += is_plain ? std::string(1, c) : "%" + BytesToHexString(ByteView(std::string(1, c)));
  }
  return encoded;
}

std::string ConfirmationPage(const PelmoUser& user) {
  const OrvaGameID game = CurrentGame();
  std::string avatar = user.avatar;
  Common::ReplaceAll(&avatar, "http://", "https://");
  return LoginSiteUrl("/web/quick-login.html?game_id=" + std::to_string(game) +
                      "&appname=" + UrlEncode(GameSettingText(game, "name")) +
                      "&appurl=" + UrlEncode(GameSettingText(game, "url")) +
                      "&name=" + UrlEncode(user.nickname) + "&avatar=" + UrlEncode(avatar));
}

}  // namespace

void OrvaLoginHelperImpl::AsyncQuickLogin(bool asks_player, const Chain& run, const Usid& usid) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]AsyncQuickLogin");
  const auto self = shared_from_this();
  const Chain chain = PromiseMakeShared();
  const auto data = std::make_shared<QuickLoginStepData>();

  chain->OnMainThread();
  chain->Then([=] { self->AsyncQueryUserInfoFromPelmo(chain); });
  if (asks_player) {
    chain->OnMainThread();
    chain->Then([=] { self->AsyncShowQuickLoginWindow(chain); });
  }
  chain->Then([=] { SyncRequestChallenge(data.get()) ? chain->Resolve() : chain->Reject(); });
  chain->OnMainThread();
  chain->Then([=] { self->AsyncSendLoginLocationUrlToPelmo(chain, data); });
  chain->Then([=] { SyncCallLoginCallbackAPI(data.get()) ? chain->Resolve() : chain->Reject(); });
  chain->OnMainThread();
  chain->Then([=] {
    if (!FindCookie(data->cookie, "usid", usid.get())) {
      ORVA_LOG(kError, "[OrvaLoginHelperImpl]can not find usid");
      return chain->Reject();
    }
    ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]AsyncQuickLogin success");
    chain->Resolve();
    run->Resolve();
  });
  chain->Fail([=] {
    ORVA_LOG(kError, "[OrvaLoginHelperImpl]AsyncQuickLogin failed");
    if (!asks_player || !self->client_hangs_) return run->Reject();
    Async_task_mgr::Instance().PostMainThreadTask([=] { self->AsyncShowLoginWindow(run, usid); });
  });
}

/// Asks the client, and rejects the chain when no answer comes within `patience`. A late answer
/// shows that the client doesn't hang any more, which counts for the next sign-in. The patience is
/// counted in steps, on the host's thread: while the game is busy and can't receive answers, at
/// most one step passes.
void OrvaLoginHelperImpl::AskClient(PlatformSDKProtocol question, uint32_t patience,
                                    const Chain& chain, PelmoConnector::ReplyCallback on_reply) {
  constexpr int kSteps = 10;
  const auto self = shared_from_this();
  const auto limit = std::make_shared<base_timer>();
  limit->Start(patience / kSteps, kSteps, [=, cmd = question.cmd, left = kSteps]() mutable {
    if (--left > 0) return;
    ORVA_LOG(kError, "[OrvaLoginHelperImpl]the client does not answer cmd {}", cmd);
    self->client_hangs_ = true;
    chain->Reject();
  });
  PelmoConnector::Instance().SendData(question,
                                      [=](PelmoConnectorResult result, const PelmoMessage& reply) {
                                        limit->Stop();
                                        self->client_hangs_ = false;
                                        on_reply(result, reply);
                                      });
}

void OrvaLoginHelperImpl::AsyncQueryUserInfoFromPelmo(const Chain& chain) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]AsyncQueryUserInfoFromPelmo");
  if (pelmo_user_.Get().is_known()) {
    ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]AsyncQueryUserInfoFromPelmo found cache");
    return chain->Resolve();
  }
  PlatformSDKProtocol question{
      .cmd = kQueryUserCommand, .game_id = CurrentGame(), .need_query_orva_id = false};
  const auto on_reply = [self = shared_from_this(), chain](PelmoConnectorResult result,
                                                           const PelmoMessage& reply) {
    if (result != kConnectorOk || !reply) {
      ORVA_LOG(kError, "[OrvaLoginHelperImpl]AsyncQueryUserInfoFromPelmo request failed {}",
               static_cast<int>(result));
      return chain->Reject();
    }
    if (reply->err_code != 0) {
      ORVA_LOG(kError, "[OrvaLoginHelperImpl]AsyncQueryUserInfoFromPelmo request error {}",
               reply->err_code);
      return chain->Reject();
    }
    ORVA_LOG(kTrace,
             "[OrvaLoginHelperImpl]AsyncQueryUserInfoFromPelmo request success, orva_id = {}, "
             "nickname = {}, avatar = {}",
             reply->orva_id, reply->nick_name, Redact(reply->head_pic));
    const PelmoUser user{reply->pelmo_id, reply->orva_id, reply->nick_name, reply->head_pic};
    if (!user.is_known()) {
      ORVA_LOG(kError,
               "[OrvaLoginHelperImpl]AsyncQueryUserInfoFromPelmo orva_idand pelmo id are both 0");
      return chain->Reject();
    }
    self->pelmo_user_.Set(user);
    chain->Resolve();
  };
  AskClient(question, kClientMayThink, chain, on_reply);
}

void OrvaLoginHelperImpl::AsyncShowQuickLoginWindow(const Chain& chain) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]AsyncShowQuickLoginWindow");
  const auto on_answer = [=](const OrvaLoginWindowResult& result) {
    if (result.cancel || result.error) {
      ORVA_LOG(kError, "[OrvaLoginHelperImpl]AsyncShowQuickLoginWindow cancel({}), error({})",
               result.cancel, result.error);
      return chain->Reject();
    }
    ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]AsyncShowQuickLoginWindow confirmed");
    chain->Resolve();
  };
  if (GetLoginWindow()->Navigate(ConfirmationPage(pelmo_user_.Get()), on_answer)) return;
  ORVA_LOG(kError, "[OrvaLoginHelperImpl]AsyncShowQuickLoginWindow failed to show");
  chain->Reject();
}

void OrvaLoginHelperImpl::AsyncSendLoginLocationUrlToPelmo(
    const Chain& chain, const std::shared_ptr<QuickLoginStepData>& data) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]AsyncSendLoginLocationUrlToPelmo");
  PlatformSDKProtocol question{
      .cmd = kLoginCommand, .game_id = CurrentGame(), .login_url = data->login_location};
  const auto on_reply = [=](PelmoConnectorResult result, const PelmoMessage& reply) {
    if (result != kConnectorOk || !reply) {
      ORVA_LOG(kError, "[OrvaLoginHelperImpl]AsyncSendLoginLocationUrlToPelmo failed {}",
               static_cast<int>(result));
      return chain->Reject();
    }
    if (reply->err_code != 0) {
      ORVA_LOG(kError, "[OrvaLoginHelperImpl]AsyncSendLoginLocationUrlToPelmo error {}",
               reply->err_code);
      return chain->Reject();
    }
    ReadLoginLocation(reply->login_location_url, data.get()) ? chain->Resolve() : chain->Reject();
  };
  AskClient(question, kClientMayFollow, chain, on_reply);
}

}  // namespace pelmo
