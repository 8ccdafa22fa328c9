#include "core/image.h"

#include <stb/stb_image.h>
#include <stb/stb_image_resize.h>

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "base/catch_all.h"
#include "base/log.h"
#include "core/image_check.h"

namespace pelmo {
namespace {

constexpr uint64_t kBytesPerPixel = 4;
constexpr uint64_t kMaxImageBytes = INT32_MAX;  // stb counts in 32 bits
constexpr uint64_t kMaxEncodedBytes = 1 << 30;
constexpr uint64_t kMaxWorkBytes = 1 << 30;

void Describe(OrvaImageData* image, uint32_t width, uint32_t height) {
  image->width = width;
  image->height = height;
  image->row_bytes = static_cast<uint32_t>(width * kBytesPerPixel);
  image->bit_depth = 32;
  image->format = kImageFormatRgba;
}

/// Source pixels that one target pixel looks at along one side.
uint64_t FilterWidth(uint64_t from, uint64_t to) {
  return 4 * std::max(from / to, uint64_t{1}) + 5;
}

/// What the scaler allocates for itself, rounded up. It does not check its own sums.
uint64_t WorkBytes(const OrvaImageData& from, uint64_t width, uint64_t height) {
  constexpr uint64_t kPixel = 4 * sizeof(float);
  const uint64_t columns = std::max(width, from.width + FilterWidth(from.width, width));
  const uint64_t rows = std::max(height, from.height + FilterWidth(from.height, height));
  const uint64_t weights = (columns + rows) * 32;
  return weights + columns * kPixel + width * kPixel * (FilterWidth(from.height, height) + 2);
}

bool CanScale(const OrvaImageData& from, uint32_t width, uint32_t height) {
  constexpr uint32_t kMaxSide = 65'535;  // the scaler's time grows with the product of both lengths
  return std::max({from.width, from.height, width, height}) <= kMaxSide &&
         uint64_t{width} * height <= kMaxImageBytes / kBytesPerPixel &&
         WorkBytes(from, width, height) <= kMaxWorkBytes;
}

/// Makes `encoded` a picture that stb_image can be trusted with, and says whether it is one. Where
/// that takes more bytes, they are in `padded`.
bool MakeSound(std::string_view* encoded, std::string* padded) {
  if (encoded->size() > kMaxEncodedBytes || !IsSafeImage(*encoded)) return false;

  // The number that ends the head of a PNM loses its last digit when nothing follows, and the last
  // row of a Radiance picture is read until bytes come that make no sense.
  const bool is_pnm = encoded->starts_with('P');
  if (is_pnm) padded->assign(*encoded).append(1, '\0');
  if (encoded->starts_with("#?")) padded->assign(*encoded).append(4096, '\xFF');
  if (!padded->empty()) *encoded = *padded;

  const auto* bytes = reinterpret_cast<const stbi_uc*>(encoded->data());
  const int size = static_cast<int>(encoded->size());
  int width = 0;
  int height = 0;  // negative when a BMP has its rows from top to bottom
  int channels = 0;
  if (!stbi_info_from_memory(bytes, size, &width, &height, &channels)) return false;
  const int64_t pixels = std::abs(int64_t{width} * height);
  if (!CanHavePixels(*encoded, pixels)) return false;
  if (!is_pnm) return true;

  // Pixels of 16 bits are taken for bytes, and those of a PNM that ends early not at all.
  if (stbi_is_16_bit_from_memory(bytes, size)) return false;
  padded->append(pixels * channels, '\0');
  *encoded = *padded;
  return true;
}

bool Decode(std::string_view encoded, OrvaImageData* image) {
  std::string padded;
  if (!MakeSound(&encoded, &padded)) return false;

  const auto* bytes = reinterpret_cast<const stbi_uc*>(encoded.data());
  const int size = static_cast<int>(encoded.size());
  int width = 0;
  int height = 0;
  int channels = 0;
  std::unique_ptr<stbi_uc, decltype(&stbi_image_free)> pixels(
      stbi_load_from_memory(bytes, size, &width, &height, &channels, kBytesPerPixel),
      stbi_image_free);
  if (pixels == nullptr || width <= 0 || height <= 0) return false;

  image->pixels.assign(reinterpret_cast<const char*>(pixels.get()),
                       kBytesPerPixel * width * height);
  Describe(image, width, height);
  return true;
}

bool Scale(const OrvaImageData& from, OrvaImageData* to) {
  const auto* source = reinterpret_cast<const unsigned char*>(from.pixels.data());
  auto* target = reinterpret_cast<unsigned char*>(to->pixels.data());
  bool scaled = false;
  CatchAll("[ImageProcessHelper]ResizeImage", [&] {
    scaled = stbir_resize_uint8(source, from.width, from.height, 0, target, to->width, to->height,
                                0, kBytesPerPixel) != 0;
  });
  return scaled;
}

}  // namespace

OrvaResult OrvaImageProcessHelper::ReadImage(std::string_view encoded, OrvaImageData* image) {
  if (image == nullptr) {
    return ORVA_FAIL(kErrorInvalidParam, "[ImageProcessHelper]ReadImage invalid parameter");
  }
  image->bit_depth = 32;
  image->format = kImageFormatRgba;

  bool decoded = false;
  CatchAll("[ImageProcessHelper]ReadImage", [&] { decoded = Decode(encoded, image); });
  if (decoded) return kSuccess;
  return ORVA_FAIL(kErrorUtilsImageParseFail, "[ImageProcessHelper]ReadImage load image error");
}

OrvaResult OrvaImageProcessHelper::ResizeImage(const OrvaImageData& image, OrvaImageData* resized,
                                               uint32_t width, uint32_t height) {
  if (image.pixels.empty() || image.width == 0 || image.height == 0 || image.bit_depth == 0 ||
      image.format == 0 || image.row_bytes == 0 || resized == nullptr) {
    return ORVA_FAIL(kErrorInvalidParam, "[ImageProcessHelper]ResizeImage input parameter invalid");
  }
  if (width == 0) width = image.width;
  if (height == 0) height = image.height;
  if (width == image.width && height == image.height) {
    return ORVA_FAIL(kErrorUtilsImageNotNeedResize,
                     "[ImageProcessHelper]ResizeImage do not need to resize");
  }
  if (image.format != kImageFormatRgba) {
    return ORVA_FAIL(kErrorUtilsImageUnknownFormat,
                     "[ImageProcessHelper]ResizeImage unknown format");
  }
  if (uint64_t{image.width} * image.height > image.pixels.size() / kBytesPerPixel) {
    return ORVA_FAIL(kErrorInvalidParam, "[ImageProcessHelper]ResizeImage input parameter invalid");
  }
  OrvaImageData result;
  Describe(&result, width, height);
  if (!CanScale(image, width, height) || !CatchAll("[ImageProcessHelper]ResizeImage", [&] {
        result.pixels.resize(uint64_t{width} * height * kBytesPerPixel);
      })) {
    return ORVA_FAIL(kErrorUtilsImageBufferAllocateFail,
                     "[ImageProcessHelper]ResizeImage allocate buffer fail");
  }
  if (!Scale(image, &result)) {
    return ORVA_FAIL(kErrorUtilsImageScaleFail, "[ImageProcessHelper]ResizeImage fail");
  }
  ORVA_LOG(kTrace, "[ImageProcessHelper]ResizeImage ok");
  *resized = std::move(result);
  return kSuccess;
}

}  // namespace pelmo
