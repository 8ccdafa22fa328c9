// The log's block cipher: TEA with 16 cycles, little-endian, each block on its own, so that many
// blocks are enciphered at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace pelmo {

inline constexpr size_t kTeaBlock = 8;

/// The size is a multiple of 8. `in` and `out` do not overlap.
void EncipherTeaBlocks(const char* in, char* out, size_t size, std::span<const uint8_t, 16> key);

}  // namespace pelmo
