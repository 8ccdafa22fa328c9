#include "game/game_helper.h"

#include "base/log.h"
#include "base/path.h"
#include "core/operation.h"
#include "orva/callback_mgr.h"
#include "platform/error.h"
#include "platform/launch.h"

namespace pelmo {
namespace {

template <class Notice>
void FireNotice(OrvaGameID Notice::*game, OrvaGameID game_id) {
  auto notice = NewEvent<Notice>();
  notice.get()->*game = game_id;
  notice->result = kSuccess;
  CallbackMgr::Instance().FireEvent(std::move(notice));
}

}  // namespace

// Starting games

OrvaResult OrvaGameHelperImpl::AsyncLaunchGame(const OrvaGameID& game_id) {
  return LaunchGame(game_id, false);
}

OrvaResult OrvaGameHelperImpl::LaunchGame(OrvaGameID game_id, bool is_pending) {
  ORVA_LOG(kTrace, "[OrvaGameHelperImpl]AsyncLaunchGame game_id = {}", game_id);
  if (CurrentPlayer() == 0) {
    return ORVA_FAIL(kFailure, "[OrvaGameHelperImpl]AsyncLaunchGame, not logged in");
  }
  if (game_id == 0) return kErrorInvalidParam;
  if (IsStopping()) return kFailure;
  const uint64_t now = platform::TickCount();
  launch_queue_ = PostQueuedAsyncTask(launch_queue_, [=, self = shared_from_this()] {
    if (!self->EnsureAllGameList(now)) return;
    if (self->IsKnownGame(game_id)) {
      ORVA_LOG(kTrace, "[OrvaGameHelperImpl]AsyncLaunchGame  game_id = {} finally", game_id);
      self->LaunchGameByClient(game_id, is_pending);
    } else {
      ORVA_LOG(kError, "[OrvaGameHelperImpl]AsyncLaunchGame game_id = {} wrong developer", game_id);
    }
  });
  return kSuccess;
}

void OrvaGameHelperImpl::LaunchGameByClient(OrvaGameID game_id, bool is_pending) {
  PlatformSDKProtocol message{.cmd = kLaunchGameCommand,
                              .game_id = game_id,
                              .orva_id = CurrentPlayer(),
                              .is_pending_launch_game = is_pending};
  PelmoConnector::Instance().SendData(
      message, [self = shared_from_this(), game_id](PelmoConnectorResult result, const auto&) {
        if (result == kConnectorOk) {
          self->pending_launch_game_id_ = 0;
        } else {
          self->LaunchGameByLauncher(game_id);
        }
      });
}

/// Runs the launcher, which starts the platform's client. The client is then told to start the
/// game.
void OrvaGameHelperImpl::LaunchGameByLauncher(OrvaGameID game_id) {
  const std::string folder = GetModuleDirectory() + "\\PelmoLauncher";
  if (platform::LaunchProgram(folder + "\\launcher.exe",
                              fmt::format("ENV_PELMO_LAUNCHER_GAME_ID={}", game_id), folder)) {
    pending_launch_game_id_ = game_id;
  } else {
    ORVA_LOG(kError, "[OrvaGameHelperImpl]AsyncLaunchGame launch failed with {}",
             platform::LastError());
  }
}

void OrvaGameHelperImpl::LaunchPendingGame() {
  const OrvaGameID game_id = pending_launch_game_id_.exchange(0);
  if (game_id == 0) return;
  ORVA_LOG(kTrace, "[OrvaGameHelperImpl]launch pendding game id {}", game_id);
  const OrvaResult result = LaunchGame(game_id, true);
  if (result != kSuccess) {
    ORVA_LOG(kError, "[OrvaGameHelperImpl]failed to launch pendding game id {} with {}", game_id,
             static_cast<int32_t>(result));
  }
}

// Messages from the platform's client

void OrvaGameHelperImpl::OnConnected() {
  PlatformSDKProtocol message{
      .cmd = kQueryGameStatesCommand, .game_id = CurrentGame(), .orva_id = CurrentPlayer()};
  const PelmoConnectorResult result = PelmoConnector::Instance().SendDataNoReply(message);
  if (result != kConnectorOk) {
    ORVA_LOG(kError, "[OrvaGameHelperImpl]failed to request all game info with code {}",
             static_cast<int>(result));
  }
  LaunchPendingGame();
}

void OrvaGameHelperImpl::OnServerPush(const PelmoMessage& message) {
  if (message->cmd == kGameStatesPush) return KeepGameStates(message->game_info_list);
  const uint64_t now = platform::TickCount();
  notice_queue_ = PostQueuedAsyncTask(notice_queue_, [self = shared_from_this(), message, now] {
    // When the list can't be loaded, the notice is passed on: the game may get one too many, but
    // misses none.
    if (self->EnsureAllGameList(now) && !self->IsKnownGame(message->game_id)) return;
    if (message->cmd == kGameLaunchedPush) {
      FireNotice(&OrvaGameLaunchNotice::launched_game_id, message->game_id);
    } else if (message->cmd == kGameExitedPush) {
      FireNotice(&OrvaGameExitNotice::exited_game_id, message->game_id);
    }
  });
}

void OrvaGameHelperImpl::KeepGameStates(const std::vector<PlatformSDKGameState>& states) {
  game_states_.With([&](auto& kept) {
    for (const PlatformSDKGameState& game : states) {
      kept[game.game_id] = game.state == 1 || game.state == 2 ? game.state : 0;
    }
  });
}

uint32_t OrvaGameHelperImpl::GetGameState(const OrvaGameID& game_id) {
  return game_states_.With([&](const auto& states) {
    const auto found = states.find(game_id);
    return found != states.end() ? found->second : 0;
  });
}

}  // namespace pelmo
