// Splits long lists into the batches that the servers accept.
#pragma once

#include <chrono>
#include <cstdint>
#include <random>

#include "tasks/stop.h"

namespace pelmo {

inline constexpr uint32_t kBatch = 50;

/// Waits a random time between two batches, so that many games don't send their batches at the same
/// moments.
inline void PauseBetweenBatches() {
  std::random_device random;
  WaitForStop(std::chrono::milliseconds(200) * std::uniform_int_distribution(1, 5)(random));
}

}  // namespace pelmo
