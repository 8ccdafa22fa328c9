#include "platform/random.h"

#include <sys/random.h>

#include <cerrno>
#include <random>

namespace pelmo::platform {

bool SecureRandom(std::span<std::byte> bytes) {
  while (!bytes.empty()) {
    ssize_t size = getrandom(bytes.data(), bytes.size(), 0);
    if (size < 0 && errno != EINTR) return false;
    if (size > 0) bytes = bytes.subspan(static_cast<size_t>(size));
  }
  return true;
}

uint32_t SmallRandom() {
  thread_local std::minstd_rand generator{std::random_device{}()};
  return static_cast<uint32_t>(generator() >> 8 & 0x7FFF);
}

std::array<uint8_t, 16> NewGuid() {
  std::array<uint8_t, 16> guid{};
  SecureRandom(std::as_writable_bytes(std::span(guid)));
  guid[6] = static_cast<uint8_t>((guid[6] & 0x0F) | 0x40);
  guid[8] = static_cast<uint8_t>((guid[8] & 0x3F) | 0x80);
  return guid;
}

}  // namespace pelmo::platform
