// Keeps secrets that are meant for one host from following redirects to others.
#pragma once

#include <array>
#include <string>

namespace pelmo {

class RedirectGuard {
 public:
  /// For a request to `url` whose secrets are for `host`. The secrets may go to both, since `url`
  /// may hold an IP address in place of the host's name.
  RedirectGuard(const std::string& url, const std::string& host);

  /// Whether the redirect may be followed to `url`: its host must be one of the two or below one of
  /// them, and once the chain has used https it must stay with https.
  bool Allows(const std::string& url);

 private:
  const std::array<std::string, 2> home_;
  bool secure_ = false;
};

}  // namespace pelmo
