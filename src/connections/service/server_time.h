// The clock of the platform's servers, as far as this machine can tell.
#pragma once

#include <cstdint>
#include <string_view>

namespace pelmo {

/// Seconds since 1970; the machine's own until the servers have answered, who are asked then.
uint32_t GetServerTime();

/// Asks the servers on a worker, unless one is asking already or the platform is offline.
void QueryServerTimeAsync();
void DoQueryServerTime();

/// What their clock shows when a reply is here that took some seconds. 0 for a reply that is no
/// time.
uint32_t ReadServerTime(std::string_view reply, int64_t seconds_taken);

}  // namespace pelmo
