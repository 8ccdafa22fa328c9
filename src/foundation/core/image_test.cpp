/*
 * Runs ReadImage and ResizeImage on tiny pictures that are put together byte by byte. Small
 * builders make the PNG, JPEG, GIF and BMP data, so that a case can state sizes or counts that its
 * bytes do not bear out. Two tests cover reading, accepted and refused, and two cover scaling.
 * Strings with zero bytes are given their length, as they would otherwise end at the first zero.
 */
#include "core/image.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <string>

namespace pelmo {
namespace {

using OrvaImageProcessHelper::ReadImage;
using OrvaImageProcessHelper::ResizeImage;

const std::string kColour("P6 2 1 255\n\1\2\3\4\5\6", 17);
const std::string kGrey("P5 1 2 255\n\7\x8", 13);
// The head of 11 bytes and the first pixel. The second pixel is read as black, because the reader
// pads such a picture with zeros.
const std::string kCut = kColour.substr(0, 14);
// One red pixel, with a palette.
const std::string kPalette("GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35);

std::string Repeat(int count, const std::string& part) {
  std::string text;
  for (int i = 0; i < count; ++i) text += part;
  return text;
}

/// Without check sums. `head` is the size and the kind of pixels.
std::string Png(const std::string& head, const std::string& pixels) {
  const auto chunk = [](const std::string& type, const std::string& data) {
    // The size has four bytes, highest first, and the upper two are fixed at 0, so `data` must
    // stay below 65,536 bytes.
    const char size[] = {0, 0, static_cast<char>(data.size() >> 8), static_cast<char>(data.size())};
    return std::string(size, 4) + type + data + "-sum";
  };
  std::string data(compressBound(pixels.size()), '\0');
  uLongf size = data.size();
  compress(reinterpret_cast<Bytef*>(data.data()), &size,
           reinterpret_cast<const Bytef*>(pixels.data()), pixels.size());
  // compress has put the real length in `size`; the buffer was made for the worst case.
  data.resize(size);
  return "\x89PNG\r\n\x1A\n" + chunk("IHDR", head) + chunk("IDAT", data) + chunk("IEND", "");
}

/// 512 grey pixels wide and high, in several scans.
std::string Jpeg(const std::string& segments) {
  // States 512 * 512 = 262,144 pixels. Even 101 scans of them make about 26 million, far below the
  // limit for scanned pixels, so it is the number of scans that gets a picture refused.
  const std::string frame("\xFF\xC2\0\x0B\x08\2\0\2\0\1\1\x11\0", 13);
  return "\xFF\xD8" + frame + segments + "\xFF\xD9";
}

/// Codes that stand for ever longer strings, 7,750 pixels in each block.
std::string Gif(int blocks) {
  std::string codes("\x7D\x80\0", 3);  // 125 codes: forget all strings, one pixel
  // Codes have 8 bits here, so each byte is one code; 128 clears, 129 ends and 130 is the first
  // new string. Code 0 gives 1 pixel, 130 gives 2, and so on to 252 with 124: 124 * 125 / 2 =
  // 7,750. The table stays below 256 entries, where codes would grow to 9 bits.
  for (int code = 130; code < 253; ++code) codes += static_cast<char>(code);
  // The first 29 bytes of kPalette are all that stands before its codes, so the picture still
  // states a single pixel.
  return kPalette.substr(0, 29) + '\x07' + Repeat(blocks, codes) + std::string("\1\x81\0;", 4);
}

/// Pixels of all 256 colours, of which it has one: black.
std::string Bmp() {
  std::string bmp("BM\0\0\0\0\0\0\0\0\x3A\0\0\0\x28\0\0\0\0\1\0\0\1\0\0\0\1\0\x08\0", 30);
  // Fills up to byte 58, where the pixels start. The last four zeros are the only colour, so the
  // pixels 1 to 255 name colours that the file lacks, and are expected to be black too.
  bmp.append(28, '\0');
  for (int colour = 0; colour < 256; ++colour) bmp += static_cast<char>(colour);
  return bmp;
}

OrvaImageData Plain(uint32_t width, uint32_t height) {
  OrvaImageData image;
  image.width = width;
  image.height = height;
  image.row_bytes = width * 4;
  image.bit_depth = 32;
  image.format = kImageFormatRgba;
  // The literal is appended up to its first zero byte, so none of the four bytes may be 0.
  for (uint64_t i = 0; i < uint64_t{width} * height; ++i) image.pixels += "\x10\x20\x30\xFF";
  return image;
}

// None of these pictures has an alpha value, so each pixel must end in 0xFF. The PNG has one pixel
// in each of two passes, both with a filter byte in front: 0x80 gives white and 0 gives black.
TEST(Image, BecomesRgbaWhateverItWas) {
  struct {
    std::string encoded;
    uint32_t width, height;
    std::string pixels;
  } const cases[] = {
      {kColour, 2, 1, "\1\2\3\xFF\4\5\6\xFF"},
      {kGrey, 1, 2, "\7\7\7\xFF\x8\x8\x8\xFF"},
      {kPalette, 1, 1, std::string("\xFF\0\0\xFF", 4)},
      {kCut, 2, 1, std::string("\1\2\3\xFF\0\0\0\xFF", 8)},
      {Png(std::string("\0\0\0\2\0\0\0\1\1\0\0\0\1", 13), std::string("\0\x80\0\0", 4)), 2, 1,
       std::string("\xFF\xFF\xFF\xFF\0\0\0\xFF", 8)},  // interlaced, a bit for each pixel
      {Bmp(), 256, 1, Repeat(256, std::string("\0\0\0\xFF", 4))},
      {"#?RGBE\nFORMAT=32-bit_rle_rgbe\n\n-Y 1 +X 1\n\x80\x80\x80\x81", 1, 1, "\xFF\xFF\xFF\xFF"},
  };
  for (const auto& [encoded, width, height, pixels] : cases) {
    OrvaImageData image;
    ASSERT_EQ(ReadImage(encoded, &image), kSuccess) << encoded;
    EXPECT_EQ(image.width, width);
    EXPECT_EQ(image.height, height);
    EXPECT_EQ(image.row_bytes, width * 4);
    EXPECT_EQ(image.pixels, pixels);
  }
}

TEST(Image, IsRefusedWhenDamagedOrMeantToHarm) {
  std::string huge = kPalette;  // 60,927 times 60,927 pixels in 35 bytes
  // Only the stated size changes. The codes still stand for one pixel, so IsSafeImage accepts them
  // and CanHavePixels has to refuse.
  huge.replace(6, 4, "\xFF\xED\xFF\xED");
  const std::string scan("\xFF\xDA\0\x08\1\1\0\1\x3F\x10\0", 11);
  struct {
    const char* name;
    std::string encoded;
  } const cases[] = {
      {"nothing", ""},
      {"no picture", "no picture"},
      {"a huge GIF", huge},
      {"a huge TGA", std::string("\0\0\2\0\0\0\0\0\0\0\0\0\x80\x3E\x40\x1F\x20\0", 18)},
      {"two bytes for each colour", "P6 2 1 65535\n123456789012"},
      {"the same, cut", "P6 600 600 647"},
      {"a row that never ends", "#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 9 +X 9\n\2\2\1"},
      {"one pixel, and much more",
       Png(std::string("\0\0\0\1\0\0\0\1\x08\0\0\0\0", 13), std::string(1'000'000, '\0'))},
      {"510 codes in a table",
       Jpeg(std::string("\xFF\xC4\2\x11", 4) + std::string(15, '\0') + std::string(512, '\xFF'))},
      {"101 scans", Jpeg(Repeat(101, scan))},
      {"40 million pixels that nobody sees", Gif(5'200)},
  };
  for (const auto& [name, encoded] : cases) {
    OrvaImageData image;
    EXPECT_EQ(ReadImage(encoded, &image), kErrorUtilsImageParseFail) << name;
    // Both fields are set before decoding starts, so they hold after a failure as well.
    EXPECT_EQ(image.bit_depth, 32u);
    EXPECT_EQ(image.format, 1u);
  }
  OrvaImageData image;
  EXPECT_EQ(ReadImage(Jpeg(Repeat(100, scan)), &image), kSuccess);
  // 5,000 blocks make 38,750,000 pixels, within the limit of 40 million; the 5,200 above make
  // 40,300,000.
  EXPECT_EQ(ReadImage(Gif(5'000), &image), kSuccess);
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
    // With one colour everywhere the result is known for any size, whatever filter the scaler
    // uses.
    EXPECT_EQ(resized.pixels, Plain(test.new_width, test.new_height).pixels);
  }
}

TEST(Image, IsNotResizedBeyondItsBytesOrTheMachine) {
  OrvaImageData other_format = Plain(2, 2);
  other_format.format = 2;
  OrvaImageData lying = Plain(2, 2);
  // Now it states 3 * 2 = 6 pixels but has bytes for 4, and the scaler would read past them.
  lying.width = 3;
  OrvaImageData overflowing = Plain(2, 2);
  // The sides multiply to 2^62, which fits into 64 bits, but four bytes for each pixel would wrap
  // to 0. ResizeImage therefore divides the number of bytes instead.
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
      {"too much memory", Plain(1, 50000), 20000, 1, kErrorUtilsImageBufferAllocateFail},
      {"too much time", Plain(100000, 1), 99999, 1, kErrorUtilsImageBufferAllocateFail},
  };
  for (const auto& test : cases) {
    OrvaImageData resized;
    // Shows that a failed call leaves the target alone: the result is built apart and moved there
    // only at the end.
    resized.pixels = "untouched";
    EXPECT_EQ(ResizeImage(test.image, &resized, test.width, test.height), test.result) << test.name;
    EXPECT_EQ(resized.pixels, "untouched") << test.name;
  }
}

}  // namespace
}  // namespace pelmo
