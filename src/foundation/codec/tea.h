// The chained cipher for short texts that the library exchanges with the platform's programs and
// servers: TEA with 16 cycles, big-endian, a random beginning and a zero end.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace pelmo {

using TeaKey = std::span<const uint8_t, 16>;

/// 10 to 17 bytes longer than the text, a multiple of 8, and different each time.
std::string TeaEncrypt(std::string_view text, TeaKey key);
/// Nothing when the bytes were not made by `TeaEncrypt` with this key.
std::optional<std::string> TeaDecrypt(std::string_view bytes, TeaKey key);

}  // namespace pelmo
