// Random numbers and identifiers.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace pelmo::platform {

/// Fills `bytes` with random numbers fit for keys. False when the system gives none.
bool SecureRandom(std::span<std::byte> bytes);

/// 0 to 32,767, from a generator of the calling thread. The host's own generator is not touched.
uint32_t SmallRandom();

/// The 16 bytes of a new GUID (version 4), in the order of its text.
std::array<uint8_t, 16> NewGuid();

}  // namespace pelmo::platform
