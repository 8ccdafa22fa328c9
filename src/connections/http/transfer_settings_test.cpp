/*
 * Checks that the need for a proxy is remembered by scheme, host and port together, and not by
 * path.
 */
#include "http/transfer_settings.h"

#include <gtest/gtest.h>

#include <utility>

namespace pelmo {
namespace {

TEST(TransferSettings, RememberPerServerWhetherAProxyIsNeeded) {
  EXPECT_FALSE(IsNeedProxy("https://host:8443/a"));
  SetNeedProxy("https://host:8443/a?from=http://elsewhere/", true);
  // The address inside the query must not gain an entry of its own. The last case has no path, and
  // still finds the same server.
  const std::pair<const char*, bool> cases[] = {{"https://host:8443/other/path", true},
                                                {"https://host/a", false},
                                                {"http://host:8443/a", false},
                                                {"http://elsewhere/", false},
                                                {"https://host:8443", true}};
  for (auto [url, needed] : cases) EXPECT_EQ(IsNeedProxy(url), needed) << url;
}

}  // namespace
}  // namespace pelmo
