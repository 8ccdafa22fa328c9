#include "http/http_client.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "http/http_testing.h"

namespace pelmo {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

HttpClientResponse Perform(const HttpClientRequest& request, bool expected = true) {
  HttpClientResponse response;
  EXPECT_EQ(OrvaHttpClient::Instance().PerformHttpRequest(request, &response), expected);
  return response;
}

TEST(HttpClient, NumbersTheOutcome) {
  const HttpTestServer server;
  const std::string found =
      "HTTP/1.1 302 Found\r\nLocation: /page\r\nContent-Length: 0\r\nSet-Cookie: a=b\r\n\r\n";
  const struct {
    std::string reply;
    bool follow_redirects;
    int code;
  } cases[] = {
      {"HTTP/1.1 200 OK\r\n\r\n", true, 0},
      {"HTTP/1.1 201 Created\r\n\r\n", true, 1'000'201},
      {"HTTP/1.1 204 No Content\r\n\r\n", true, 1'000'204},
      {"HTTP/1.1 404 Not Found\r\n\r\n", true, 1'000'404},
      {found, true, 0},
      {found, false, 0},
      {"HTTP/1.1 302 Found\r\n\r\n", true, 1'000'302},
      {"HTTP/1.1 301 Moved\r\nLocation: /page\r\n\r\n", false, 1'000'301},
  };
  for (const auto& [reply, follow_redirects, code] : cases) {
    const HttpClientResponse response = Perform({.type = HttpClientRequest::kGet,
                                                 .url = server.Saying(reply),
                                                 .follow_redirects = follow_redirects});
    EXPECT_EQ(response.code, code) << reply;
    EXPECT_EQ(response.headers.front(), reply.substr(0, reply.find('\n') + 1));
    if (reply != found) continue;
    EXPECT_THAT(response.headers, Contains("Set-Cookie: a=b\r\n"));
    EXPECT_EQ(response.body.empty(), !follow_redirects) << response.body;
  }
}

TEST(HttpClient, KeepsWhatArrivedBeforeAFailure) {
  const HttpTestServer server;
  const HttpClientResponse response =
      Perform({.type = HttpClientRequest::kGet,
               .url = server.Saying("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nabc")},
              false);
  EXPECT_EQ(response.code, 1'000'200);
  EXPECT_EQ(response.curl_code, 18);
  EXPECT_EQ(response.body, "abc");
  EXPECT_FALSE(response.IsSuccess());
}

TEST(HttpClient, SendsWhatItIsGiven) {
  const HttpTestServer server;
  HttpClientRequest request{.type = HttpClientRequest::kGet,
                            .url = server.Url("/a?b=c"),
                            .body = std::string(5000, '\0'),
                            .headers = {"X-One: 1", "X-Two: 2"},
                            .cookie = "ticket=t; b=c"};
  const auto lines = AllOf(HasSubstr("\r\nX-One: 1\r\nX-Two: 2\r\n"),
                           HasSubstr("\r\nCookie: ticket=t; b=c\r\n"), Not(HasSubstr("Expect")));
  EXPECT_THAT(Perform(request).body, AllOf(StartsWith("GET /a?b=c HTTP/1.1\r\n"), lines));

  request.type = HttpClientRequest::kPost;
  EXPECT_THAT(Perform(request).body, AllOf(StartsWith("POST /a?b=c HTTP/1.1\r\n"), lines,
                                           testing::EndsWith("\r\n\r\n" + request.body)));
  request.body.clear();
  EXPECT_THAT(Perform(request).body, HasSubstr("\r\nContent-Length: 0\r\n"));
}

TEST(HttpClient, RefusesWhatIsNoRequest) {
  EXPECT_EQ(Perform({.url = "http://127.0.0.1/"}, false).code, -1);
  EXPECT_EQ(Perform({.type = HttpClientRequest::kGet}, false).code, -1);
}

}  // namespace
}  // namespace pelmo
