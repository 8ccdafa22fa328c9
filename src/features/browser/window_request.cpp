/*
 * Chooses the way for a request by the side on which this process runs, and has no second way to
 * fall back on. Both ways first check that the receiver can be reached, then send, and log which
 * of the two steps failed. The texts from the caller affect the log alone.
 */
#include "browser/window_request.h"

#include <fmt/format.h>

#include <string>

#include "base/log.h"
#include "core/sdk_global.h"
#include "link/named_pipe_mgr.h"
#include "overlay/cross_mgr.h"

namespace pelmo {
namespace {

bool SendToOverlay(const WindowRequestTexts& texts, OrvaGameID game_id,
                   const GameMessage& request) {
  // The channel follows from the game's id, so callers pass just the id on both ways.
  const uint32_t channel = OverlayChannelOf(game_id);
  OrvaCrossMgr& overlay = OrvaCrossMgr::Instance();
  if (!overlay.IsChannelAvailable(channel)) {
    return ORVA_FAIL(false, "{}, {}[{}] is not available", texts.operation, texts.channel, channel);
  }
  if (!overlay.ForwardPackageSendFromGame(channel, &request)) {
    return ORVA_FAIL(false, "{}, send cross channel data failed", texts.operation);
  }
  ORVA_LOG(kTrace, "{}, {} for platform success", texts.operation, texts.by_platform);
  return true;
}

bool SendToPlatform(const WindowRequestTexts& texts, OrvaGameID game_id,
                    const GameMessage& request) {
  // Serves the log only: the calls to `NamedPipeMgr` take the game's id itself. The cast keeps the
  // low 32 bits of the id.
  const uint32_t pipe_id = static_cast<uint32_t>(game_id) + kFirstGamePipe;
  if (!NamedPipeMgr::Instance().IsGameReachable(game_id)) {
    // With `names_missing_pipe` the log says "pipe[12] is not available" for pipe 12, without it
    // just "pipe is not available".
    return ORVA_FAIL(false, "{}, pipe{} is not available", texts.operation,
                     texts.names_missing_pipe ? fmt::format("[{}]", pipe_id) : std::string());
  }
  ORVA_LOG(kTrace, "{}, pipe_id = [{}]", texts.operation, pipe_id);
  if (!NamedPipeMgr::Instance().SendToGame(game_id, request)) {
    return ORVA_FAIL(false, "{}, send pipe data failed", texts.operation);
  }
  ORVA_LOG(kTrace, "{}, {} for game success", texts.operation, texts.by_game);
  return true;
}

}  // namespace

bool SendWindowRequest(const WindowRequestTexts& texts, OrvaGameID game_id,
                       const GameMessage& request) {
  // Each type other than `kPlatformSide` takes the pipe.
  return OrvaSDKGlobal::Instance().GetOrvaSDKType() == kPlatformSide
             ? SendToOverlay(texts, game_id, request)
             : SendToPlatform(texts, game_id, request);
}

}  // namespace pelmo
