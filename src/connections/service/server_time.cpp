#include "service/server_time.h"

#include <algorithm>
#include <atomic>

#include "base/catch_all.h"
#include "base/log.h"
#include "codec/text_number.h"
#include "core/sdk_global.h"
#include "platform/clock.h"
#include "service/service_invoke.h"
#include "service/tunnel.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

/// Both values belong together, so they are kept and replaced as a pair.
struct Measurement {
  uint32_t server = 0;  // 0: none yet
  uint32_t local = 0;   // `Uptime` then, which doesn't change when the machine's clock is set
};

uint32_t Uptime() { return static_cast<uint32_t>(platform::TickCount() / 1000); }

std::atomic<Measurement> measured;
std::atomic<bool> is_asking = false;
std::atomic<uint32_t> pause = 0;     // seconds from the last question that failed to the next one
std::atomic<uint32_t> asked_at = 0;  // `Uptime` at the end of that question

/// Makes the pauses longer while no server answers: a game may ask for the time in every frame.
void EndQuestion() {
  constexpr uint32_t kLongestPause = 60;
  asked_at = Uptime();
  pause = std::min(std::max(2 * pause, 1u), kLongestPause);
  is_asking = false;
}

}  // namespace

uint32_t GetServerTime() {
  const Measurement last = measured;
  if (last.server != 0) return last.server + (Uptime() - last.local);
  QueryServerTimeAsync();
  return static_cast<uint32_t>(platform::UnixSeconds());
}

void QueryServerTimeAsync() {
  if (OrvaSDKGlobal::Instance().IsPlatformOffline() || Uptime() - asked_at < pause ||
      is_asking.exchange(true)) {
    return;
  }
  PostAsyncTask([] {
    CatchAll("[OrvaShare]DoQueryServerTime", DoQueryServerTime);
    EndQuestion();
  });
}

void DoQueryServerTime() {
  constexpr int kTimeoutSeconds = 15;
  HttpTunnel tunnel;  // always to port 80
  tunnel.SetScheme(ServiceInvoke::GetServiceScheme());
  tunnel.SetHost(ServiceInvoke::GetServiceHost());
  tunnel.SetMethod("GET");
  tunnel.SetPath("/web/server/unix_time");

  const uint32_t start = Uptime();
  std::string reply;
  if (!tunnel.Request("", &reply, nullptr, kTimeoutSeconds)) return;
  if (reply.empty()) {
    ORVA_LOG(kError, "[OrvaShare]DoQueryServerTime, response data is empty");
    return;
  }
  const uint32_t end = Uptime();
  const uint32_t server_time = ReadServerTime(reply, end - start);
  if (server_time == 0) {
    ORVA_LOG(kError, "[OrvaShare]DoQueryServerTime, get server time failed");
    return;
  }
  measured = {server_time, end};
  ORVA_LOG(kTrace, "[OrvaShare]DoQueryServerTime, server_time = [{}]", server_time);
}

uint32_t ReadServerTime(std::string_view reply, int64_t seconds_taken) {
  const std::optional<LeadingNumber> number = ReadLeadingNumber(reply);
  if (!number || number->value == 0 || number->value > UINT32_MAX) return 0;
  return static_cast<uint32_t>(number->value + static_cast<uint64_t>(seconds_taken / 2));
}

}  // namespace pelmo
