#include "core/image_check.h"

#include <algorithm>
#include <array>
#include <optional>

#include "codec/byte_reader.h"

namespace pelmo {
namespace {

// A JPEG is segments with a marker and a length, and the data of a scan after some of them. A
// marker is 0xFF and a number; those with 0 and of restarts belong to the data.
enum JpegMarker : uint8_t {
  kFirstFrame = 0xC0,
  kLastFrame = 0xC2,
  kCodeTables = 0xC4,
  kFirstRestart = 0xD0,
  kStartOfImage = 0xD8,
  kEndOfImage = 0xD9,
  kScan = 0xDA,
};

constexpr int kMaxCodes = 256;
constexpr int kMaxScans = 100;
constexpr int64_t kMaxScannedPixels = 25 * kMaxImagePixels;

int BigEndian16(ByteReader* in) {
  const int high = in->U8();
  return high << 8 | in->U8();
}

/// Reads the tables as stb_image does: it compares the segment's length only after each table.
bool HasSoundTables(ByteReader in) {
  int left = BigEndian16(&in) - 2;
  while (left > 0) {
    in.Skip(1);  // which table
    int codes = 0;
    for (int length = 1; length <= 16; ++length) codes += in.U8();
    if (codes > kMaxCodes) return false;
    in.Skip(codes);
    left -= 17 + codes;
  }
  return true;
}

int64_t FramePixels(ByteReader in) {
  in.Skip(3);
  const int64_t height = BigEndian16(&in);
  return height * BigEndian16(&in);
}

bool IsSafeJpeg(std::string_view jpeg) {
  int scans = 0;
  int64_t pixels = 0, scanned = 0;
  for (size_t at = 0; (at = jpeg.find('\xFF', at)) != jpeg.npos;) {
    at = jpeg.find_first_not_of('\xFF', at);
    if (at == jpeg.npos) break;
    const auto marker = static_cast<uint8_t>(jpeg[at++]);
    if (marker == kEndOfImage) break;
    if (marker == 0 || (marker >= kFirstRestart && marker <= kStartOfImage)) continue;

    ByteReader segment(jpeg.substr(at));
    if (marker == kCodeTables && !HasSoundTables(segment)) return false;
    if (marker >= kFirstFrame && marker <= kLastFrame) pixels = FramePixels(segment);
    if (marker == kScan) {
      scanned += pixels;
      if (++scans > kMaxScans || scanned > kMaxScannedPixels) return false;
    }
    at += BigEndian16(&segment);
  }
  return true;
}

void SkipGifPalette(ByteReader* gif, uint8_t flags) {
  if ((flags & 0x80) != 0) gif->Skip(3 * (2 << (flags & 7)));
}

/// Goes to the data of the first picture. False when there is none.
bool FindGifData(ByteReader* gif) {
  gif->Skip(10);
  const uint8_t flags = gif->U8();
  gif->Skip(2);
  SkipGifPalette(gif, flags);
  while (true) {
    const uint8_t tag = gif->U8();
    if (tag == ',') {
      gif->Skip(8);
      SkipGifPalette(gif, gif->U8());
      return true;
    }
    if (tag != '!') return false;
    constexpr uint8_t kControl = 0xF9, kControlSize = 4;
    const uint8_t extension = gif->U8();
    uint8_t size = gif->U8();
    gif->Skip(size);
    if (extension == kControl && size != kControlSize) continue;  // stb_image expects no more of it
    while (size != 0) {
      size = gif->U8();
      gif->Skip(size);
    }
  }
}

/// The codes of a GIF, whose data comes in blocks.
class GifCodes {
 public:
  explicit GifCodes(ByteReader* gif) : gif_(*gif) {}

  /// Nothing behind the last block.
  std::optional<int> Next(int size) {
    while (bit_count_ < size) {
      if (block_size_ == 0) block_size_ = gif_.U8();
      if (block_size_ == 0) return std::nullopt;
      --block_size_;
      bits_ |= uint32_t{gif_.U8()} << bit_count_;
      bit_count_ += 8;
    }
    const auto code = static_cast<int>(bits_ % (1u << size));
    bits_ >>= size;
    bit_count_ -= size;
    return code;
  }

 private:
  ByteReader& gif_;
  int block_size_ = 0;  // what is left of it
  uint32_t bits_ = 0;
  int bit_count_ = 0;
};

/// The number of pixels that all codes stand for together. Each new code stands for the pixels of
/// the code before it and one more.
int64_t CountGifPixels(ByteReader* gif) {
  const int first_size = gif->U8() + 1;
  if (first_size > 13) return 0;
  const int clear = 1 << (first_size - 1), end = clear + 1;
  constexpr int kMaxStrings = 8192;
  std::array<uint16_t, kMaxStrings> lengths;
  std::fill_n(lengths.begin(), clear, uint16_t{1});

  GifCodes codes(gif);
  int64_t pixels = 0;
  int size = first_size, next = end + 1, previous = clear;
  while (const std::optional<int> code = codes.Next(size)) {
    if (*code == clear) {
      size = first_size;
      next = end + 1;
    } else {
      if (previous != clear && next < kMaxStrings) lengths[next++] = lengths[previous] + 1;
      if (*code == end || *code >= next) break;
      pixels += lengths[*code];
      if (next % (1 << size) == 0 && next < 4096) ++size;
    }
    previous = *code;
  }
  return pixels;
}

/// stb_image writes out the pixels of every code, even after the picture is full: few bytes could
/// keep it busy for minutes.
bool IsSafeGif(std::string_view bytes) {
  ByteReader gif(bytes);
  return !FindGifData(&gif) || CountGifPixels(&gif) <= kMaxImagePixels;
}

}  // namespace

bool IsSafeImage(std::string_view encoded) {
  if (encoded.starts_with("GIF")) return IsSafeGif(encoded);
  // Fill bytes (0xFF) may stand before the first marker of a JPEG.
  const bool is_jpeg = encoded.starts_with("\xFF\xD8") || encoded.starts_with("\xFF\xFF");
  return !is_jpeg || IsSafeJpeg(encoded);
}

bool CanHavePixels(std::string_view encoded, int64_t pixels) {
  constexpr struct {
    std::string_view start;
    int64_t pixels_in_a_byte;
  } kDensest[] = {
      {"\x89PNG", 8 * 1032},         // a bit each, deflated
      {"GIF", 4096 * 8 / 12},        // strings of 4096 in 12 bits
      {"\x53\x80\xF6\x34", 65'535},  // PIC: runs of a whole row
      {"\xFF\xD8", 64 * 8},          // JPEG: blocks of 64 in a bit
      {"", 128 / 2},                 // runs of 128 in two bytes
  };
  const auto format = std::find_if(std::begin(kDensest), std::end(kDensest), [&](const auto& each) {
    return encoded.starts_with(each.start);
  });
  return pixels <= kMaxImagePixels && pixels / format->pixels_in_a_byte <= std::ssize(encoded);
}

}  // namespace pelmo
