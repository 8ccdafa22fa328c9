// Finds out which proxies the machine uses for an address. That may take seconds, so a thread of
// its own does it, one address after the other, and each answer is kept.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "platform/process.h"
#include "platform/thread.h"
#include "tasks/stop.h"

namespace pelmo {

/// The result of automatic discovery: proxies with ";" between them, or the system's error.
struct ProxyDiscovery {
  uint32_t error = 0;
  std::string proxies;
};

/// The functions that ask the machine; tests replace them.
struct ProxySystem {
  std::function<std::optional<platform::ProxyConfig>()> read_config = platform::ReadProxyConfig;
  /// Runs the script at `script_url`, or searches the network for one when that is empty. Linux has
  /// no such function, so this stays empty outside of tests.
  std::function<ProxyDiscovery(const std::string& url, const std::string& script_url)> discover;
};

class OrvaProxyHelper {
 public:
  static OrvaProxyHelper& Instance();

  explicit OrvaProxyHelper(ProxySystem system = {});
  ~OrvaProxyHelper();

  /// The proxies to try in turn, "DIRECT" as the last one; none when the address needs none. False,
  /// and the list stays, when there is no answer within ten seconds.
  bool GetProxyForUrl(const std::string& url, std::vector<std::string>* proxies);

 private:
  void ProxyResolveLoop();
  std::vector<std::string> GetProxyForUrlImpl(const std::string& url) const;
  std::string FindProxies(const std::string& url) const;

  const ProxySystem system_;
  std::mutex lock_;
  std::condition_variable_any changed_;
  std::deque<std::string> pending_;
  std::map<std::string, std::vector<std::string>> answers_;
  std::stop_source stop_;
  std::stop_callback<std::function<void()>> library_stop_;
  platform::Thread resolver_;
};

}  // namespace pelmo
