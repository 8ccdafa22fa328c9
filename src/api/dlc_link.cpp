/*
 * Sorts the requests about additional content that come from a game's pipe. A package must have
 * one of three commands, and the game it names must be the one at that pipe, before anything is
 * done. Lists and removals go to the content helper; an installation needs the helper's consent
 * and is then passed to the platform's program. A removal or installation that is not accepted is
 * answered here with a failure.
 */
#include "api/dlc_link.h"

#include <optional>

#include "api/platform_side.h"
#include "base/log.h"
#include "content/dlc_helper.h"
#include "link/named_pipe_mgr.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

/// The game that a request about content names. Nothing when the package is no such request.
std::optional<OrvaGameID> NamedGame(const GameMessage& package) {
  switch (package.cmd()) {
    case ORVA_GT_INSTALL_DLC:
      return package.install_dlc().game_id();
    case ORVA_GT_GET_DLCLIST:
      return package.get_dlc_list().game_id();
    case ORVA_GT_UNINSTALL_DLC:
      return package.uninstall_dlc().game_id();
    default:
      return std::nullopt;
  }
}

/// Answers a request with a failure. `result` is the answer's member for this kind of request.
template <class Request, class Result>
void Refuse(uint32_t pipe_id, const Request& request, OrvaCommands answer_command,
            Result* (GameMessage::*result)()) {
  GameMessage answer;
  answer.set_cmd(answer_command);
  // The member must fit `answer_command`: nothing here compares the two.
  Result& refusal = *(answer.*result)();
  refusal.set_game_id(request.game_id());
  refusal.set_dlc_id(request.dlc_id());
  refusal.set_result(1);
  NamedPipeMgr::Instance().SendToOne(pipe_id, answer);
}

}  // namespace

bool TakeDlcRequest(uint32_t pipe_id, const GameMessage& package) {
  const auto named = NamedGame(package);
  if (!named) return false;
  const GameAtPipe game = FindGameAtPipe(pipe_id);
  // Game 0 means that no game is known at the pipe, so it is turned away even if the package names
  // 0 as well.
  if (game.game_id == 0 || game.game_id != named) {
    return ORVA_FAIL(true, "[GameLink]TakeDlcRequest, pipe[{}] is not of game_id = [{}]", pipe_id,
                     *named);
  }
  OrvaDlcHelperImpl& content = OrvaDlcHelperImpl::Instance();
  if (package.cmd() == ORVA_GT_GET_DLCLIST) {
    // A request may leave the player at 0; the one known for the pipe then takes his place.
    const OrvaID player = package.get_dlc_list().user_id();
    content.SetCurrentOrvaId(game.game_id, player != 0 ? player : game.player);
    content.OnListRequest(game.game_id);
  } else if (package.cmd() == ORVA_GT_UNINSTALL_DLC) {
    if (!content.OnRemoveRequest(game.game_id, package.uninstall_dlc().dlc_id())) {
      Refuse(pipe_id, package.uninstall_dlc(), ORVA_TG_UNINSTALL_DLC_RESULT,
             &GameMessage::mutable_uninstall_dlc_result);
    }
  } else if (!content.OnInstallRequest() || !TellPlatformProgram(pipe_id, package)) {
    // Reached when the helper declines, in which case the program is not told at all, or when the
    // program can't be told.
    Refuse(pipe_id, package.install_dlc(), ORVA_TG_START_INSTALL_DLC_RESULT,
           &GameMessage::mutable_start_install_dlc_result);
  }
  return true;
}

}  // namespace pelmo
