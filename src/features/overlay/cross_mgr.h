// Connects the platform's program to the overlay, the program that shows pages and notices above
// games.
//
// There is a channel for each process of a game, and a package for a game is sent to all of them.
// The channel of process P has the number 1,700,000,000 + P. Browsers name a game's channel
// instead, which is 1,700,000,000 + the low 32 bits of the game's identifier. Games with a larger
// identifier have no overlay.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "link/game_pipe.h"
#include "orva/id.h"
#include "overlay/package.h"

namespace pelmo {

namespace bus {
class CKP_Proxy;
}

inline constexpr uint32_t kFirstOverlayChannel = 1'700'000'000;

constexpr uint32_t OverlayChannelOf(OrvaGameID game_id) {
  return static_cast<uint32_t>(game_id) + kFirstOverlayChannel;
}

/// May be called on any thread.
class OrvaCrossMgr {
 public:
  static OrvaCrossMgr& Instance();

  bool IsChannelAvailable(uint32_t game_channel) const;
  /// True when the request is on its way to the overlay.
  bool ForwardPackageSendFromGame(uint32_t game_channel, const GameMessage* envelope);
  /// The processes of a game that have a channel; all of them when none has one.
  bool GetGameProcessId(OrvaGameID game_id, std::vector<uint32_t>* processes) const;

  // Channels
  bool AddChannel(uint32_t process);
  /// Closes a channel, and drops the packages that wait in it.
  void RemoveChannel(uint32_t process);
  void RemoveAllChannels();
  /// Calls `take` with each answer that has come from the overlay.
  void Receive(const std::function<void(std::string_view answer)>& take);

 private:
  OrvaCrossMgr() = default;

  bool SendToProcesses(const std::vector<uint32_t>& processes, const OverlayPackage& package);
  bool SendToChannel(uint32_t channel_id, const OverlayPackage& package);
  static bool RemoveMlaneFile(uint32_t channel_id);

  mutable std::mutex lock_;
  std::map<uint32_t, std::unique_ptr<bus::CKP_Proxy>> channels_;
  std::string buffer_;  // large enough for any answer
};

}  // namespace pelmo
