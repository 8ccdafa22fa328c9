/*
 * Runs real transfers against a local test server and checks what they return, how long they take
 * and which connection they use. Many tests choose the server's reply themselves, by sending it
 * along in the request, so that broken replies and redirects can be written out in the test. Name
 * lookups end in the replacement of getaddrinfo below, which keeps the tests off the network and
 * lets one name hang. Settings, environment and kept connections belong to the whole process, so
 * the order of steps within a test matters.
 */
#include "http/transfer.h"

#include <curl/curl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <semaphore>
#include <thread>

#include "http/connection_pool.h"
#include "http/http_testing.h"
#include "http/http_text.h"
#include "http/transfer_settings.h"
#include "platform/process_testing.h"
#include "tasks/task.h"

struct addrinfo;

/// Takes the place of the system's name server in these tests: it knows no names, and never answers
/// for "silent.test".
extern "C" __attribute__((visibility("default"))) int getaddrinfo(const char* name, const char*,
                                                                  const addrinfo*, addrinfo**) {
  constexpr int kNoSuchName = -2;
  // Far longer than any limit in these tests, so a transfer to this name can end in time only by
  // leaving the lookup behind.
  if (std::string_view(name) == "silent.test") std::this_thread::sleep_for(std::chrono::hours(1));
  return kNoSuchName;
}

