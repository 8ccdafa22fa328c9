// Dates in the form that C programs know.
#pragma once

#include <cstdint>
#include <ctime>

namespace pelmo::platform {

/// In the machine's time zone. The output stays as it is when the time has no date.
void os_localtime_r(int64_t seconds, std::tm* parts);

}  // namespace pelmo::platform
