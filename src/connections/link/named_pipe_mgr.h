// All game-platform pipes of this process, by their identifiers.
//
// The platform's pipe of a game is the game's number and 1,500,000,000; that of a process is its
// number and the same. To send to a game is to send to all of its processes. Identifiers above
// 1,600,000,000 are pipes of their own.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "base/guarded.h"
#include "base/listeners.h"
#include "link/game_pipe.h"
#include "orva/id.h"

namespace pelmo {

inline constexpr uint32_t kFirstGamePipe = 1'500'000'000;
inline constexpr uint32_t kLastGamePipe = 1'600'000'000;

/// Whether it is the pipe between this game and the platform, not one to a server that the game has
/// started.
bool IsOwnGamePipe(uint32_t pipe_id);

/// The operations are called on the host's thread, in the order in which things happened, with no
/// lock held.
class INamedPipeListener {
 public:
  virtual ~INamedPipeListener() = default;
  virtual void OnReceivePlatformPackage(uint32_t /*pipe_id*/, const GameMessage& /*package*/) {}
  virtual void OnReceiveGamePackage(uint32_t /*pipe_id*/, const GameMessage& /*package*/) {}
  /// The pipe has just connected.
  virtual void Update(uint32_t /*pipe_id*/) {}
  /// The pipe's partner has gone. The pipe waits for the next one.
  virtual void OnPipeEnded(uint32_t /*pipe_id*/) {}
};

class NamedPipeMgr final : public IOrvaPipeListener {
 public:
  static NamedPipeMgr& Instance();

  /// Makes a pipe, which waits for a partner whenever it has none. True also when the pipe exists
  /// already.
  bool AddPipe(uint32_t pipe_id, PipeRole role = PipeRole::kHost);
  /// Closes the pipe. Listeners hear nothing more of it.
  void RemovePipe(uint32_t pipe_id);
  bool IsPipeAvailable(uint32_t pipe_id) const;
  /// True when a pipe has queued the package.
  bool SendPackage(uint32_t pipe_id, const GameMessage& package) const;

  /// These mean this one pipe, even when its identifier also stands for a game with several
  /// processes: so an answer goes to the process that has asked.
  bool IsOneAvailable(uint32_t pipe_id) const;
  bool SendToOne(uint32_t pipe_id, const GameMessage& package) const;

  /// These mean a game and not a certain pipe: in a game, its own pipe to the platform; in the
  /// platform's process, all processes of the game.
  bool IsGameReachable(OrvaGameID game_id) const;
  bool SendToGame(OrvaGameID game_id, const GameMessage& package) const;
  /// Appends the processes of a game, as far as this process knows them.
  bool GetGameProcessId(OrvaGameID game_id, std::vector<uint32_t>* processes) const;
  /// The processes of a game, as the platform side knows them. An empty list forgets the game.
  void SetGameProcess(OrvaGameID game_id, std::vector<uint32_t> processes);
  bool GetGameProcess(OrvaGameID game_id, std::vector<uint32_t>* processes) const;

  void AddListener(const std::shared_ptr<INamedPipeListener>& listener) {
    listeners_.Add(listener);
  }
  void RemoveListener(const std::shared_ptr<INamedPipeListener>& listener) {
    listeners_.Remove(listener);
  }

  /// The pipe over which this process reaches the platform; 0 in a game.
  void SetOwnPipeId(uint32_t pipe_id) { own_pipe_id_ = pipe_id; }
  uint32_t GetOwnPipeId() const { return own_pipe_id_; }

  /// Closes all pipes for good. No listener is called any more.
  void Stop();

 private:
  using Pipe = std::shared_ptr<OrvaNamedPipe>;

  void OnPipeConnected(uint32_t pipe_id) override;
  void OnPackage(uint32_t pipe_id, const GameMessage& package) override;
  void OnPipeDisconnected(uint32_t pipe_id) override;
  void OnAnswer(uint32_t pipe_id, const GameMessage& answer) override;
  void OnNoMoreAnswers(uint32_t pipe_id) override;

  Pipe Find(uint32_t pipe_id) const;

  mutable std::mutex lock_;
  std::map<uint32_t, Pipe> pipes_;
  bool stopped_ = false;

  Guarded<std::map<OrvaGameID, std::vector<uint32_t>>> game_processes_;
  Listeners<INamedPipeListener> listeners_;
  std::atomic<uint32_t> own_pipe_id_ = 0;
};

}  // namespace pelmo
