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
  /// The answer to the request of that tag.
  virtual void OnOrvaCsProtocolQueryTaskReponse(uint32_t tag, const std::string& data,
                                                uint32_t result) = 0;
  /// A request that a game sent here over that pipe. `user_data` goes back with the answer.
  virtual void OnGameMessage(const std::string& method, const std::string& data,
                             const std::vector<std::string>& heads, OrvaGameID game_id,
                             const std::string& user_data, uint32_t pipe_id) = 0;
  /// The way has ended: whoever waits for an answer hears that none comes.
  virtual void EndRequests() = 0;
  /// Whoever has asked over that pipe has gone. The next one there may use the same `user_data`.
  virtual void ForgetRequests(uint32_t pipe_id) = 0;
};

class CsProtocolAdaptor {
 public:
  static CsProtocolAdaptor& Instance();

  /// Once the side of this process is known: from then on calls can go this way.
  void Initialize();
  /// Until the next `Initialize` no call goes this way.
  void Uninitialize();

  // Nothing happens before `Initialize`.
  void OnOrvaCsProtocolQueryTaskReponse(uint32_t tag, const std::string& data, uint32_t result);
  void OnPlatformReply(const GameMessage& package);
  void OnGameRequest(uint32_t pipe_id, const GameMessage& package);
  void EndRequests();
  void ForgetRequests(uint32_t pipe_id);

 private:
  Guarded<std::shared_ptr<IOrvaCsProtocolAdaptor>> adaptor_;
};

}  // namespace pelmo
