// All game-platform pipes of this process, by their identifiers.
//
// The platform's pipe of a game is the game's number and 1,500,000,000; that of a process is its
// number and the same. To send to a game is to send to all of its processes. Identifiers above
// 1,600,000,000 are pipes of their own.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "link/game_pipe.h"
#include "orva/id.h"

namespace pelmo {

inline constexpr uint32_t kFirstGamePipe = 1'500'000'000;
inline constexpr uint32_t kLastGamePipe = 1'600'000'000;

/// All are called on the host's thread, in the order in which things happened, with no lock held.
class INamedPipeListener {
 public:
  virtual ~INamedPipeListener() = default;
  virtual void OnReceivePlatformPackage(uint32_t /*pipe_id*/, const GameMessage& /*package*/) {}
  virtual void OnReceiveGamePackage(uint32_t /*pipe_id*/, const GameMessage& /*package*/) {}
  /// The pipe has just connected.
  virtual void Update(uint32_t /*pipe_id*/) {}
  /// The pipe had connected, and its partner has gone.
  virtual void OnPipeEnded(uint32_t /*pipe_id*/) {}
};

class NamedPipeMgr {
 public:
  static NamedPipeMgr& Instance();

  /// True also for a pipe that is there already, or has been.
  bool AddPipe(uint32_t pipe_id, PipeRole role = PipeRole::kHost);
  /// The same, but a pipe whose partner has gone makes room for a new one.
  bool ReopenPipe(uint32_t pipe_id, PipeRole role = PipeRole::kHost);
  bool IsPipeAvailable(uint32_t pipe_id);
  /// True when a pipe has queued the package.
  bool SendPackage(uint32_t pipe_id, const GameMessage& package);
  /// What means a game, and not one pipe, goes this way: in a game to its own pipe to the platform,
  /// on the platform's side to all processes of the game.
  bool IsGameReachable(OrvaGameID game_id);
  bool SendToGame(OrvaGameID game_id, const GameMessage& package);
  /// Appends the processes of a game, as far as this process knows them.
  bool GetGameProcessId(uint64_t game_id, std::vector<uint32_t>* processes);

  void AddListener(const std::shared_ptr<INamedPipeListener>& listener);
  void RemoveListener(const std::shared_ptr<INamedPipeListener>& listener);

  /// The pipe over which this process reaches the platform; 0 in a game.
  void SetOwnPipeId(uint32_t pipe_id);
  uint32_t GetOwnPipeId() const;

  /// Closes all pipes for good.
  void Stop();

 private:
  using Pipe = std::shared_ptr<OrvaNamedPipe>;

  Pipe Find(uint32_t pipe_id) const;
  bool IsOneAvailable(uint32_t pipe_id) const;
  bool SendToOne(uint32_t pipe_id, const GameMessage& package) const;
  void OnPackage(uint32_t pipe_id, const GameMessage& package);
  void ForEachListener(const std::function<void(INamedPipeListener&)>& call);

  mutable std::mutex lock_;
  std::map<uint32_t, Pipe> pipes_;
  std::vector<std::weak_ptr<INamedPipeListener>> listeners_;
  uint32_t own_pipe_id_ = 0;
  bool stopped_ = false;
};

}  // namespace pelmo