namespace pelmo {
namespace {

using std::chrono::milliseconds;
using testing::HasSubstr;
using testing::StartsWith;

// Well above the 50 ms after which the tests stop a transfer or let it run out, yet far below the
// default limit of 30 s.
constexpr milliseconds kAtOnce{1000};

struct Outcome {
  TransferResult result;
  milliseconds time;
};

// The default token belongs to no stop source, so these transfers don't listen to the library's
// stop signal.
Outcome Time(const TransferRequest& request, std::stop_token stop = {}) {
  const auto start = std::chrono::steady_clock::now();
  TransferResult result = Transfer(request, stop);
  return {result,
          std::chrono::duration_cast<milliseconds>(std::chrono::steady_clock::now() - start)};
}

TEST(Transfer, EndsAtOnceWhenItIsStopped) {
  const HttpTestServer server;
  // The first address hangs after the connection is made, the second while its name is looked up.
  // A stop has to get through in both phases.
  for (const std::string& url : {server.Url("/hang"), std::string("http://silent.test/")}) {
    std::stop_source stop;
    std::thread stopper([&] {
      std::this_thread::sleep_for(milliseconds(50));
      stop.request_stop();
    });
    const auto [result, time] = Time({.url = url}, stop.get_token());
    EXPECT_EQ(result.code, CURLE_ABORTED_BY_CALLBACK) << url;
    EXPECT_LT(time, kAtOnce) << url;
    stopper.join();
    // The stop is already requested here, so Transfer returns before it takes a connection.
    EXPECT_EQ(Time({.url = url}, stop.get_token()).result.code, CURLE_ABORTED_BY_CALLBACK) << url;
  }
}

TEST(Transfer, KeepsItsLimits) {
  const HttpTestServer server;
  for (const std::string& url : {server.Url("/hang"), std::string("http://silent.test/")}) {
    // The same two phases as above, now ended by the transfer's own limit. The code tells this end
    // from a stop.
    const auto [result, time] = Time({.url = url, .total_limit = milliseconds(50)});
    EXPECT_EQ(result.code, CURLE_OPERATION_TIMEDOUT) << url;
    EXPECT_LT(time, kAtOnce) << url;
  }
}

TEST(Transfer, LeavesWorkersToOthersWhileTheServerHangs) {
  const HttpTestServer server;
  // Each of these transfers would hang until its limit of 30 s. The task posted after them must
  // run within 10 s, so it can't just be waiting for them to time out: they have to give up their
  // workers while they wait.
  for (int i = 0; i < 120; ++i) PostAsyncTask([&] { Transfer({.url = server.Url("/hang")}); });
  std::binary_semaphore ran(0);
  PostAsyncTask([&] { ran.release(); });
  EXPECT_TRUE(ran.try_acquire_for(std::chrono::seconds(10)));
  // The tasks refer to `server` by reference, so they are stopped before it goes out of scope.
  Async_task_mgr::Instance().StopAll();
}

TEST(Transfer, TakesNoBadReply) {
  const HttpTestServer server;
  // 30 lines of 50'000 characters make a header of about 1.5 MB. `largest_reply` speaks of the
  // body only, so this checks that a header has a bound as well.
  const std::string many_lines = [] {
    std::string lines = "HTTP/1.1 200 OK\r\n";
    for (int i = 0; i < 30; ++i) lines += "X: " + std::string(50'000, 'x') + "\r\n";
    return lines + "\r\n";
  }();
  // The limit below is five bytes. A body of exactly five passes, and one of six fails and leaves
  // nothing. A body that ends after three of five announced bytes fails too, but what has come
  // stays in the result.
  const struct {
    std::string reply;
    int code;
    std::string body;
  } cases[] = {
      {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n12345", CURLE_OK, "12345"},
      {"HTTP/1.1 200 OK\r\n\r\n123456", CURLE_WRITE_ERROR, ""},  // more than we want
      {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n123", CURLE_PARTIAL_FILE, "123"},
      {"", CURLE_GOT_NOTHING, ""},
      {"hello", CURLE_UNSUPPORTED_PROTOCOL, ""},
      {many_lines, CURLE_RECV_ERROR, ""},
      {"HTTP/1.1 302 Found\r\nLocation: file:///etc/hosts\r\n\r\n", CURLE_UNSUPPORTED_PROTOCOL, ""},
  };
  for (const auto& [reply, code, body] : cases) {
    // The server answers with the body it is sent. The empty "Expect:" keeps libcurl from asking
    // for a "100 Continue" before it sends that body.
    const TransferResult result = Transfer({.url = server.Url("/say"),
                                            .post = true,
                                            .body = reply,
                                            .headers = {"Expect:"},
                                            .largest_reply = 5});
    EXPECT_EQ(result.code, code) << reply.substr(0, 100) << result.error;
    EXPECT_EQ(result.body, body) << reply.substr(0, 100);
  }
  // The scheme is refused in the first address as well as in a redirect.
  EXPECT_EQ(Transfer({.url = "file:///etc/hosts"}).code, CURLE_UNSUPPORTED_PROTOCOL);
}

TEST(Transfer, TakesNoReplyThatEndsInItsHeader) {
  const HttpTestServer server;
  const std::string reply = "HTTP/1.1 200 OK\r\nX-Orva-Error: 0\r\nX: y\r\n\r\n";
  for (const std::string before : {"", "HTTP/1.1 100 Continue\r\n\r\n"}) {
    // Cuts the reply at every length from nothing to the whole. Two bytes short, for instance, all
    // header lines are complete and only the empty line is missing, which must still count as a
    // failure.
    for (size_t size = 0; size <= reply.size(); ++size) {
      const std::string url = server.Saying(before + reply.substr(0, size));
      const std::string redirect = "HTTP/1.1 302 Found\r\nLocation: " + url + "\r\n\r\n";
      // Each cut reply is fetched directly and also as the target of a redirect, where the
      // complete header of the redirect must not pass for that of the reply.
      for (const TransferResult& result :
           {Transfer({.url = url}), Transfer({.url = server.Saying(redirect)})}) {
        EXPECT_EQ(result.code == CURLE_OK, size == reply.size()) << size << before << result.error;
      }
    }
  }
}

TEST(Transfer, TakesOnlySoMuchBehindABody) {
  const HttpTestServer server;
  // Ends right after the last chunk, so whatever `ask` appends is read as trailer lines behind the
  // body.
  std::string reply = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n1\r\nx\r\n0\r\n";
  const auto ask = [&](const std::string& end) {
    return Transfer(
        {.url = server.Url("/say"), .post = true, .body = reply + end, .headers = {"Expect:"}});
  };
  EXPECT_EQ(ask("X: y\r\n\r\n").body, "x");
  // 1100 lines of 1005 bytes are about 1.1 MB of trailers. The body is a single byte, so it can't
  // be the body's limit that breaks the transfer off.
  for (int i = 0; i < 1100; ++i) reply += "X: " + std::string(1000, 'x') + "\r\n";
  EXPECT_EQ(ask("\r\n").code, CURLE_WRITE_ERROR);
}

std::string ConnectionOf(const TransferResult& result) {
  // The value keeps its line end, hence the "1\\r\\n" in the tests. Without the header the error
  // text is returned, so that a failed comparison shows what went wrong.
  return FindHeader(result.header_lines, "X-Connection").value_or(result.error);
}

// Runs every test once over http and once over https. Each test gets a server of its own, so the
// numbers of its connections start at 1 again.
class KeptConnection : public testing::TestWithParam<const char*> {
 protected:
  std::string Url(const std::string& path) const {
    // One port serves both schemes.
    return GetParam() + std::string("://localhost:") + server_.port() + path;
  }

  const HttpTestServer server_;
};
INSTANTIATE_TEST_SUITE_P(Over, KeptConnection, testing::Values("http", "https"),
                         [](const auto& scheme) { return scheme.param; });

TEST_P(KeptConnection, ServesUntilTheWayChanges) {
  const auto use = [this] { return ConnectionOf(Transfer({.url = Url("/page")})); };
  EXPECT_EQ(use(), "1\r\n");
  EXPECT_EQ(use(), "1\r\n");
  // The call alone closes the kept connections, as old and new values aren't compared. The next
  // transfer therefore has to open connection 2.
  SetCertificateInfo({});
  EXPECT_EQ(use(), "2\r\n");
  SetProxyInfo(std::nullopt);
  EXPECT_EQ(use(), "3\r\n");
}

TEST_P(KeptConnection, BelongsToThisProcessAlone) {
  const auto use = [this] { return ConnectionOf(Transfer({.url = Url("/page")})); };
  EXPECT_EQ(use(), "1\r\n");
  platform::ChildProcess copy([&](auto) {
    // The child inherits the parent's sockets. If both wrote to one connection, their requests
    // would mix and an encrypted stream would break, so the child must open a second one.
    const bool has_its_own = use() == "2\r\n";
    // Closing in the child must not end the connection that the parent still holds. The parent's
    // next use() checks this by expecting connection 1 again.
    CloseKeptConnections();
    return has_its_own ? 0 : 1;
  });
  EXPECT_EQ(copy.Wait(), 0);
  EXPECT_EQ(use(), "1\r\n");

  // The started program goes through the descriptors it has inherited and exits with 1 at the
  // first IPv4 socket. Descriptors that are no sockets raise OSError and are passed over.
  constexpr const char* kFindSocket = R"(exec /usr/bin/python3 -c '
import os, socket, sys
for descriptor in os.listdir("/proc/self/fd"):
    try:
        if socket.socket(fileno=int(descriptor)).family == socket.AF_INET: os._exit(1)
    except OSError:
        pass
os._exit(0)')";
  EXPECT_EQ(std::system(kFindSocket), 0) << "a program that the game starts has one of ours";
}

TEST_P(KeptConnection, MayHaveBeenClosedByTheServer) {
  // One byte is sent in a single step, so a closed connection shows only when the answer is read.
  // Five megabytes can fail while they are still being sent. Both must end in a repeated request.
  const std::string body(5'000'000, 'x');
  const std::string late = Common::UrlEncode("HTTP/1.1 408 Request Timeout\r\n\r\n");
  for (const std::string& path : {std::string("/then?"), "/then?" + late, std::string("/trap")}) {
    for (const std::string_view sent : {std::string_view("x"), std::string_view(body)}) {
      // Leaves a kept connection for the next transfer, which must succeed even though the server
      // gives that connection up.
      ASSERT_EQ(Transfer({.url = Url(path)}).status, 200);
      const TransferResult result =
          Transfer({.url = Url("/page"), .post = true, .body = sent, .headers = {"Expect:"}});
      EXPECT_EQ(result.code, CURLE_OK) << path << sent.size() << result.error;
      EXPECT_EQ(result.status, 200) << path << sent.size();
    }
  }
}

TEST(Transfer, TakesSecretsToNoOtherHost) {
  const HttpTestServer server;
  // A 302 turns the POST into a GET, while a 307 keeps it. The last two cases lead to the same
  // server under the name localhost, which counts as another host and must see neither the cookie
  // nor the header.
  const struct {
    int status;
    std::string to;
    std::string method;
    bool has_secrets;
  } cases[] = {
      {302, server.Url("/page"), "GET", true},
      {307, "/page", "POST", true},
      {302, "http://localhost:" + server.port() + "/page", "GET", false},
      {307, "https://localhost:" + server.port() + "/page", "POST", false},
  };
  for (const auto& [status, to, method, has_secrets] : cases) {
    const std::string redirect =
        "HTTP/1.1 " + std::to_string(status) + " Moved\r\nLocation: " + to + "\r\n\r\nmoved";
    // `secrets_for` isn't set, so a redirect to another host is followed without the secrets and
    // doesn't fail the transfer.
    const std::string body = Transfer({.url = server.Saying(redirect),
                                       .post = true,
                                       .body = "x",
                                       .headers = {"Authorization: c"},
                                       .cookie = "a=b"})
                                 .body;
    // The page sends back the request it received, which shows what has really reached the second
    // address.
    EXPECT_THAT(body, StartsWith(method + " /page HTTP/1.1\r\n")) << to;
    for (const char* secret : {"\r\nCookie: a=b\r\n", "\r\nAuthorization: c\r\n"}) {
      EXPECT_EQ(body.find(secret) != body.npos, has_secrets) << to << secret;
    }
  }
  const std::string file = "HTTP/1.1 302 Moved\r\nLocation: file:///etc/hosts\r\n\r\n";
  EXPECT_EQ(Transfer({.url = server.Saying(file), .cookie = "a=b"}).code,
            CURLE_UNSUPPORTED_PROTOCOL);
}

TEST(Transfer, FailsWhereARedirectWouldTakeItsSecretsAway) {
  const HttpTestServer server("127.0.0.1 127.0.0.4");
  const std::string host = "://localhost:" + server.port();
  // Moving from http to https on the same host is allowed. Another address fails, and so does a
  // step from https down to http, even though the host stays the same.
  const struct {
    std::string scheme;
    std::string to;
    int code;
  } cases[] = {
      {"http", "/page", CURLE_OK},
      {"http", "https" + host + "/page", CURLE_OK},
      {"http", "http://127.0.0.4:" + server.port() + "/page", CURLE_REMOTE_ACCESS_DENIED},
      {"https", "http" + host + "/page", CURLE_REMOTE_ACCESS_DENIED},
  };
  for (const auto& [scheme, to, code] : cases) {
    const std::string redirect = "HTTP/1.1 307 Moved\r\nLocation: " + to + "\r\n\r\n";
    const TransferResult result =
        Transfer({.url = scheme + host + "/say?" + Common::UrlEncode(redirect),
                  .post = true,
                  .body = "secret",
                  .headers = {"X-Orva-Credential:c"},
                  .secrets_for = "localhost"});
    EXPECT_EQ(result.code, code) << to << result.error;
    // The page returns the request with its body at the end. On a refused redirect the secret must
    // not come back, since it was never sent on.
    EXPECT_EQ(result.body.ends_with("secret"), code == CURLE_OK) << to;
  }
}

TEST(Transfer, TrustsOnlyCertificatesForTheHost) {
  const HttpTestServer server("127.0.0.1 127.0.0.4");
  const std::string port = server.port();
  EXPECT_EQ(Transfer({.url = "https://localhost:" + port}).status, 200);
  // The server is the same as in the line before. Only the name in the address differs, and the
  // certificate isn't valid for it.
  EXPECT_EQ(Transfer({.url = "https://127.0.0.1:" + port}).code, CURLE_PEER_FAILED_VERIFICATION);

  const std::string to_address = ":" + port + ":127.0.0.4:" + port;
  const TransferResult result =
      Transfer({.url = "https://orva.test:" + port, .connect_to = "orva.test" + to_address});
  EXPECT_EQ(result.status, 200) << result.error;
  EXPECT_THAT(result.header_lines, testing::Contains("X-Address: 127.0.0.4\r\n"));
  // Reaches the same address as the case before, but the certificate is still checked against the
  // name in the URL.
  EXPECT_EQ(
      Transfer({.url = "https://other.test:" + port, .connect_to = "other.test" + to_address}).code,
      CURLE_PEER_FAILED_VERIFICATION);
}

TEST(Transfer, TrustsNoStranger) {
  const HttpTestServer server;
  // An empty file of trusted issuers makes the server's certificate a stranger's, though its name
  // still fits.
  setenv("SSL_CERT_FILE", "/dev/null", 1);
  EXPECT_EQ(Transfer({.url = "https://localhost:" + server.port()}).code,
            CURLE_PEER_FAILED_VERIFICATION);
}

TEST(Transfer, ShowsACertificateWhenAskedTo) {
  const HttpTestServer server("127.0.0.1 --ask-certificate");
  TransferRequest request{.url = "https://localhost:" + server.port()};
  // Compares with 200 only, since a missing certificate may show as a failed connection or as an
  // error status.
  EXPECT_NE(Transfer(request).status, 200);
  request.client_certificate = true;
  EXPECT_NE(Transfer(request).status, 200) << "there is none yet";
  SetCertificateInfo({.certificate_file = server.certificate(), .key_file = server.key()});
  EXPECT_EQ(Transfer(request).status, 200);
  // The transfer before has left a connection on which the certificate was shown. This request
  // must not use it, or it would be let in as the certificate's owner.
  request.client_certificate = false;
  EXPECT_NE(Transfer(request).status, 200) << "the kept connection has shown one";
}

TEST(Transfer, GoesThroughTheProxiesThatWeChoose) {
  const HttpTestServer proxy;
  TransferRequest request{.url = "http://far.test/page"};
  setenv("http_proxy", proxy.Url("").c_str(), 1);
  // "*" exempts every host from the environment's proxy. The requests below that are meant to use
  // a proxy must get there all the same.
  setenv("no_proxy", "*", 1);
  EXPECT_EQ(Transfer(request).code, CURLE_COULDNT_RESOLVE_HOST) << "the environment's is not ours";

  request.system_proxy = true;
  // A whole address in the request line is the form that is sent to a proxy, so the request didn't
  // go to far.test directly.
  EXPECT_THAT(Transfer(request).body, StartsWith("GET http://far.test/page"));
  request.system_proxy = false;

  // "%41" would become "A" if the name were decoded, and the colon could be taken for the
  // separator. Both must arrive unchanged.
  SetProxyInfo(ProxyInfo{"http", "127.0.0.1", proxy.port(), "user%41", "a:b"});
  EXPECT_THAT(Transfer(request).body,
              HasSubstr("Proxy-Authorization: Basic " + Common::Base64Encode("user%41:a:b")));

  // This proxy is set but has no usable address. The transfer goes on without it, says so in
  // `proxy_failed`, and then fails because far.test has no address.
  SetProxyInfo(ProxyInfo{});
  const TransferResult direct = Transfer(request);
  EXPECT_TRUE(direct.proxy_failed);
  EXPECT_EQ(direct.code, CURLE_COULDNT_RESOLVE_HOST);
}

TEST(Transfer, KnowsTheHeaderOfTheLastResponse) {
  const std::vector<std::string> lines = {"HTTP/1.1 302 Found\r\n", "Location: /\r\n", "\r\n",
                                          "HTTP/1.1 200 OK\r\n",    "A: b\r\n",        "\r\n",
                                          "Trailer: c\r\n"};
  // The redirect's three lines before and the trailer after the empty line are both left out.
  EXPECT_THAT(LastHeader(lines), testing::ElementsAre(lines[3], lines[4], lines[5]));
  EXPECT_THAT(LastHeader({}), testing::IsEmpty());
}

}  // namespace
}  // namespace pelmo
