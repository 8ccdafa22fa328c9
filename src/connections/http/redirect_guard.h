// Keeps secrets that are meant for one host from following redirects to others.
#pragma once

#include <array>
#include <string>

namespace pelmo {

class RedirectGuard {
 public:
  /// For a request to `url`, whose secrets are for `host`: both count as home, since the address
  /// may stand for the host.
  RedirectGuard(const std::string& url, const std::string& host);

  /// Whether the next request of the chain may go there: home or to a host below it, and over https
  /// once the chain has come to that.
  bool Allows(const std::string& url);

 private:
  const std::array<std::string, 2> home_;
  bool secure_ = false;
};

}  // namespace pelmo
