#include <gtest/gtest.h>

#include "service/service_invoke.h"

namespace pelmo {
namespace {

TEST(ServiceSetup, KeepsTheFirstEndpoint) {
  ServiceInvoke::ServiceUninit();  // nothing to end yet
  ServiceInvoke::ServiceInit("first.test", 8080, "https");
  ServiceInvoke::ServiceUninit();
  ServiceInvoke::ServiceInit("second.test", 80, "http");
  EXPECT_EQ(ServiceInvoke::GetServiceHost(), "first.test");
  EXPECT_EQ(ServiceInvoke::GetServicePort(), 8080);
  EXPECT_EQ(ServiceInvoke::GetServiceScheme(), "https");
}

TEST(ServiceSetup, FindsTheServersErrorNumber) {
  constexpr uint32_t kUntouched = 99;
  const struct {
    const char* json;
    bool found;
    uint32_t code;
  } cases[] = {
      {R"({"error_code": 0})", true, 0},
      {R"({"error_code": 2010001, "achievement_result": {"error_code": 5}})", true, 2010001},
      {R"({"achievement_meta_rsp": {"error_code": 0}, "achievement_rsp": {"error_code": 5},
           "stats_rsp": {"error_code": 6}})",
       true, 5},
      {R"({"achievement_meta_rsp": {}, "stats_rsp": {"error_code": 6}})", true, 6},
      {R"({"achievement_result": {"error_code": 0}})", true, 0},
      {R"({"achievement_result": 5, "stats_result": []})", false, kUntouched},
      {R"({"stats_rsp": {"error_code": 6}})", false, kUntouched},
      {R"({"error_code": -1})", false, kUntouched},
      {R"({"error_code": "5"})", false, kUntouched},
      {R"({"error_code": 4294967296})", false, kUntouched},
      {"{}", false, kUntouched},
      {"[]", false, kUntouched},
      {"{", false, kUntouched},
      {"", false, kUntouched},
  };
  for (const auto& [json, found, expected] : cases) {
    uint32_t code = kUntouched;
    EXPECT_EQ(ServiceInvoke::ParseServerErrorCode(json, &code), found) << json;
    EXPECT_EQ(code, expected) << json;
  }
}

}  // namespace
}  // namespace pelmo
