// Long lists, of which the servers take a part at a time.
#pragma once

#include <chrono>
#include <cstdint>
#include <random>

#include "tasks/stop.h"

namespace pelmo {

inline constexpr uint32_t kBatch = 50;

/// A little while between two batches, so that many libraries do not ask in step.
inline void PauseBetweenBatches() {
  std::random_device random;
  WaitForStop(std::chrono::milliseconds(200) * std::uniform_int_distribution(1, 5)(random));
}

}  // namespace pelmo
