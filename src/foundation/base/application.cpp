#include "base/application.h"

#include "platform/process.h"

namespace pelmo {

uint64_t Application::FileVersion() {
  static const uint64_t version = [] {
    uint64_t packed = 0;
    const auto parts = platform::FileVersion(platform::ExecutablePath());
    if (parts) {
      for (uint16_t part : *parts) packed = packed << 16 | part;
    }
    return packed;
  }();
  return version;
}

}  // namespace pelmo
