// The public keys of the log service, for which the library enciphers its logs.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

namespace pelmo {

/// A point of the curve secp256k1: X, then Y, each 32 bytes, big-endian.
using LogPublicKey = std::array<uint8_t, 64>;

/// The log service's keys. The library enciphers with the first one.
using LogServiceKeys = std::array<LogPublicKey, 3>;

/// Reads a key from its 128 hex digits, as the settings hold it.
constexpr std::optional<LogPublicKey> ReadLogPublicKey(std::string_view hex) {
  LogPublicKey key{};
  if (hex.size() != 2 * key.size()) return std::nullopt;
  for (size_t i = 0; i < hex.size(); ++i) {
    const char digit = hex[i];
    uint8_t value = 0;
    if (digit >= '0' && digit <= '9') {
      value = static_cast<uint8_t>(digit - '0');
    } else if ((digit | 0x20) >= 'a' && (digit | 0x20) <= 'f') {
      value = static_cast<uint8_t>((digit | 0x20) - 'a' + 10);
    } else {
      return std::nullopt;
    }
    key[i / 2] = static_cast<uint8_t>(key[i / 2] << 4 | value);
  }
  return key;
}

/// These belong to the sandbox, whose log reader has the private ones.
inline constexpr std::array<std::string_view, 3> kSandboxLogKeys = {
    "8d32ead06a4e2da9a169f72fb7c6e90759b4e56b3aa3a18efeee6862a72f9a25"
    "7c3e97f0fcb1d9667f44b75649c8e6e50fb7aacbf3c27f0dcf8789ad7c89d482",
    "f5ae449768832da5ffc60602abc0220876c1c9be94e7c8208a5e098095f15ee1"
    "bf0faa54e92d2b3e9527811b15fff2675f6fcf8b7c520f4c738ad740632774d3",
    "fcbd3a41bdc0e19094b5a9c23901c35ca975e231846690d4ca5b9a14cbd20a76"
    "659db8e55b57640769519df1853166c064e9e445b348f56b10c8fc81355e57ca"};

inline constexpr LogServiceKeys kDefaultLogServiceKeys = {*ReadLogPublicKey(kSandboxLogKeys[0]),
                                                          *ReadLogPublicKey(kSandboxLogKeys[1]),
                                                          *ReadLogPublicKey(kSandboxLogKeys[2])};

/// Reads the keys from the settings. An empty text stands for the sandbox's key. A text that is no
/// key makes the logs stay empty, which is better than logs that the wrong people can read.
constexpr LogServiceKeys ReadLogServiceKeys(const std::array<std::string_view, 3>& settings) {
  LogServiceKeys keys = kDefaultLogServiceKeys;
  for (size_t i = 0; i < keys.size(); ++i) {
    if (!settings[i].empty()) keys[i] = ReadLogPublicKey(settings[i]).value_or(LogPublicKey{});
  }
  return keys;
}

}  // namespace pelmo
