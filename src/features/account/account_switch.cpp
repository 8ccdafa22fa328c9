// Switches accounts: when the platform's client has another player than the game, that player can
// take over the game.
#include "account/login_helper.h"
#include "account/player.h"
#include "base/log.h"
#include "core/common_info.h"
#include "core/operation.h"
#include "orva/callback_mgr.h"

namespace pelmo {

// kFailure means that the question can't be answered, which differs from kSuccess with `*same`
// false. `same` may be null; it is left untouched when the first check fails and is false when the
// client's player is unknown.
OrvaResult OrvaLoginHelperImpl::IsAccountSameAsPelmo(bool* same) {
  const OrvaID player = CurrentPlayer();
  if (player == 0 || IsStopping() || !PelmoConnector::Instance().IsConnected()) return kFailure;
  if (same != nullptr) *same = false;
  const PelmoUser user = pelmo_user_.Get();
  if (!user.is_known()) return kFailure;
  if (same != nullptr) *same = user.Is(CurrentAccount(), player);
  return kSuccess;
}

// kSuccess only says that the switch has begun or wasn't needed; the outcome comes as an event
// that carries `user_data`. A switch runs in this order: ask the player, sign in quickly, complete
// the sign-in, take over the name and picture.
OrvaResult OrvaLoginHelperImpl::AsyncSwitchAccount(const OrvaBaseString& user_data) {
  bool same = false;
  if (IsStopping() || IsAccountSameAsPelmo(&same) != kSuccess) return kFailure;
  // Comes after the checks that can fail, because from here on only OnAccountSwitchResult() resets
  // the flag in this flow.
  if (is_busy_.exchange(true)) return kFailure;
  const std::string tag(user_data);
  if (same) {
    OnAccountSwitchResult(kSuccess, tag);
    return kSuccess;
  }
  // The steps run after this call has returned, so they hold the helper itself and copies of the
  // tag and the player.
  const auto self = shared_from_this();
  const PelmoUser asked = pelmo_user_.Get();
  const Chain run = PromiseMakeShared();
  const Usid usid = std::make_shared<std::string>();

  run->OnMainThread();
  run->Then([=] { self->AsyncAccountSwitchWindow(run); });
  run->OnMainThread();
  run->Then([=] { self->AsyncQuickLogin(false, run, usid); });
  AddSignIn(run, usid);
  run->OnMainThread();
  run->Then([=] {
    // The client's player may have changed before the answer came.
    const OrvaID player = CurrentPlayer();
    const PelmoUser user = asked.Is(CurrentAccount(), player) ? asked : self->pelmo_user_.Get();
    SetPlayer({.id = player, .name = user.nickname, .picture_url = user.avatar});
    self->OnAccountSwitchResult(kSuccess, tag);
    run->Resolve();
  });
  run->Fail([=] { self->OnAccountSwitchResult(kFailure, tag); });
  return kSuccess;
}

void OrvaLoginHelperImpl::AsyncAccountSwitchWindow(const Chain& run) {
  ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]AsyncAccountSwitchWindow");
  const PelmoUser user = pelmo_user_.Get();
  const auto on_answer = [=](const OrvaAccountSwitchWindowResult& answer) {
    if (!answer.error && answer.confirmed) {
      ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]AsyncAccountSwitchWindow confirm");
      run->Resolve();
    } else {
      ORVA_LOG(kError, "[OrvaLoginHelperImpl]AsyncAccountSwitchWindow cancel");
      run->Reject();
    }
  };
  // When no window appears, no answer is awaited, so the chain is rejected here and the switch
  // ends as failed.
  if (GetAccountSwitchWindow()->Show({user.nickname, user.avatar}, on_answer)) return;
  ORVA_LOG(kError, "[OrvaLoginHelperImpl]AsyncAccountSwitchWindow failed to show");
  run->Reject();
}

void OrvaLoginHelperImpl::OnAccountSwitchResult(OrvaResult result, const std::string& user_data) {
  if (result == kSuccess) {
    ORVA_LOG(kTrace, "[OrvaLoginHelperImpl]Account switch success");
  } else {
    ORVA_LOG(kError, "[OrvaLoginHelperImpl]Account switch failed {}", static_cast<int>(result));
  }
  // Reset before the event is fired, so that a game can start another switch in answer to it.
  is_busy_ = false;
  auto event = NewEvent<OrvaLoginSwitchResult>(user_data);
  event->result = result;
  CallbackMgr::Instance().FireEvent(std::move(event));
}

}  // namespace pelmo
