#include "core/image.h"

#include <stb/stb_image.h>
#include <stb/stb_image_resize.h>

#include <algorithm>
#include <memory>

#include "base/catch_all.h"
#include "base/log.h"

namespace pelmo {
namespace {

constexpr uint64_t kBytesPerPixel = 4;
constexpr uint64_t kMaxImageBytes = INT32_MAX;  // stb counts in 32 bits
constexpr int64_t kMaxDecodedPixels = 16384 * 8192;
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
uint64_t WorkBytes(uint64_t from_width, uint64_t from_height, uint64_t width, uint64_t height) {
  constexpr uint64_t kPixel = 4 * sizeof(float);
  const uint64_t columns = std::max(width, from_width + FilterWidth(from_width, width));
  const uint64_t rows = std::max(height, from_height + FilterWidth(from_height, height));
  const uint64_t weights = (columns + rows) * 32;
  return weights + columns * kPixel + width * kPixel * (FilterWidth(from_height, height) + 2);
}

/// What stb_image can be trusted with. It would ask for gigabytes when a few bytes claim to be a
/// huge picture, and takes the pixels of a 16-bit PNM for bytes, and reads beyond them. Where a PNM
/// ends early it would show whatever was in memory: the missing pixels come from `padded`.
bool MakeSound(std::string_view* encoded, std::string* padded) {
  const auto* bytes = reinterpret_cast<const stbi_uc*>(encoded->data());
  const int size = static_cast<int>(encoded->size());
  int width = 0;
  int height = 0;
  int channels = 0;
  if (!stbi_info_from_memory(bytes, size, &width, &height, &channels)) return false;
  const int64_t pixels = int64_t{width} * height;
  if (pixels > kMaxDecodedPixels) return false;
  if (bytes[0] != 'P') return true;

  if (stbi_is_16_bit_from_memory(bytes, size)) return false;
  padded->reserve(encoded->size() + pixels * channels);
  padded->append(*encoded).append(pixels * channels, '\0');
  *encoded = *padded;
  return encoded->size() <= kMaxImageBytes;
}

bool Decode(std::string_view encoded, OrvaImageData* image) {
  std::string padded;
  if (encoded.size() > kMaxImageBytes || !MakeSound(&encoded, &padded)) return false;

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
    ORVA_LOG(kError, "[ImageProcessHelper]ReadImage invalid parameter");
    return kErrorInvalidParam;
  }
  image->bit_depth = 32;
  image->format = kImageFormatRgba;

  bool decoded = false;
  CatchAll("[ImageProcessHelper]ReadImage", [&] { decoded = Decode(encoded, image); });
  if (!decoded) {
    ORVA_LOG(kError, "[ImageProcessHelper]ReadImage load image error");
    return kErrorUtilsImageParseFail;
  }
  return kSuccess;
}

OrvaResult OrvaImageProcessHelper::ResizeImage(const OrvaImageData& image, OrvaImageData* resized,
                                               uint32_t width, uint32_t height) {
  if (image.pixels.empty() || image.width == 0 || image.height == 0 || image.bit_depth == 0 ||
      image.format == 0 || image.row_bytes == 0 || resized == nullptr) {
    ORVA_LOG(kError, "[ImageProcessHelper]ResizeImage input parameter invalid");
    return kErrorInvalidParam;
  }
  if (width == 0) width = image.width;
  if (height == 0) height = image.height;
  if (width == image.width && height == image.height) {
    ORVA_LOG(kError, "[ImageProcessHelper]ResizeImage do not need to resize");
    return kErrorUtilsImageNotNeedResize;
  }
  if (image.format != kImageFormatRgba) {
    ORVA_LOG(kError, "[ImageProcessHelper]ResizeImage unknown format");
    return kErrorUtilsImageUnknownFormat;
  }
  const uint64_t pixels_claimed = uint64_t{image.width} * image.height;
  if (pixels_claimed > image.pixels.size() / kBytesPerPixel) {
    ORVA_LOG(kError, "[ImageProcessHelper]ResizeImage input parameter invalid");
    return kErrorInvalidParam;
  }
  const uint64_t pixels_wanted = uint64_t{width} * height;
  OrvaImageData result;
  Describe(&result, width, height);
  if (std::max(pixels_claimed, pixels_wanted) > kMaxImageBytes / kBytesPerPixel ||
      WorkBytes(image.width, image.height, width, height) > kMaxWorkBytes ||
      !CatchAll("[ImageProcessHelper]ResizeImage",
                [&] { result.pixels.resize(pixels_wanted * kBytesPerPixel); })) {
    ORVA_LOG(kError, "[ImageProcessHelper]ResizeImage allocate buffer fail");
    return kErrorUtilsImageBufferAllocateFail;
  }
  if (!Scale(image, &result)) {
    ORVA_LOG(kError, "[ImageProcessHelper]ResizeImage fail");
    return kErrorUtilsImageScaleFail;
  }
  ORVA_LOG(kTrace, "[ImageProcessHelper]ResizeImage ok");
  *resized = std::move(result);
  return kSuccess;
}

}  // namespace pelmo
