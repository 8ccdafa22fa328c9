// Sends a call to the platform's servers through the platform client instead of over HTTP.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace pelmo {

struct CsProtocolReply {
  uint32_t tag = 0;
  int32_t result = 0;  // 0: `data` is the reply's body as the server sent it
  std::string data;
};

/// Whoever has a way to the platform client.
class ICsProtocolMessage {
 public:
  using Completion = std::function<void(const CsProtocolReply* reply)>;

  virtual ~ICsProtocolMessage() = default;

  /// Answers the request's tag, 0 at once when there is no way for it. `completion` is called with
  /// each answer, on any thread, perhaps before this returns; with null when none can come any
  /// more.
  virtual uint32_t SendRequest(const std::string& method, const std::string& body,
                               const std::vector<std::string>& headers, Completion completion) = 0;
  /// From then on the completion is forgotten.
  virtual void RemoveRequest(uint32_t tag) = 0;
};

namespace CsProtocolManager {

enum Result : int32_t { kDone = 0, kNotTaken = 1, kNoReply = 2, kEmptyReply = 3 };

struct Outcome {
  int32_t result = kNotTaken;  // one of those above, or the client's own error: any number
  bool is_dealt_with = false;  // by the client, be it in vain
};

/// Waits for the reply, which ends early when the library stops. Without a way to the client
/// nothing is taken.
Outcome Invoke(const std::string& method, const std::vector<std::string>& headers,
               const std::string& body, std::string* reply, std::chrono::seconds limit);

}  // namespace CsProtocolManager
}  // namespace pelmo
