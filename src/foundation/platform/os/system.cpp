/*
 * Converts into a local first, so a failed conversion never reaches the caller.
 */
#include "platform/os/system.h"

namespace pelmo::platform {

void os_localtime_r(int64_t seconds, std::tm* parts) {
  std::tm local{};
  if (localtime_r(&seconds, &local) != nullptr) *parts = local;
}

}  // namespace pelmo::platform
