/*
 * Tests the proxy lookup with replaced system functions, so that the machine's own settings play
 * no part. A table covers the choice between discovery and entered proxies; the other tests use
 * latches to force the timing of several callers and of a stop during a lookup.
 */
#include "http/proxy_helper.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <thread>

namespace pelmo {
namespace {

using platform::ProxyConfig;
using Proxies = std::vector<std::string>;

TEST(ProxyHelper, AsksDiscoveryBeforeTheSettings) {
  const std::string settings = "http=a:1;https=b:2";
  const ProxyDiscovery failure{.error = 12180};
  // The first three rows have neither automatic detection nor a script, so the offered "c:3" must
  // be ignored. The fifth row has a successful but empty discovery, which must not fall back to
  // the settings.
  const struct {
    const char* url;
    std::optional<ProxyConfig> config;
    ProxyDiscovery discovery;
    Proxies expected;
  } cases[] = {
      {"http://x", ProxyConfig{.static_text = settings}, {0, "c:3"}, {"a:1", "DIRECT"}},
      {"HTTPS://x", ProxyConfig{.static_text = settings}, {0, "c:3"}, {"b:2", "DIRECT"}},
      {"http://x", ProxyConfig{.static_text = "a:1"}, {0, "c:3"}, {}},
      {"http://x", ProxyConfig{true, "", settings}, {0, "c:3;;d:4"}, {"c:3", "d:4", "DIRECT"}},
      {"http://x", ProxyConfig{true, "", settings}, {0, ""}, {}},
      {"http://x", ProxyConfig{false, "script", settings}, failure, {"a:1", "DIRECT"}},
      {"http://x", std::nullopt, {0, "c:3"}, {"c:3", "DIRECT"}},
      {"http://x", std::nullopt, failure, {}},
  };
  for (const auto& [url, config, discovery, expected] : cases) {
    OrvaProxyHelper helper({[&] { return config; },
                            [&](const std::string&, const std::string& script) {
                              EXPECT_EQ(script, config ? config->script_url : "");
                              return discovery;
                            }});
    // The old entry shows that a successful call replaces the list, even by an empty one.
    Proxies proxies{"old"};
    EXPECT_TRUE(helper.GetProxyForUrl(url, &proxies));
    EXPECT_EQ(proxies, expected) << url << (config ? config->static_text : "");
    EXPECT_FALSE(helper.GetProxyForUrl("", &proxies));
  }
}

TEST(ProxyHelper, FindsEachAnswerOnceForAll) {
  std::atomic<int> questions = 0;
  std::latch asked(4);
  OrvaProxyHelper helper({.read_config = [&] {
    // Holds back the first answer until all four callers are running. Whether one then queues the
    // address again or finds the answer, the count stays 1.
    asked.wait();
    ++questions;
    return ProxyConfig{.static_text = "http=a:1"};
  }});
  std::vector<std::jthread> callers;
  for (int i = 0; i < 4; ++i) {
    callers.emplace_back([&] {
      asked.count_down();
      Proxies proxies;
      EXPECT_TRUE(helper.GetProxyForUrl("http://x", &proxies));
      EXPECT_EQ(proxies, (Proxies{"a:1", "DIRECT"}));
    });
  }
  // Joins the callers, so that the count is read after all have their answers.
  callers.clear();
  EXPECT_EQ(questions, 1);
}

TEST(ProxyHelper, StopsWaitingWithTheLibrary) {
  std::latch asked(1), stopped(1);
  OrvaProxyHelper helper({.read_config = [&] {
    asked.count_down();
    // Keeps the lookup from answering, so that only the stop can end the caller's wait early.
    stopped.wait();
    return ProxyConfig{};
  }});
  std::jthread stopper([&] {
    asked.wait();
    RequestLibraryStop();
  });
  Proxies proxies{"old"};
  EXPECT_FALSE(helper.GetProxyForUrl("http://x", &proxies));
  EXPECT_EQ(proxies, Proxies{"old"});
  // Releases the lookup; the helper's destructor joins the thread and would otherwise wait
  // forever.
  stopped.count_down();
}

}  // namespace
}  // namespace pelmo
