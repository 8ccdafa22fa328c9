/*
 * Passes a game's requests to start or cancel a download to the download proxy, and tells the
 * proxy when a pipe has ended. Outside the platform's program both functions leave everything
 * alone. A request that names another game than the one at its pipe is refused here and does not
 * reach the proxy.
 */
#include "api/download_link.h"

#include "api/platform_side.h"
#include "base/log.h"
#include "core/sdk_global.h"
#include "download/download_pipe_proxy.h"
#include "link/server_downloads.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

bool IsPlatform() { return OrvaSDKGlobal::Instance().GetOrvaSDKType() == kPlatformSide; }

}  // namespace

bool TakeDownloadRequest(uint32_t pipe_id, const GameMessage& package) {
  const bool is_start = package.cmd() == ORVA_GT_DOWNLOAD_START_REQUEST;
  if (!IsPlatform() || (!is_start && package.cmd() != ORVA_GT_DOWNLOAD_CANCEL_REQUEST)) {
    return false;
  }
  const OrvaGameID game_id = is_start ? package.download_start_request().game_id()
                                      : package.download_cancel_request().game_id();
  // Tested for 0 first, or a request without a game would match a pipe without one.
  if (game_id == 0 || game_id != FindGameAtPipe(pipe_id).game_id) {
    ServerDownloads::Refuse(pipe_id, package);
    return ORVA_FAIL(true, "[GameLink]TakeDownloadRequest, pipe[{}] is not that of game[{}]",
                     pipe_id, game_id);
  }
  DownloadPipeProxy::Instance().OnReceiveGamePackage(pipe_id, package);
  return true;
}

void EndDownloads(uint32_t pipe_id) {
  if (IsPlatform()) DownloadPipeProxy::Instance().OnPipeEnded(pipe_id);
}

}  // namespace pelmo
