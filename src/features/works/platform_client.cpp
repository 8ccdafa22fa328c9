/*
 * Builds messages for the platform's client and sends them without waiting for an answer.
 * `TellPlatform` chooses the way: a game's process uses the named pipe, and the platform's own
 * process calls the function given to `SetPlatformProgram`. That function has to be set first, or
 * requests there fail.
 */
#include "works/platform_client.h"

#include <atomic>
#include <utility>

#include "base/guarded.h"
#include "base/log.h"
#include "core/sdk_global.h"
#include "link/named_pipe_mgr.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

Guarded<TellProgram>& PlatformProgram() {
  // Never destroyed, so it can still be used while the process exits.
  static auto& program = *new Guarded<TellProgram>;
  return program;
}

bool IsPlatformSide() { return OrvaSDKGlobal::Instance().GetOrvaSDKType() == kPlatformSide; }

bool TellPlatform(OrvaGameID game, const GameMessage& message) {
  if (!IsPlatformSide()) return NamedPipeMgr::Instance().SendToGame(game, message);
  // The call uses a local copy, so a program that is set meanwhile only serves later requests. An
  // empty one counts as a failed send.
  const TellProgram tell = PlatformProgram().Get();
  return tell && tell(game, message);
}

}  // namespace

void SetPlatformProgram(TellProgram tell) { PlatformProgram().Set(std::move(tell)); }

OrvaResult SyncForDownload(const WorkCaller& caller, OrvaSpaceWorkID work) {
  constexpr uint32_t kUserSpaceCommand = 9999;
  constexpr uint64_t kOfPlatform = 0xF000'0000;
  static std::atomic<uint64_t> next = 1;

  GameMessage message;
  message.set_cmd(ORVA_GT_USERSPACE);
  message.set_new_cmd(kUserSpaceCommand);
  // The counter is shared by all threads and starts at 1. On the platform's side the offset is
  // added, so the first number there is 0xF0000001, apart from the low numbers of a game.
  message.set_seq_game(next++ + (IsPlatformSide() ? kOfPlatform : 0));
  UserSpaceMessage& request = *message.mutable_user_space_message();
  request.set_cmd(DOWNLOAD_ITEM);
  request.set_game_id(caller.game_id);
  request.set_orva_id(caller.orva_id);
  request.mutable_download_item()->add_sw_ids(work);
  ORVA_LOG(kTrace, "[SpaceWork]SyncForDownload, msg req: {}", message.ShortDebugString());
  // Only a game needs the pipe. Checking it first gives a missing pipe its own message in the log,
  // apart from a failed send.
  if (!IsPlatformSide() && !NamedPipeMgr::Instance().IsGameReachable(caller.game_id)) {
    return ORVA_FAIL(kFailure, "[SpaceWork]SyncForDownload, pipe unavailable, game_id = [{}]",
                     caller.game_id);
  }
  return TellPlatform(caller.game_id, message)
             ? kSuccess
             : ORVA_FAIL(kFailure, "[SpaceWork]SyncForDownload, SendPackage fail, game_id = [{}]",
                         caller.game_id);
}

void ShowShareLevelChangeTip(const WorkCaller& caller, OrvaSpaceWorkID work) {
  ORVA_LOG(kTrace, "[SpaceWork]ShowShareLevelChangeTip, gameid:{}, swid:{} orvaid:{}",
           caller.game_id, work, caller.orva_id);
  GameMessage message;
  message.set_cmd(ORVA_GT_SHOW_USERSPACE_TIPS);
  OrvaUserspaceUploaderTips& tips = *message.mutable_show_userspace_tips();
  tips.set_game_id(caller.game_id);
  tips.set_sw_id(work);
  tips.set_orva_id(caller.orva_id);
  // The caller doesn't learn of a failure, which is only logged.
  if (TellPlatform(caller.game_id, message)) {
    ORVA_LOG(kTrace, "[SpaceWork]ShowShareLevelChangeTip, send data success");
  } else {
    ORVA_LOG(kError, "[SpaceWork]ShowShareLevelChangeTip, send pipe data failed");
  }
}

}  // namespace pelmo
