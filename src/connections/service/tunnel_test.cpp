#include "service/tunnel.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "http/http_testing.h"
#include "service/service_policy.h"

namespace pelmo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

constexpr int kSeconds = 5;

/// "orva.test" resolves to nothing: only addresses of the policy lead to it.
class TunnelTest : public testing::Test {
 protected:
  void SetUp() override {
    tunnel_.SetHost("orva.test");
    tunnel_.SetPort(static_cast<uint16_t>(std::stoi(server_.port())));
    tunnel_.SetPath("/page");
    tunnel_.SetMethod("POST");
    tunnel_.SetHeaders({"X-One:1"});
  }

  void SetAddresses(const std::string& addresses) {
    ServicePolicy::Instance().SetPolicy(fmt::format(
        R"({{"tunnel_policy":[{{"domain":"orva.test","isp":"any","ip_list":"{}"}}]}})", addresses));
  }

  /// Sends a request, and answers the outcome of each transfer.
  std::vector<std::string> Request(bool succeeds) {
    InvokeResult result;
    EXPECT_EQ(tunnel_.Request("body", &response_, &result, kSeconds), succeeds);
    EXPECT_EQ(result.attempt_count, result.attempts.size());
    EXPECT_THAT(result.attempts.back(),
                testing::EndsWith(fmt::format("*{}*{}", result.curl_code, result.http_status)));
    return result.attempts;
  }

  const HttpTestServer server_{"127.0.0.1 127.0.0.4 127.0.0.5"};
  HttpTunnel tunnel_;
  std::string response_;
};

TEST_F(TunnelTest, TriesAddressesUntilOneAnswersAndRemembersIt) {
  SetAddresses("127.0.0.4");
  EXPECT_THAT(Request(true), ElementsAre("orva.test*6*0", "127.0.0.4*0*200"));
  EXPECT_THAT(response_, testing::StartsWith("POST /page HTTP/1.1\r\nHost: orva.test\r\n"));
  EXPECT_THAT(response_, testing::EndsWith("\r\n\r\nbody"));
  EXPECT_THAT(response_, HasSubstr("\r\nX-One:1\r\n"));
  EXPECT_THAT(response_, Not(HasSubstr("Expect")));

  EXPECT_THAT(Request(true), ElementsAre("127.0.0.4*0*200"));
  EXPECT_EQ(response_.find("Host:"), response_.rfind("Host:"));

  ServicePolicy::Instance().MarkDomainIpAvailable("orva.test", "127.0.0.9");
  EXPECT_THAT(Request(true), ElementsAre("127.0.0.9*7*0", "orva.test*6*0", "127.0.0.4*0*200"));
}

TEST_F(TunnelTest, GivesUpAfterThreeTransfers) {
  SetAddresses("127.0.0.8,127.0.0.9,127.0.0.10");
  ServicePolicy::Instance().MarkDomainIpAvailable("orva.test", "127.0.0.9");
  const std::vector<std::string> attempts = Request(false);
  EXPECT_THAT(attempts,
              ElementsAre("127.0.0.9*7*0", "orva.test*6*0", testing::Ne("127.0.0.9*7*0")));
  EXPECT_EQ(tunnel_.GetErrorString(), "Couldn't connect to server");
  EXPECT_FALSE(ServicePolicy::Instance().HasDomainIp("orva.test"));
}

TEST_F(TunnelTest, KeepsTheHostsNameOverHttps) {
  tunnel_.SetScheme("https");
  SetAddresses("127.0.0.5");
  EXPECT_THAT(Request(true), ElementsAre("orva.test*6*0", "127.0.0.5*0*200"));
  EXPECT_THAT(response_, HasSubstr("\r\nHost: orva.test:" + server_.port() + "\r\n"));
  std::string address;
  EXPECT_TRUE(tunnel_.GetResponseHeader("x-address", &address));
  EXPECT_EQ(address, "127.0.0.5");
}

TEST_F(TunnelTest, AsksTheHostItselfFirst) {
  tunnel_.SetHost("localhost");
  tunnel_.SetMethod("GET");
  EXPECT_THAT(Request(true), ElementsAre("localhost*0*200"));
  EXPECT_THAT(response_, testing::StartsWith("GET /page"));
  EXPECT_FALSE(ServicePolicy::Instance().HasDomainIp("localhost"));
}

TEST_F(TunnelTest, TakesStatusesFrom200To399) {
  tunnel_.SetHost("localhost");
  for (const auto& [status, succeeds] : {std::pair(200, true), {399, true}, {400, false}}) {
    tunnel_.SetPath("/say?HTTP/1.1%20" + std::to_string(status) + "%20OK%0D%0A%0D%0Atext");
    EXPECT_THAT(Request(succeeds), ElementsAre(fmt::format("localhost*0*{}", status)));
    EXPECT_EQ(response_, "text");
  }
  EXPECT_EQ(tunnel_.GetErrorString(), "No error");
}

TEST_F(TunnelTest, ReadsTheHeaderOfTheLastReply) {
  tunnel_.SetHost("localhost");
  const std::string redirect = "HTTP/1.1 302 Found\r\nX-Old: 1\r\nLocation: /say?";
  const std::string reply =
      "HTTP/1.1 200 OK\r\nX-Orva-Error:  two\nx-orva-error: later\r\nX-Tight:a:b\r\n"
      "X-Empty:\r\nX-Long: " +
      std::string(600, 'x') + "\r\n\r\n";
  tunnel_.SetPath("/say?" + Common::UrlEncode(redirect + Common::UrlEncode(reply) + "\r\n\r\n"));
  Request(true);

  const std::pair<std::string, std::string> cases[] = {{"x-orva-error", " two"},
                                                       {"X-TIGHT", "a:b"},
                                                       {"X-Empty", ""},
                                                       {"X-Long", std::string(511 - 8, 'x')}};
  for (const auto& [name, expected] : cases) {
    std::string value = "old";
    EXPECT_TRUE(tunnel_.GetResponseHeader(name, &value)) << name;
    EXPECT_EQ(value, expected) << name;
  }
  std::string value = "old";
  EXPECT_FALSE(tunnel_.GetResponseHeader("X-Old", &value));
  EXPECT_FALSE(tunnel_.GetResponseHeader("HTTP/1.1 200 OK", &value));
  EXPECT_EQ(value, "old");
}

}  // namespace
}  // namespace pelmo
