// The steps of a sign-in.
#include <chrono>

#include "account/login_helper.h"
#include "account/login_site.h"
#include "account/signed_in.h"
#include "base/log.h"
#include "core/operation.h"
#include "orva/callback_mgr.h"

namespace pelmo {

OrvaResult OrvaLoginHelperImpl::AsyncPelmoLogin(const uint32_t&, const OrvaBaseString& user_data) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]AsyncPelmoLogin");
  if (IsStopping()) return kFailure;
  if (is_busy_.exchange(true)) {
    return ORVA_FAIL(kFailure, "[OrvaLoginHelperImpl]Logging already");
  }
  const auto self = shared_from_this();
  const Chain run = PromiseMakeShared();
  const Usid usid = std::make_shared<std::string>();
  const auto could_quick_login = std::make_shared<bool>(false);
  const std::string tag(user_data);

  run->OnMainThread();
  run->Then([=] { self->CheckCouldQuickLogin(run, could_quick_login); });
  run->OnMainThread();
  run->Then([=] {
    if (*could_quick_login) {
      self->AsyncQuickLogin(true, run, usid);
    } else {
      self->AsyncShowLoginWindow(run, usid);
    }
  });
  AddSignIn(run, usid);
  run->Then([=] {
    if (!SyncQueryUserInfo()) return run->Reject();
    self->WaitForClientInfo();
    run->Resolve();
  });
  run->OnMainThread();
  run->Then([=] {
    self->OnLoginFinished(kSuccess, tag);
    run->Resolve();
  });
  run->Fail([=] { self->OnLoginFinished(kFailure, tag); });
  return kSuccess;
}

/// Adds the last steps of a sign-in or of a switch of accounts: the login site is asked for the
/// player, and the platform is told that this player has started the game.
void OrvaLoginHelperImpl::AddSignIn(const Chain& run, const Usid& usid) {
  run->Then([=] { SyncQueryOrvaTicket(*usid) ? run->Resolve() : run->Reject(); });
  run->Then([self = shared_from_this(), run] {
    ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]MarkUserStartedOnGamePlatform");
    MarkUserStarted(self->find_platform_game_());
    run->Resolve();
  });
}

/// Finds out whether the platform's client runs. A client that is just starting is waited for.
void OrvaLoginHelperImpl::CheckCouldQuickLogin(const Chain& run,
                                               const std::shared_ptr<bool>& could) {
  const auto answer = [=](bool is_connected) {
    *could = is_connected;
    run->Resolve();
  };
  if (PelmoConnector::Instance().IsConnected()) {
    ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]could{} quick login", client_hangs_ ? " not" : "");
    return answer(!client_hangs_);
  }
  // `ConnectToPelmo` reports the end of an earlier link before it returns, and events of the new
  // link come later on this same thread. So the waiter that is set now gets only the latter.
  if (PelmoConnector::Instance().ConnectToPelmo()) return connection_waiter_.Set(answer);
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]could not quick login");
  answer(false);
}

void OrvaLoginHelperImpl::AsyncShowLoginWindow(const Chain& run, const Usid& usid) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]AsyncShowLoginWindow");
  const auto on_answer = [=](const OrvaLoginWindowResult& result) {
    if (result.cancel || result.error) {
      ORVA_LOG(kError, "[OrvaLoginHelperImpl]AsyncShowLoginWindow cancel({}), error({})",
               result.cancel, result.error);
      return run->Reject();
    }
    *usid = result.usid;
    ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]AsyncShowLoginWindow finished");
    run->Resolve();
  };
  if (GetLoginWindow()->Navigate(LoginSiteUrl("/web/index.html"), on_answer)) return;
  ORVA_LOG(kError, "[OrvaLoginHelperImpl]AsyncShowLoginWindow failed to show");
  run->Reject();
}

/// Waits until the client has sent its information about the player: it names the folder of the
/// player's saves, for which a game looks as soon as the sign-in has succeeded.
void OrvaLoginHelperImpl::WaitForClientInfo() {
  if (!PelmoConnector::Instance().IsConnected()) return;
  const WaitsForOthers mark;
  std::unique_lock lock(client_info_lock_);
  client_info_came_.wait_for(lock, LibraryStop(), std::chrono::seconds(2),
                             [this] { return has_client_info_; });
}

/// Ends the sign-in, and only then tells the game, whose handler may begin the next one.
void OrvaLoginHelperImpl::OnLoginFinished(OrvaResult result, const std::string& user_data) {
  if (result == kSuccess) {
    ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]Login success");
  } else {
    ORVA_LOG(kError, "[OrvaLoginHelperImpl]Login failed {}", static_cast<int>(result));
  }
  is_busy_ = false;
  auto event = NewEvent<OrvaLoginResult>(user_data);
  event->result = result;
  CallbackMgr::Instance().FireEvent(std::move(event));
}

}  // namespace pelmo
