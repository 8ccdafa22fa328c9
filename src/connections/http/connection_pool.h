// Open connections to servers, kept for the transfers to come.
//
// libcurl keeps them in its multi handles, and no two threads may use one: so each transfer borrows
// a handle with all its connections.
#pragma once

#include <curl/curl.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "base/guarded.h"
#include "platform/process.h"

namespace pelmo {

struct CloseConnections {
  void operator()(CURLM* multi) const;
};
using Connections = std::unique_ptr<CURLM, CloseConnections>;

class ConnectionPool {
 public:
  /// The caller keeps the pool as long as it borrows from it: the current pool may be replaced
  /// meanwhile.
  static std::shared_ptr<ConnectionPool> Current();

  /// The handle that was used last, with its connections, or a new handle without any. Empty when
  /// libcurl can't make one.
  Connections Take();
  void Keep(Connections connections);

 private:
  friend void CloseKeptConnections();

  const uint32_t process_ = platform::CurrentProcessId();
  Guarded<std::vector<Connections>> kept_;
};

/// Called when the proxy or the certificate changes, and when the library stops: no transfer that
/// begins from now on uses an older connection.
void CloseKeptConnections();

}  // namespace pelmo
