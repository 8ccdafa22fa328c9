/*
 * Checks which addresses a redirect may lead to when the secrets are meant for "orva.test". The
 * table asks a new guard about the first address and then about the target; a second test follows
 * one guard through a longer chain.
 */
#include "http/redirect_guard.h"

#include <gtest/gtest.h>

namespace pelmo {
namespace {

TEST(RedirectGuard, KeepsToTheHostAndBelowIt) {
  // Rows that look alike differ in the parsed host: in "orva.test@other" the part before the "@"
  // is a user name, so the host is "other". Below an IP address there are no subdomains, hence the
  // refusal of "x.127.0.0.2".
  const struct {
    const char* from;
    const char* to;
    bool allowed;
  } cases[] = {
      {"http://orva.test/a", "http://ORVA.test:81/b", true},
      {"http://orva.test/a", "https://eu.orva.test/b", true},
      {"http://orva.test/a", "http://test/", false},
      {"http://orva.test/a", "http://otherorva.test/", false},
      {"http://orva.test/a", "http://orva.test.other/", false},
      {"http://orva.test/a", "http://orva.test@other/", false},
      {"http://orva.test/a", "http://other/orva.test", false},
      {"http://orva.test/a", "no address", false},
      {"https://orva.test/a", "http://orva.test/a", false},
      {"https://orva.test/a", "https://orva.test/b", true},
      {"http://127.0.0.2/a", "http://127.0.0.2/b", true},  // stands for the host
      {"http://127.0.0.2/a", "https://orva.test/a", true},
      {"http://127.0.0.2/a", "http://127.0.0.3/a", false},
      {"http://127.0.0.2/a", "http://x.127.0.0.2/a", false},
      {"http://[::1]/a", "http://[::1]/b", true},
      {"http://[::1]/a", "http://[::2]/b", false},
  };
  for (const auto& [from, to, allowed] : cases) {
    RedirectGuard guard(from, "orva.test");
    // The first request passes through the guard too, and this call is what tells it whether the
    // chain began with https.
    EXPECT_TRUE(guard.Allows(from)) << from;
    EXPECT_EQ(guard.Allows(to), allowed) << from << " to " << to;
  }
}

TEST(RedirectGuard, RemembersThatTheChainWasSecure) {
  RedirectGuard guard("http://orva.test/", "orva.test");
  EXPECT_TRUE(guard.Allows("http://orva.test/"));
  EXPECT_TRUE(guard.Allows("https://orva.test/"));
  // The same address was allowed two calls earlier; only the https step between them makes the
  // difference.
  EXPECT_FALSE(guard.Allows("http://orva.test/"));
}

}  // namespace
}  // namespace pelmo
