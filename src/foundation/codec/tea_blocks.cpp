#include "codec/tea_blocks.h"

#include <cstring>

namespace pelmo {
namespace {

// Eight 32-bit words, which the compiler keeps in one or two vector registers. Functions take them
// by pointer or are inlined: how a vector is passed by value depends on the processor's instruction
// set.
typedef uint32_t Words __attribute__((vector_size(32)));

constexpr size_t kStep = 2 * sizeof(Words);  // eight blocks
constexpr uint32_t kDelta = 0x9E3779B9;
constexpr int kCycles = 16;

#define ORVA_INLINE __attribute__((always_inline)) inline

/// Enciphers `kSteps` groups of eight blocks at the same time: with a single group, the processor
/// would wait for the result of each cycle. The last group begins at `last`, and may overlap the
/// group before it.
template <int kSteps>
ORVA_INLINE void EncipherSteps(const char* in, char* out, size_t last, const uint32_t* key) {
  Words left[kSteps], right[kSteps];
#pragma GCC unroll 4
  for (int i = 0; i < kSteps; ++i) {
    const char* const from = in + (i + 1 < kSteps ? i * kStep : last);
    Words a, b;
    std::memcpy(&a, from, sizeof a);
    std::memcpy(&b, from + sizeof a, sizeof b);
    left[i] = __builtin_shufflevector(a, b, 0, 2, 4, 6, 8, 10, 12, 14);
    right[i] = __builtin_shufflevector(a, b, 1, 3, 5, 7, 9, 11, 13, 15);
  }
  uint32_t sum = 0;
  for (int cycle = 0; cycle < kCycles; ++cycle) {
    sum += kDelta;
#pragma GCC unroll 4
    for (int i = 0; i < kSteps; ++i) {
      left[i] += ((right[i] << 4) + key[0]) ^ (right[i] + sum) ^ ((right[i] >> 5) + key[1]);
    }
#pragma GCC unroll 4
    for (int i = 0; i < kSteps; ++i) {
      right[i] += ((left[i] << 4) + key[2]) ^ (left[i] + sum) ^ ((left[i] >> 5) + key[3]);
    }
  }
#pragma GCC unroll 4
  for (int i = 0; i < kSteps; ++i) {
    char* const to = out + (i + 1 < kSteps ? i * kStep : last);
    const Words a = __builtin_shufflevector(left[i], right[i], 0, 8, 1, 9, 2, 10, 3, 11);
    const Words b = __builtin_shufflevector(left[i], right[i], 4, 12, 5, 13, 6, 14, 7, 15);
    std::memcpy(to, &a, sizeof a);
    std::memcpy(to + sizeof a, &b, sizeof b);
  }
}

ORVA_INLINE void EncipherAll(const char* in, char* out, size_t size, const uint32_t* key) {
  if (size < kStep) {
    char few[kStep] = {};
    std::memcpy(few, in, size);
    EncipherSteps<1>(few, few, 0, key);
    std::memcpy(out, few, size);
    return;
  }
  for (; size > 3 * kStep; size -= 3 * kStep, in += 3 * kStep, out += 3 * kStep) {
    EncipherSteps<3>(in, out, 2 * kStep, key);
  }
  if (size > 2 * kStep) {
    EncipherSteps<3>(in, out, size - kStep, key);
  } else if (size > kStep) {
    EncipherSteps<2>(in, out, size - kStep, key);
  } else {
    EncipherSteps<1>(in + size - kStep, out + size - kStep, 0, key);
  }
}

void EncipherPlain(const char* in, char* out, size_t size, const uint32_t* key) {
  EncipherAll(in, out, size, key);
}

__attribute__((target("avx2"))) void EncipherAvx2(const char* in, char* out, size_t size,
                                                  const uint32_t* key) {
  EncipherAll(in, out, size, key);
}

__attribute__((target("avx512vl"))) void EncipherAvx512(const char* in, char* out, size_t size,
                                                        const uint32_t* key) {
  EncipherAll(in, out, size, key);
}

auto ChooseVersion() {
  if (__builtin_cpu_supports("avx512vl")) return EncipherAvx512;
  return __builtin_cpu_supports("avx2") ? EncipherAvx2 : EncipherPlain;
}

}  // namespace

void EncipherTeaBlocks(const char* in, char* out, size_t size, std::span<const uint8_t, 16> key) {
  static const auto encipher = ChooseVersion();
  uint32_t words[4];
  std::memcpy(words, key.data(), sizeof words);
  encipher(in, out, size, words);
}

}  // namespace pelmo
