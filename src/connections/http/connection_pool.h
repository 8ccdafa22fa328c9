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
  /// Hold on to it while you borrow from it: it may be replaced meanwhile.
  static std::shared_ptr<ConnectionPool> Current();

  /// Those that were used last, or a new handle without any. Empty when libcurl refuses one.
  Connections Take();
  void Keep(Connections connections);

 private:
  friend void CloseKeptConnections();

  const uint32_t process_ = platform::CurrentProcessId();
  Guarded<std::vector<Connections>> kept_;
};

/// For when the way to the servers changes or ends: no transfer that begins from here on uses a
/// connection from before.
void CloseKeptConnections();

}  // namespace pelmo
