// Downloads of dedicated servers. A server asks its game, the game asks the platform; from here all
// answers find their way back.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>

#include "link/game_pipe.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {

/// On the host's thread.
class ServerDownloads {
 public:
  /// Nobody may end another server's download. For the platform they are all this game's.
  bool MayAsk(uint32_t channel_id, const GameMessage& request) const;
  /// A server's request is on its way to the platform.
  void Remember(uint32_t channel_id, const GameMessage& request);
  /// It could not go there.
  static void Refuse(uint32_t channel_id, const GameMessage& request);

  /// What the platform says to others is passed over.
  void OnPlatformPackage(const GameMessage& package);
  /// The platform has gone, and nothing will come of all this any more.
  void OnPlatformGone();
  void OnServerGone(uint32_t channel_id);

 private:
  struct Request {
    uint32_t channel_id = 0;
    GameMessage package;
  };
  struct Task {
    uint32_t channel_id = 0;
    ::orva::orva_game_protocol::OrvaDownloadStartResponse start;
  };

  /// The request's command and `uuid`. Servers may choose the same; answers keep the order.
  using RequestKey = std::pair<int, std::string>;

  void OnAnswer(const RequestKey& key, const GameMessage& answer);
  void OnNotice(uint32_t task_id, const GameMessage& notice) const;

  std::multimap<RequestKey, Request> requests_;  // without an answer yet
  std::map<uint32_t, Task> tasks_;
};

}  // namespace pelmo
