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

/// A connection to the platform's client that can carry calls.
class ICsProtocolMessage {
 public:
  using Completion = std::function<void(const CsProtocolReply* reply)>;

  virtual ~ICsProtocolMessage() = default;

  /// Answers the request's tag, or 0 when it can't be sent. `completion` is called with each
  /// answer, on any thread, perhaps before this returns; with null when no answer can come any
  /// more.
  virtual uint32_t SendRequest(const std::string& method, const std::string& body,
                               const std::vector<std::string>& headers, Completion completion) = 0;
  /// Forgets the request. Its completion is not called any more.
  virtual void RemoveRequest(uint32_t tag) = 0;
};

namespace CsProtocolManager {

enum Result : int32_t { kDone = 0, kNotTaken = 1, kNoReply = 2, kEmptyReply = 3 };

struct Outcome {
  int32_t result = kNotTaken;  // one of those above, or the client's own error: any number
  bool is_dealt_with = false;  // the client has handled the call, successfully or not
};

/// Sends a call through the client and waits for the reply, or until the library stops. Without a
/// connection to the client the result is `kNotTaken`.
Outcome Invoke(const std::string& method, const std::vector<std::string>& headers,
               const std::string& body, std::string* reply, std::chrono::seconds limit);

}  // namespace CsProtocolManager
}  // namespace pelmo
