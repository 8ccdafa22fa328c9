// Time, threads and memory in the forms that C programs know.
#pragma once

#include <cstddef>
#include <cstdint>
#include <ctime>

namespace pelmo::platform {

struct OsTime {
  int64_t seconds = 0;  // since 1970
  uint32_t microseconds = 0;
};

int os_gettimeofday(OsTime* time);  // 0
/// In the machine's time zone. The output stays as it is when the time has no date.
void os_localtime_r(int64_t seconds, std::tm* parts);
/// In whole milliseconds.
void os_usleep(uint64_t microseconds);
/// The system's number of the calling thread in the upper half.
uint64_t os_thread_self();
size_t os_page_size();

}  // namespace pelmo::platform
