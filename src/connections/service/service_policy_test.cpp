#include "service/service_policy.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/common.h"
#include "platform/process_testing.h"

namespace pelmo {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

constexpr const char* kPolicy = R"({"tunnel_policy": [
  {"domain": "a.test", "isp": "dx", "ip_list": "2,,1,2,"},
  {"domain": "a.test", "isp": "lt", "ip_list": "3"},
  {"domain": "a.test", "isp": "cap", "ip_list": "4"},
  {"domain": "a.test", "isp": 7, "ip_list": "5", "data_name": "seven"},
  {"domain": "a.test", "isp": "0x8", "ip_list": "6"},
  {"domain": "a.test", "isp": "0", "ip_list": "7"},
  {"domain": "b.test", "isp": "any", "ip_list": "8"},
  {"domain": "b.test", "isp": "yd", "ip_list": "9"},
  {"domain": "a.test", "isp": "dx", "ip_list": ""},
  {"domain": ["a.test"], "isp": "dx", "ip_list": "bad"}, {"isp": "dx"}, 5, null]})";

std::vector<std::string> Addresses(ServicePolicy& policy, const std::string& domain) {
  std::vector<std::string> addresses;
  const bool found = policy.GetDomainIpList(domain, &addresses);
  EXPECT_EQ(found, !addresses.empty());
  return addresses;
}

TEST(ServicePolicy, ChoosesByTheClientsCarrier) {
  ServicePolicy policy("");
  policy.SetPolicy(kPolicy);
  policy.SetPolicy(kPolicy);  // the platform says it with each greeting
  policy.SetPolicy("{");
  policy.SetPolicy("[]");
  policy.SetPolicy(R"({"tunnel_policy": 1, "client_ip_info": []})");
  EXPECT_THAT(Addresses(policy, "a.test"), UnorderedElementsAre("1", "2", "3", "4", "5", "6", "7"));
  EXPECT_TRUE(Addresses(policy, "c.test").empty());

  const struct {
    const char* isp;
    std::vector<std::string> a, b;
  } cases[] = {
      {"1", {"1", "2"}, {"8"}}, {"4", {"3"}, {"8"}},     {"7", {"5"}, {"8"}},
      {"8", {"6"}, {"8"}},      {"256", {}, {"8", "9"}}, {"2", {"4", "7"}, {"8"}},  // nobody's
  };
  for (const auto& [isp, a, b] : cases) {
    policy.SetPolicy(std::string(R"({"client_ip_info": {"isp": )") + isp + "}}");
    EXPECT_THAT(Addresses(policy, "a.test"), testing::UnorderedElementsAreArray(a)) << isp;
    EXPECT_THAT(Addresses(policy, "b.test"), testing::UnorderedElementsAreArray(b)) << isp;
  }
}

TEST(ServicePolicy, KnowsTheClientsPlace) {
  ServicePolicy policy("");
  policy.SetPolicy(R"({"client_ip_info": {"client_isp": "Some", "location": "Here", "isp": "x"}})");
  policy.SetPolicy(R"({"client_ip_info": {"client_isp": 5, "client_ip": "1.2.3.4"}})");
  EXPECT_EQ(policy.GetClientIsp(), "Some");
  EXPECT_EQ(policy.GetLocation(), "Here");
}

TEST(ServicePolicy, StartsAnywhereInTheList) {
  ServicePolicy policy("");
  policy.SetPolicy(
      R"({"tunnel_policy": [{"domain": "a.test", "isp": "any", "ip_list": "3,1,2"}]})");
  std::set<std::vector<std::string>> orders;
  for (int i = 0; i < 1000; ++i) orders.insert(Addresses(policy, "a.test"));
  EXPECT_THAT(orders, ElementsAre(ElementsAre("1", "2", "3"), ElementsAre("2", "3", "1"),
                                  ElementsAre("3", "1", "2")));
}

TEST(ServicePolicy, RemembersAddressesInItsFile) {
  const platform::TestFolder folder;
  const std::string file = folder / "config/orva_service.dat";
  auto is_remembered = [&](const char* domain, const std::string& policy_text) {
    ServicePolicy policy(file);
    policy.SetPolicy(policy_text);
    return policy.HasDomainIp(domain) ? policy.GetDomainIp(domain) : "";
  };
  ServicePolicy policy(file);
  policy.MarkDomainIpAvailable("a.test", "3");
  EXPECT_EQ(policy.GetDomainIp("a.test"), "3");
  EXPECT_FALSE(std::filesystem::exists(folder / "config")) << "it makes no folder";

  std::filesystem::create_directories(folder / "config");
  policy.MarkDomainIpAvailable("b.test", "8");
  EXPECT_EQ(Common::ReadFileToString(file),
            R"({"last_success_ip":[{"domain":"a.test","ip":"3"},{"domain":"b.test","ip":"8"}]})");
  EXPECT_EQ(is_remembered("a.test", kPolicy), "3");
  EXPECT_EQ(is_remembered("a.test", "{}"), "") << "the policy lists it no more";

  policy.MarkDomainIpUnavailable("a.test", "4");
  policy.MarkDomainIpUnavailable("b.test", "8");
  EXPECT_EQ(Common::ReadFileToString(file), R"({"last_success_ip":null})");
  EXPECT_EQ(is_remembered("b.test", kPolicy), "");
  for (const char* text :
       {"", "{", "[]", R"({"last_success_ip":[5,{"domain":"a.test","ip":3}]})"}) {
    platform::ReplaceFile(file, text);
    EXPECT_EQ(is_remembered("a.test", kPolicy), "") << text;
  }
}

}  // namespace
}  // namespace pelmo
