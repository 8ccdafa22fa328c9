#include "service/server_time.h"

#include <gtest/gtest.h>

#include "core/sdk_global.h"
#include "http/http_testing.h"
#include "http/transfer_settings.h"
#include "platform/clock.h"
#include "service/service_invoke.h"
#include "tasks/task_testing.h"

namespace pelmo {
namespace {

TEST(ServerTime, IsTheMachinesUntilTheServerAnswers) {
  const HttpTestServer server;  // as a proxy, since the server itself is asked at port 80
  SetProxyInfo(ProxyInfo{"http", "127.0.0.1", server.port(), "", ""});
  ServiceInvoke::ServiceInit("orva.test", 8080, "http");

  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);
  const auto now = static_cast<uint32_t>(platform::UnixSeconds());
  EXPECT_GE(GetServerTime(), now);
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);
  EXPECT_GE(GetServerTime(), now);
  EXPECT_TRUE(PumpUntil([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return GetServerTime() < now;
  }));
  EXPECT_GE(GetServerTime(), 1'000'000'000);
  EXPECT_LE(GetServerTime(), 1'000'000'060);
}

TEST(ServerTime, AddsHalfTheRoundTrip) {
  const struct {
    const char* reply;
    int64_t seconds_taken;
    uint32_t time;
  } cases[] = {{"500", 4, 502},      {" 500\n", 1, 500}, {"4294967295", 0, UINT32_MAX},
               {"4294967296", 0, 0}, {"-5", 0, 0},       {"0", 4, 0},
               {"<html>", 4, 0},     {"", 4, 0}};
  for (const auto& [reply, seconds_taken, time] : cases) {
    EXPECT_EQ(ReadServerTime(reply, seconds_taken), time) << reply;
  }
}

}  // namespace
}  // namespace pelmo
