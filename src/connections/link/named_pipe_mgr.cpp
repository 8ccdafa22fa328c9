/*
 * Packages go out by identifier: one above `kLastGamePipe` means a single pipe, a smaller one also
 * stands for a game and is spread over the pipes of its processes. Which processes these are
 * depends on the side: a game names itself, the platform looks them up in a table that must be
 * filled first. Pipes are found under the lock but used after it is released. What they report
 * comes back through the listener methods, which pass requests and replies to `CsProtocolAdaptor`
 * and the rest to the listeners.
 */
#include "link/named_pipe_mgr.h"

#include <algorithm>

#include "base/log.h"
#include "core/sdk_global.h"
#include "link/cs_protocol_adaptor.h"
#include "platform/process.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

constexpr int kFirstGameCommand = 999;  // smaller ones come from the platform

}  // namespace

bool IsOwnGamePipe(uint32_t pipe_id) {
  return pipe_id == platform::CurrentProcessId() + kFirstGamePipe;
}

NamedPipeMgr& NamedPipeMgr::Instance() {
  // Never destroyed, so it can still be called while static objects are torn down.
  static NamedPipeMgr& manager = *new NamedPipeMgr;
  return manager;
}

// Pipes

bool NamedPipeMgr::AddPipe(uint32_t pipe_id, PipeRole role) {
  if (pipe_id == 0) return ORVA_FAIL(false, "[NamedPipeMgr]AddPipe, input param is invalid");
  std::lock_guard lock(lock_);
  if (stopped_) return false;
  if (pipes_.contains(pipe_id)) {
    ORVA_LOG(kWarning, "[NamedPipeMgr]AddPipe, pipe_id[{}] had been created", pipe_id);
    // The pipe keeps the role it was made with, even if `role` is another one now.
    return true;
  }
  auto pipe = std::make_shared<OrvaNamedPipe>(pipe_id, role, *this);
  // The lock is held from the check for an existing pipe to the insertion, so two threads can't
  // both make the same one. A pipe that fails here never gets into the map.
  if (!pipe->Initialize()) return ORVA_FAIL(false, "[NamedPipeMgr]AddPipe, init pipe failed");
  pipes_[pipe_id] = std::move(pipe);
  ORVA_LOG(kTrace, "[NamedPipeMgr]AddPipe, add pipe[{}] success", pipe_id);
  return true;
}

void NamedPipeMgr::RemovePipe(uint32_t pipe_id) {
  std::unique_lock lock(lock_);
  // Taken out under the lock but finalized without it, so that ending one pipe doesn't hold up the
  // use of others.
  auto removed = pipes_.extract(pipe_id);
  lock.unlock();
  if (!removed) return;
  removed.mapped()->Finalize();
  CsProtocolAdaptor::Instance().ForgetRequests(pipe_id);
}

void NamedPipeMgr::Stop() {
  std::map<uint32_t, Pipe> pipes;
  {
    std::lock_guard lock(lock_);
    // Set in the same locked step that empties the map: otherwise `AddPipe` could put in a pipe
    // afterwards that nobody finalizes.
    stopped_ = true;
    pipes.swap(pipes_);
  }
  for (const auto& [pipe_id, pipe] : pipes) pipe->Finalize();
}

// The caller shares ownership, so the pipe stays alive during its use even if `RemovePipe` takes
// it out meanwhile.
NamedPipeMgr::Pipe NamedPipeMgr::Find(uint32_t pipe_id) const {
  std::lock_guard lock(lock_);
  auto found = pipes_.find(pipe_id);
  return found != pipes_.end() ? found->second : nullptr;
}

bool NamedPipeMgr::IsOneAvailable(uint32_t pipe_id) const {
  const Pipe pipe = Find(pipe_id);
  if (!pipe) {
    ORVA_LOG(kTrace, "[NamedPipeMgr]IsPipeAvailable, no such pipe[{}]", pipe_id);
    return false;
  }
  if (!pipe->IsAvailable()) {
    ORVA_LOG(kDebug, "[NamedPipeMgr]IsPipeAvailable, pipe[{}] is not available", pipe_id);
    return false;
  }
  ORVA_LOG(kTrace, "[NamedPipeMgr]IsPipeAvailable, pipe_id = [{}]", pipe_id);
  return true;
}

bool NamedPipeMgr::SendToOne(uint32_t pipe_id, const GameMessage& package) const {
  ORVA_LOG(kTrace, "[NamedPipeMgr]SendPackage, pipe_id = [{}], cmd = [{}]", pipe_id,
           static_cast<int>(package.cmd()));
  Pipe pipe = Find(pipe_id);
  if (!pipe) ORVA_LOG(kTrace, "[NamedPipeMgr]SendData, no such pipe[{}]", pipe_id);
  return pipe && pipe->SendPackage(package);
}

bool NamedPipeMgr::IsPipeAvailable(uint32_t pipe_id) const {
  bool available = IsOneAvailable(pipe_id);
  if (pipe_id > kLastGamePipe) return available;
  std::vector<uint32_t> processes;
  if (!GetGameProcessId(pipe_id - kFirstGamePipe, &processes)) return false;
  // On the platform's side a game's processes have pipes of their own, so one of them is enough
  // even when the pipe named by `pipe_id` has no partner.
  return available || std::any_of(processes.begin(), processes.end(), [this](uint32_t process) {
           return IsOneAvailable(process + kFirstGamePipe);
         });
}

