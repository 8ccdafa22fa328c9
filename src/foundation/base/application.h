// The program that loaded this library.
#pragma once

#include <cstdint>

namespace pelmo {

class Application {
 public:
  /// File version of the program: 1.2.3.4 as 0x0001000200030004, 0 when it has none.
  static uint64_t FileVersion();
};

}  // namespace pelmo
