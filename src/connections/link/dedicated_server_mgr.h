// Prepares what a game's dedicated server needs before the game starts it: a block of memory that
// tells the server where the platform's library is, a pipe, and the first message on that pipe.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

#include "link/named_pipe_mgr.h"
#include "link/server_downloads.h"
#include "orva/id.h"
#include "orva/result.h"
#include "platform/named_memory.h"
#include "tasks/timer.h"

namespace pelmo {

class OrvaDedicatedServerMgr final : public INamedPipeListener,
                                     public std::enable_shared_from_this<OrvaDedicatedServerMgr> {
 public:
  static OrvaDedicatedServerMgr& Instance();

  /// Begins to listen to the pipes.
  bool Initialize();

  /// `parameters` receives the switches to start the server with, also when the rest fails.
  OrvaResult GetLaunchDedicatedServerParam(OrvaGameID game_id, OrvaBaseString* parameters);

  /// Gives up servers that should have connected by `now`, a time of `TickCount`. The library calls
  /// this every minute.
  void ForgetLateServers(uint64_t now);

  void OnReceiveGamePackage(uint32_t pipe_id, const GameMessage& package) override;
  void OnReceivePlatformPackage(uint32_t pipe_id, const GameMessage& package) override;
  void Update(uint32_t pipe_id) override;
  void OnPipeEnded(uint32_t pipe_id) override;

 private:
  struct LaunchGameInfo {
    OrvaGameID game_id = 0;
    uint64_t made = 0;
    std::unique_ptr<platform::NamedMemory> start_block;
    bool info_sent = false;
    bool launched = false;
  };

  OrvaDedicatedServerMgr() = default;
  bool LaunchGameServer(uint32_t channel_id, OrvaGameID game_id);
  void Forget(uint32_t channel_id);
  bool SendGameInitializeInfo(uint32_t channel_id, OrvaGameID game_id);
  void ReceiveGameServerInitializeResult(uint32_t pipe_id, const GameMessage& package);
  void ForwardDownloadRequest(uint32_t channel_id, const GameMessage& request);
  static bool ForwardPackageSendToPlatform(const GameMessage& package);

  std::mutex lock_;
  bool initialized_ = false;
  uint32_t launches_ = 0;
  std::map<uint32_t, LaunchGameInfo> launch_games_;  // by channel
  ServerDownloads downloads_;
  base_timer minute_;
};

}  // namespace pelmo
