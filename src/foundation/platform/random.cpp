#include "platform/random.h"

#include <sys/random.h>

#include <cerrno>

#include "platform/clock.h"
#include "platform/error.h"

namespace pelmo::platform {
namespace {

uint64_t Seed() {
  const KeepLastError keep;
  uint64_t seed = 0;
  if (SecureRandom(std::as_writable_bytes(std::span(&seed, 1)))) return seed;
  return static_cast<uint64_t>(MonotonicNanoseconds()) ^ reinterpret_cast<uintptr_t>(&seed);
}

// SplitMix64: small state, since every thread has its own.
uint64_t NextRandom() {
  thread_local uint64_t state = Seed();
  uint64_t value = state += 0x9E3779B97F4A7C15;
  value = (value ^ (value >> 30)) * 0xBF58476D1CE4E5B9;
  value = (value ^ (value >> 27)) * 0x94D049BB133111EB;
  return value ^ (value >> 31);
}

}  // namespace

bool SecureRandom(std::span<std::byte> bytes) {
  while (!bytes.empty()) {
    const ssize_t count = getrandom(bytes.data(), bytes.size(), 0);
    if (count >= 0) {
      bytes = bytes.subspan(static_cast<size_t>(count));
    } else if (errno != EINTR) {
      SetLastError(ErrorFromErrno(errno));
      return false;
    }
  }
  return true;
}

uint32_t SmallRandom() { return static_cast<uint32_t>(NextRandom() >> 49); }

std::array<uint8_t, 16> NewGuid() {
  const KeepLastError keep;
  std::array<uint8_t, 16> guid;
  // A GUID must be unique, not secret. So the thread's own generator serves where the system gives
  // no random bytes.
  if (!SecureRandom(std::as_writable_bytes(std::span(guid)))) {
    for (uint8_t& byte : guid) byte = static_cast<uint8_t>(NextRandom());
  }
  guid[6] = static_cast<uint8_t>((guid[6] & 0x0F) | 0x40);
  guid[8] = static_cast<uint8_t>((guid[8] & 0x3F) | 0x80);
  return guid;
}

}  // namespace pelmo::platform
