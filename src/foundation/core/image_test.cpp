#include "core/image.h"

#include <gtest/gtest.h>

#include <string>

namespace pelmo {
namespace {

using OrvaImageProcessHelper::ReadImage;
using OrvaImageProcessHelper::ResizeImage;

const std::string kColour("P6 2 1 255\n\1\2\3\4\5\6", 17);
const std::string kGrey("P5 1 2 255\n\7\x8", 13);
const std::string kCut = kColour.substr(0, 14);
// One red pixel, with a palette.
const std::string kPalette("GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35);

OrvaImageData Plain(uint32_t width, uint32_t height) {
  OrvaImageData image;
  image.width = width;
  image.height = height;
  image.row_bytes = width * 4;
  image.bit_depth = 32;
  image.format = kImageFormatRgba;
  for (uint64_t i = 0; i < uint64_t{width} * height; ++i) image.pixels += "\x10\x20\x30\xFF";
  return image;
}

TEST(Image, BecomesRgbaWhateverItWas) {
  struct {
    const std::string& encoded;
    uint32_t width, height;
    std::string pixels;
  } const cases[] = {
      {kColour, 2, 1, "\1\2\3\xFF\4\5\6\xFF"},
      {kGrey, 1, 2, "\7\7\7\xFF\x8\x8\x8\xFF"},
      {kPalette, 1, 1, std::string("\xFF\0\0\xFF", 4)},
      {kCut, 2, 1, std::string("\1\2\3\xFF\0\0\0\xFF", 8)},
  };
  for (const auto& [encoded, width, height, pixels] : cases) {
    OrvaImageData image;
    ASSERT_EQ(ReadImage(encoded, &image), kSuccess);
    EXPECT_EQ(image.width, width);
    EXPECT_EQ(image.height, height);
    EXPECT_EQ(image.row_bytes, width * 4);
    EXPECT_EQ(image.pixels, pixels);
  }
}

TEST(Image, IsRefusedWhenDamaged) {
  OrvaImageData image;
  std::string huge = kPalette;  // 60,927 times 60,927 pixels in 35 bytes
  huge.replace(6, 4, "\xFF\xED\xFF\xED");
  const std::string cases[] = {
      "",
      "no picture",
      huge,
      "P6 2 1 65535\n123456789012",  // two bytes for each colour
      "#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 9 +X 9\n\2\2\1",
  };
  for (const std::string& bad : cases) {
    EXPECT_EQ(ReadImage(bad, &image), kErrorUtilsImageParseFail) << bad;
    EXPECT_EQ(image.bit_depth, 32u);
    EXPECT_EQ(image.format, 1u);
  }
  EXPECT_EQ(ReadImage(kColour, nullptr), kErrorInvalidParam);
}

TEST(Image, KeepsItsColourInAnotherSize) {
  const OrvaImageData image = Plain(6, 4);
  struct {
    uint32_t width, height, new_width, new_height;
  } const cases[] = {{3, 0, 3, 4}, {0, 9, 6, 9}, {1, 1, 1, 1}, {50, 2, 50, 2}};
  for (const auto& test : cases) {
    OrvaImageData resized;
    ASSERT_EQ(ResizeImage(image, &resized, test.width, test.height), kSuccess);
    EXPECT_EQ(resized.width, test.new_width);
    EXPECT_EQ(resized.height, test.new_height);
    EXPECT_EQ(resized.pixels, Plain(test.new_width, test.new_height).pixels);
  }
}

TEST(Image, IsNotResizedBeyondItsBytesOrTheMachine) {
  OrvaImageData other_format = Plain(2, 2);
  other_format.format = 2;
  OrvaImageData lying = Plain(2, 2);
  lying.width = 3;
  OrvaImageData overflowing = Plain(2, 2);
  overflowing.width = overflowing.height = 0x80000000;
  struct {
    const char* name;
    OrvaImageData image;
    uint32_t width, height;
    OrvaResult result;
  } const cases[] = {
      {"same size", Plain(2, 2), 2, 0, kErrorUtilsImageNotNeedResize},
      {"nothing asked", Plain(2, 2), 0, 0, kErrorUtilsImageNotNeedResize},
      {"no image", {}, 2, 2, kErrorInvalidParam},
      {"other format", other_format, 1, 1, kErrorUtilsImageUnknownFormat},
      {"fewer pixels than it says", lying, 1, 1, kErrorInvalidParam},
      {"a size that overflows", overflowing, 1, 1, kErrorInvalidParam},
      {"too many pixels", Plain(2, 2), 65536, 65536, kErrorUtilsImageBufferAllocateFail},
      {"too much work", Plain(1, 100000), 20000, 1, kErrorUtilsImageBufferAllocateFail},
  };
  for (const auto& test : cases) {
    OrvaImageData resized;
    resized.pixels = "untouched";
    EXPECT_EQ(ResizeImage(test.image, &resized, test.width, test.height), test.result) << test.name;
    EXPECT_EQ(resized.pixels, "untouched") << test.name;
  }
}

}  // namespace
}  // namespace pelmo
