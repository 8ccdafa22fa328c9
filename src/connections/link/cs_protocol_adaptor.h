// Carries calls to the platform's servers between a game and the platform's process, which makes
// them for the game.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/guarded.h"
#include "link/game_pipe.h"
#include "orva/id.h"
#include "service/cs_protocol.h"

namespace pelmo {

class IOrvaCsProtocolAdaptor : public ICsProtocolMessage {
 public:
  /// Takes the answer to the request with this tag.
  virtual void OnOrvaCsProtocolQueryTaskReponse(uint32_t tag, const std::string& data,
                                                uint32_t result) = 0;
  /// Takes a request that a game sent to this process. `user_data` is sent back with the answer.
  virtual void OnGameMessage(const std::string& method, const std::string& data,
                             const std::vector<std::string>& heads, OrvaGameID game_id,
                             const std::string& user_data, uint32_t pipe_id) = 0;
  /// Called when the connection has ended: all requests without an answer fail.
  virtual void EndRequests() = 0;
  /// Called when the process at the other end of a pipe has gone. Its requests are dropped, since
  /// the next process there may use the same `user_data`.
  virtual void ForgetRequests(uint32_t pipe_id) = 0;
};

class CsProtocolAdaptor {
 public:
  static CsProtocolAdaptor& Instance();

  /// Called once it is known whether this process is a game or the platform's own. From then on
  /// calls can be relayed.
  void Initialize();
  /// Ends the relaying of calls until the next `Initialize`.
  void Uninitialize();

  // These do nothing before `Initialize`.
  void OnOrvaCsProtocolQueryTaskReponse(uint32_t tag, const std::string& data, uint32_t result);
  void OnPlatformReply(const GameMessage& package);
  void OnGameRequest(uint32_t pipe_id, const GameMessage& package);
  void EndRequests();
  void ForgetRequests(uint32_t pipe_id);

 private:
  Guarded<std::shared_ptr<IOrvaCsProtocolAdaptor>> adaptor_;
};

}  // namespace pelmo
