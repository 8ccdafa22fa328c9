#include "link/named_pipe_mgr.h"

#include <algorithm>

#include "base/log.h"
#include "core/sdk_global.h"
#include "link/cs_protocol_adaptor.h"
#include "platform/process.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

using namespace ::orva::orva_game_protocol;

constexpr int kFirstGameCommand = 999;  // smaller ones come from the platform

}  // namespace

NamedPipeMgr& NamedPipeMgr::Instance() {
  static NamedPipeMgr& manager = *new NamedPipeMgr;
  return manager;
}

// Pipes

bool NamedPipeMgr::AddPipe(uint32_t pipe_id, PipeRole role) {
  if (pipe_id == 0) {
    ORVA_LOG(kError, "[NamedPipeMgr]AddPipe, input param is invalid");
    return false;
  }
  std::lock_guard lock(lock_);
  if (stopped_) return false;
  if (pipes_.contains(pipe_id)) {
    ORVA_LOG(kWarning, "[NamedPipeMgr]AddPipe, pipe_id[{}] had been created", pipe_id);
    return true;
  }
  OrvaNamedPipe::Owner owner{
      .on_connected =
          [=, this] { ForEachListener([=](auto& listener) { listener.Update(pipe_id); }); },
      .on_package = [=, this](const GameMessage& package) { OnPackage(pipe_id, package); },
      .on_ended =
          [=, this] { ForEachListener([=](auto& listener) { listener.OnPipeEnded(pipe_id); }); }};
  auto pipe = std::make_shared<OrvaNamedPipe>(pipe_id, role, std::move(owner));
  if (!pipe->Initialize()) {
    ORVA_LOG(kError, "[NamedPipeMgr]AddPipe, init pipe failed");
    return false;
  }
  pipes_[pipe_id] = std::move(pipe);
  ORVA_LOG(kTrace, "[NamedPipeMgr]AddPipe, add pipe[{}] success", pipe_id);
  return true;
}

bool NamedPipeMgr::ReopenPipe(uint32_t pipe_id, PipeRole role) {
  Pipe ended;  // goes without the lock
  {
    std::lock_guard lock(lock_);
    auto found = pipes_.find(pipe_id);
    if (found != pipes_.end() && found->second->HasEnded()) {
      ended = std::move(found->second);
      pipes_.erase(found);
    }
  }
  return AddPipe(pipe_id, role);
}

void NamedPipeMgr::Stop() {
  std::map<uint32_t, Pipe> pipes;
  {
    std::lock_guard lock(lock_);
    stopped_ = true;
    pipes = pipes_;
  }
  for (const auto& [pipe_id, pipe] : pipes) pipe->Finalize();
}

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

bool NamedPipeMgr::IsPipeAvailable(uint32_t pipe_id) {
  bool available = IsOneAvailable(pipe_id);
  if (pipe_id > kLastGamePipe) return available;
  std::vector<uint32_t> processes;
  if (!GetGameProcessId(pipe_id - kFirstGamePipe, &processes)) return false;
  return available || std::any_of(processes.begin(), processes.end(), [this](uint32_t process) {
           return IsOneAvailable(process + kFirstGamePipe);
         });
}

bool NamedPipeMgr::SendPackage(uint32_t pipe_id, const GameMessage& package) {
  bool sent = SendToOne(pipe_id, package);
  if (pipe_id > kLastGamePipe) return sent;
  const uint32_t game_id = pipe_id - kFirstGamePipe;
  std::vector<uint32_t> processes;
  if (!GetGameProcessId(game_id, &processes)) return false;
  for (uint32_t process : processes) {
    if (process != game_id) sent |= SendToOne(process + kFirstGamePipe, package);
  }
  return sent;
}

bool NamedPipeMgr::IsGameReachable(OrvaGameID game_id) {
  std::vector<uint32_t> processes;
  return GetGameProcessId(game_id, &processes) &&
         std::any_of(processes.begin(), processes.end(),
                     [this](uint32_t process) { return IsOneAvailable(process + kFirstGamePipe); });
}

bool NamedPipeMgr::SendToGame(OrvaGameID game_id, const GameMessage& package) {
  std::vector<uint32_t> processes;
  if (!GetGameProcessId(game_id, &processes)) return false;
  bool sent = false;
  for (uint32_t process : processes) sent |= SendToOne(process + kFirstGamePipe, package);
  return sent;
}

bool NamedPipeMgr::GetGameProcessId(uint64_t game_id, std::vector<uint32_t>* processes) {
  if (processes == nullptr) return false;
  const OrvaSDKGlobal& global = OrvaSDKGlobal::Instance();
  const uint32_t sdk_type = global.GetOrvaSDKType();
  ORVA_LOG(kTrace, "[NamedPipeMgr]GetGameProcessId, sdk_type = [{}], game_id = [{}]", sdk_type,
           game_id);
  if (sdk_type == kGameSide) {
    processes->push_back(platform::CurrentProcessId());
    return true;
  }
  return sdk_type == kPlatformSide && global.GetGameProcess(game_id, processes);
}

void NamedPipeMgr::SetOwnPipeId(uint32_t pipe_id) {
  std::lock_guard lock(lock_);
  own_pipe_id_ = pipe_id;
}

uint32_t NamedPipeMgr::GetOwnPipeId() const {
  std::lock_guard lock(lock_);
  return own_pipe_id_;
}

// Packages

void NamedPipeMgr::AddListener(const std::shared_ptr<INamedPipeListener>& listener) {
  RemoveListener(listener);
  std::lock_guard lock(lock_);
  listeners_.push_back(listener);
}

void NamedPipeMgr::RemoveListener(const std::shared_ptr<INamedPipeListener>& listener) {
  std::lock_guard lock(lock_);
  std::erase_if(listeners_,
                [&](const auto& known) { return known.expired() || known.lock() == listener; });
}

void NamedPipeMgr::ForEachListener(const std::function<void(INamedPipeListener&)>& call) {
  std::vector<std::shared_ptr<INamedPipeListener>> listeners;
  {
    std::lock_guard lock(lock_);
    for (const auto& known : listeners_) listeners.push_back(known.lock());
  }
  for (const auto& listener : listeners) {
    if (listener) call(*listener);
  }
}

void NamedPipeMgr::OnPackage(uint32_t pipe_id, const GameMessage& package) {
  if (package.cmd() == ORVA_TG_CS_PROTOCOL_REPONSE) {
    return CsProtocolAdaptor::Instance().OnPlatformReply(package);
  }
  ForEachListener([&](INamedPipeListener& listener) {
    if (package.cmd() >= kFirstGameCommand) {
      listener.OnReceiveGamePackage(pipe_id, package);
    } else {
      listener.OnReceivePlatformPackage(pipe_id, package);
    }
  });
}

}  // namespace pelmo
