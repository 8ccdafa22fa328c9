// Downloads of dedicated servers. A server asks its game, and the game asks the platform. This
// class remembers which server has asked, and sends the platform's answers there.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>

#include "link/game_pipe.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {

/// All operations are called on the host's thread.
class ServerDownloads {
 public:
  /// Whether the request is permitted: a server must not end the download of another one. The
  /// platform can't check that, since it sees all of them as downloads of the game.
  bool MayAsk(uint32_t channel_id, const GameMessage& request) const;
  /// Remembers a server's request that has been sent to the platform.
  void Remember(uint32_t channel_id, const GameMessage& request);
  /// Tells the server, or whoever else is at the other end of the pipe, that its request has
  /// failed.
  static void Refuse(uint32_t channel_id, const GameMessage& request);

  /// Hands an answer on to its server. Packages that are not for servers are ignored.
  void OnPlatformPackage(const GameMessage& package);
  /// Called when the platform has gone: all downloads of servers fail.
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

  /// The request's command and `uuid`. Two servers may choose the same `uuid`; the platform then
  /// answers them in the order of their requests.
  using RequestKey = std::pair<int, std::string>;

  void OnAnswer(const RequestKey& key, const GameMessage& answer);
  void OnNotice(uint32_t task_id, const GameMessage& notice) const;

  std::multimap<RequestKey, Request> requests_;  // those that have no answer yet
  std::map<uint32_t, Task> tasks_;
};

}  // namespace pelmo
