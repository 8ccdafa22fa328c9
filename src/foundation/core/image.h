// Pictures: from the bytes of a file to pixels, and from one size to another.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "orva/result.h"

namespace pelmo {

inline constexpr uint32_t kImageFormatRgba = 1;

struct OrvaImageData {
  std::string pixels;  // rows from top to bottom, four bytes for each pixel: R, G, B, A
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t row_bytes = 0;  // width * 4
  uint32_t bit_depth = 0;  // 32
  uint32_t format = 0;     // kImageFormatRgba
};

/// The functions share no state, and may be called on any thread.
namespace OrvaImageProcessHelper {

/// Reads PNG, JPEG, BMP, GIF (its first picture) and what else stb_image knows, up to 40 million
/// pixels.
OrvaResult ReadImage(std::string_view encoded, OrvaImageData* image);

/// A width or height of 0 stays as it is in `image`. Answers `kErrorUtilsImageNotNeedResize` when
/// the size would stay the same.
OrvaResult ResizeImage(const OrvaImageData& image, OrvaImageData* resized, uint32_t width,
                       uint32_t height);

}  // namespace OrvaImageProcessHelper
}  // namespace pelmo
