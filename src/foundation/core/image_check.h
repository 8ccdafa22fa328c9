// Finds pictures that stb_image must not get: it believes the sizes that a picture states.
#pragma once

#include <cstdint>
#include <string_view>

namespace pelmo {

inline constexpr int64_t kMaxImagePixels = 40'000'000;

/// False for a JPEG with which stb_image would write beyond its tables, and for a JPEG or GIF that
/// would keep it busy for minutes. Ask before it sees any of it.
bool IsSafeImage(std::string_view encoded);

/// Whether a picture may have that many pixels at all, and whether they can be packed into the size
/// of `encoded`.
bool CanHavePixels(std::string_view encoded, int64_t pixels);

}  // namespace pelmo
