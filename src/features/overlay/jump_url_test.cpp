/*
 * Checks which addresses get the sign-in parameters and which hosts count as part of a domain. The
 * values come from shared objects that the first test fills, so its steps depend on their order.
 */
#include "overlay/jump_url.h"

#include <gtest/gtest.h>

#include "core/common_info.h"
#include "core/platform_info.h"
#include "orva/login_account_mgr.h"

namespace pelmo {
namespace {

TEST(JumpUrl, SignsThePlayerInOnThePlatformsPages) {
  CommonInfo& common = CommonInfo::Instance();
  common.SetLongValue(LongKey::kAccount, 5);
  common.SetStringValue(TextKey::kWebTicket, "T");
  common.SetStringValue(TextKey::kBusinessTicket, "B");
  OrvaPlatformInfo::Instance().SetPlatformEnvironmentType(2);
  // The login type has not been set yet, which gives user type -1. In this table only the shop
  // host gets the business ticket.
  const std::pair<std::string, std::string> cases[] = {
      {"https://shop.orva.test/a",
       "?hvb_id=5&hvb_ticket=T&hvb_biz_ticket=B&hvb_env=test&hvb_user_type=-1&clienttype=cross"
       "&language=zh_CN"},
      {"http://www.pelmo.test:8080/?a=1",
       "&hvb_id=5&hvb_ticket=T&hvb_env=test&hvb_user_type=-1&clienttype=cross&language=zh_CN"},
      {"http://elsewhere.test/", ""},
      {"", ""}};
  for (const auto& [url, identity] : cases) EXPECT_EQ(GetJumpUrl(1, url), url + identity);

  OrvaPlatformInfo::Instance().SetPlatformEnvironmentType(1);
  OrvaLoginAccountMgr::Instance().SetLoginAccountType(3);
  EXPECT_EQ(
      GetJumpUrl(1, "http://orva.test"),
      "http://orva.test?hvb_id=5&hvb_ticket=T&hvb_user_type=2&clienttype=cross&language=zh_CN");
}

TEST(JumpUrl, GivesNoTicketToAnybodyElse) {
  // Each address contains orva.test, but a browser would go elsewhere or the form is not accepted:
  // the name is part of another host, or stands in the path, query, fragment or user part, or the
  // scheme or slashes are wrong.
  for (const char* url :
       {"http://evil.test/orva.test", "http://evil.test/?orva.test", "http://evil.test#.orva.test",
        "http://notorva.test/", "http://orva.test.evil.test/", "http://orva.test:80@evil.test/",
        "http://orva.test@evil.test/", "http://evil.test\\.orva.test/", "javascript://orva.test/",
        "http:/orva.test", "http://evil.test%2f.orva.test/", "orva.test"}) {
    EXPECT_FALSE(IsInDomain(url, "orva.test")) << url;
  }
  EXPECT_TRUE(IsInDomain("HTTPS://WWW.ORVA.TEST?x", "orva.test"));
  EXPECT_FALSE(IsInDomain("http://orva.test/", ""));
}

}  // namespace
}  // namespace pelmo
