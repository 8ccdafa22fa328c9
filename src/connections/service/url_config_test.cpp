#include "service/url_config.h"

#include <gtest/gtest.h>

namespace pelmo {
namespace {

TEST(UrlConfig, KnowsWhatIsSet) {
  OrvaURLConfig& config = OrvaURLConfig::Instance();
  OrvaBaseString url("old");
  EXPECT_EQ(config.GetConfiguredURL(51, &url), kErrorInvalidParam);
  EXPECT_EQ(url, "old");

  config.SetConfiguredURL(51, "https://a.test/wish");
  EXPECT_EQ(config.GetConfiguredURL(51, &url), kSuccess);
  EXPECT_EQ(url, "https://a.test/wish");
  EXPECT_EQ(config.GetConfiguredURL(51, nullptr), kErrorInvalidParam);

  config.SetConfiguredURL(51, "");
  EXPECT_EQ(config.GetConfiguredURL(51, &url), kErrorInvalidParam);
}

}  // namespace
}  // namespace pelmo