bool NamedPipeMgr::SendPackage(uint32_t pipe_id, const GameMessage& package) const {
  bool sent = SendToOne(pipe_id, package);
  if (pipe_id > kLastGamePipe) return sent;
  // Pipe 1,502,000,123 gives game 2,000,123. An identifier below `kFirstGamePipe`, such as 0,
  // wraps round to a large number; in a game it still leads to the own pipe, since the number
  // isn't looked up there.
  const uint32_t game_id = pipe_id - kFirstGamePipe;
  std::vector<uint32_t> processes;
  if (!GetGameProcessId(game_id, &processes)) return false;
  for (uint32_t process : processes) {
    // When a process has the same number as the game, its pipe is `pipe_id` itself and has had the
    // package already. `|=` sends to each of the others even after a success, where `||` would
    // stop.
    if (process != game_id) sent |= SendToOne(process + kFirstGamePipe, package);
  }
  return sent;
}

bool NamedPipeMgr::IsGameReachable(OrvaGameID game_id) const {
  std::vector<uint32_t> processes;
  return GetGameProcessId(game_id, &processes) &&
         std::any_of(processes.begin(), processes.end(),
                     [this](uint32_t process) { return IsOneAvailable(process + kFirstGamePipe); });
}

bool NamedPipeMgr::SendToGame(OrvaGameID game_id, const GameMessage& package) const {
  std::vector<uint32_t> processes;
  if (!GetGameProcessId(game_id, &processes)) return false;
  bool sent = false;
  for (uint32_t process : processes) sent |= SendToOne(process + kFirstGamePipe, package);
  return sent;
}

bool NamedPipeMgr::GetGameProcessId(OrvaGameID game_id, std::vector<uint32_t>* processes) const {
  if (processes == nullptr) return false;
  const uint32_t sdk_type = OrvaSDKGlobal::Instance().GetOrvaSDKType();
  ORVA_LOG(kTrace, "[NamedPipeMgr]GetGameProcessId, sdk_type = [{}], game_id = [{}]", sdk_type,
           game_id);
  // A game knows only itself: `game_id` isn't compared, and any number gives the current process.
  if (sdk_type == kGameSide) {
    processes->push_back(platform::CurrentProcessId());
    return true;
  }
  return sdk_type == kPlatformSide && GetGameProcess(game_id, processes);
}

void NamedPipeMgr::SetGameProcess(OrvaGameID game_id, std::vector<uint32_t> processes) {
  game_processes_.With([&](auto& games) {
    if (processes.empty()) {
      games.erase(game_id);
    } else {
      games[game_id] = std::move(processes);
    }
  });
}

bool NamedPipeMgr::GetGameProcess(OrvaGameID game_id, std::vector<uint32_t>* processes) const {
  const bool known = game_processes_.With([&](const auto& games) {
    const auto game = games.find(game_id);
    // Copied while the table is guarded, so a later `SetGameProcess` doesn't change the caller's
    // list. For an unknown game the list stays as it was.
    if (game != games.end()) *processes = game->second;
    return game != games.end();
  });
  ORVA_LOG(known ? kTrace : kError, "[OrvaSDKGlobal]GetGameProcess, game_id = [{}], {}", game_id,
           known);
  return known;
}

// What happens on the pipes

void NamedPipeMgr::OnPipeConnected(uint32_t pipe_id) {
  listeners_.Tell([=](INamedPipeListener& listener) { listener.Update(pipe_id); });
}

void NamedPipeMgr::OnPipeDisconnected(uint32_t pipe_id) {
  CsProtocolAdaptor::Instance().ForgetRequests(pipe_id);
  listeners_.Tell([=](INamedPipeListener& listener) { listener.OnPipeEnded(pipe_id); });
}

void NamedPipeMgr::OnPackage(uint32_t pipe_id, const GameMessage& package) {
  // These requests go to the adaptor alone; listeners don't see them.
  if (package.cmd() == ORVA_GT_CS_PROTOCOL_REQUEST) {
    return CsProtocolAdaptor::Instance().OnGameRequest(pipe_id, package);
  }
  listeners_.Tell([&](INamedPipeListener& listener) {
    // Command 999 is already one of the game's, 998 still one of the platform's.
    if (package.cmd() >= kFirstGameCommand) {
      listener.OnReceiveGamePackage(pipe_id, package);
    } else {
      listener.OnReceivePlatformPackage(pipe_id, package);
    }
  });
}

void NamedPipeMgr::OnAnswer(uint32_t pipe_id, const GameMessage& answer) {
  // Answers on other pipes, such as those to a server the game has started, are dropped here: they
  // aren't replies of the platform.
  if (IsOwnGamePipe(pipe_id)) CsProtocolAdaptor::Instance().OnPlatformReply(answer);
}

void NamedPipeMgr::OnNoMoreAnswers(uint32_t pipe_id) {
  if (IsOwnGamePipe(pipe_id)) CsProtocolAdaptor::Instance().EndRequests();
}

}  // namespace pelmo
