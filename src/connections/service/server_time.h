// The time of the platform's servers, estimated on this machine.
#pragma once

#include <cstdint>
#include <string_view>

namespace pelmo {

/// Seconds since 1970. Until the servers have told their time, this is the machine's own, and asks
/// them.
uint32_t GetServerTime();

/// Asks the servers on a worker, unless one is asking already or the platform is offline. When the
/// servers have not answered, it leaves longer and longer pauses between its questions, of up to a
/// minute.
void QueryServerTimeAsync();
void DoQueryServerTime();

/// The servers' time now, from a reply that took `seconds_taken`. 0 when the reply holds no time.
uint32_t ReadServerTime(std::string_view reply, int64_t seconds_taken);

}  // namespace pelmo
