#include "platform/os/system.h"

#include <unistd.h>

#include <chrono>
#include <thread>

#include "platform/clock.h"
#include "platform/thread.h"

namespace pelmo::platform {

int os_gettimeofday(OsTime* time) {
  const int64_t now = UnixNanoseconds() / 1'000;
  *time = {now / 1'000'000, static_cast<uint32_t>(now % 1'000'000)};
  return 0;
}

void os_localtime_r(int64_t seconds, std::tm* parts) {
  std::tm local{};
  if (localtime_r(&seconds, &local) != nullptr) *parts = local;
}

void os_usleep(uint64_t microseconds) {
  std::this_thread::sleep_for(std::chrono::milliseconds(microseconds / 1'000));
}

uint64_t os_thread_self() { return uint64_t{CurrentThreadId()} << 32; }

size_t os_page_size() { return static_cast<size_t>(sysconf(_SC_PAGESIZE)); }

}  // namespace pelmo::platform
