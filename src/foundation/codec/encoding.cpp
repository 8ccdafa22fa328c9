/*
 * Converts texts between UTF-8, UTF-16 and the system's code page, and bytes to and from printable
 * digits. UTF-8 is taken apart one code point at a time and put together the same way, while code
 * page texts go through UTF-16 in both directions. Each conversion builds its result aside and
 * hands it over only on success, which is what leaves the caller's output alone after a failure.
 * Hex and base64 rest on constant digit tables, and both base64 decoders share one loop.
 */
#include "codec/encoding.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <utility>

#include "platform/text.h"

namespace pelmo {
namespace {

constexpr std::string_view kUpperDigits = "0123456789ABCDEF";
constexpr std::string_view kLowerDigits = "0123456789abcdef";
constexpr std::string_view kBase64 =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

/// Takes one code point from the front of a text; nothing when it is malformed. Surrogates are let
/// through: two of them in a row are how older versions wrote one character above U+FFFF.
std::optional<char32_t> TakeCodePoint(std::string_view* text) {
  // The text must not be empty here; the caller's loop sees to that.
  const auto lead = static_cast<uint8_t>(text->front());
  // A lead of 0x80 to 0xBF is a continuation byte and gets length 0. Leads from 0xF8 on get 4 for
  // now and are refused below.
  const size_t length = lead < 0x80 ? 1 : lead < 0xC0 ? 0 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
  if (length == 0 || length > text->size()) return std::nullopt;

  // The mask keeps the payload of the lead: 0x1F, 0x0F or 0x07 for two, three or four bytes. E2 82
  // AC gives 2, then 0x82, then 0x20AC.
  char32_t value = length == 1 ? lead : lead & (0x7F >> length);
  for (char next : text->substr(1, length - 1)) {
    if ((next & 0xC0) != 0x80) return std::nullopt;
    value = value << 6 | (next & 0x3F);
  }
  // The smallest value that needs each length. C0 AF would give 0x2F, which fits in one byte, so
  // it is refused as overlong.
  constexpr char32_t kSmallest[] = {0, 0, 0x80, 0x800, 0x10000};
  if (lead >= 0xF8 || value < kSmallest[length] || value > 0x10FFFF) return std::nullopt;
  text->remove_prefix(length);
  return value;
}

// The upper six bits tell the halves apart: 0x36 for D800 to DBFF, 0x37 for DC00 to DFFF.
bool IsPair(char16_t high, char16_t low) { return high >> 10 == 0x36 && low >> 10 == 0x37; }

// A lone surrogate falls into the three-byte branch, and TakeCodePoint reads that form back.
void AppendUtf8(char32_t c, std::string* out) {
  const auto tail = [&](int shift) { *out += static_cast<char>(0x80 | (c >> shift & 0x3F)); };
  if (c < 0x80) {
    *out += static_cast<char>(c);
  } else if (c < 0x800) {
    *out += static_cast<char>(0xC0 | c >> 6);
    tail(0);
  } else if (c < 0x10000) {
    *out += static_cast<char>(0xE0 | c >> 12);
    tail(6);
    tail(0);
  } else {
    *out += static_cast<char>(0xF0 | c >> 18);
    tail(12);
    tail(6);
    tail(0);
  }
}

std::string ToHex(ByteView bytes, std::string_view digits) {
  std::string hex(bytes.size() * 2, '\0');
  char* out = hex.data();
  for (std::byte b : bytes) {
    *out++ = digits[std::to_integer<size_t>(b >> 4)];
    *out++ = digits[std::to_integer<size_t>(b & std::byte{15})];
  }
  return hex;
}

constexpr std::array<int8_t, 256> Base64Values() {
  std::array<int8_t, 256> values{};
  values.fill(-1);
  for (size_t i = 0; i < kBase64.size(); ++i) {
    // The cast keeps the index from being negative where char is signed.
    values[static_cast<uint8_t>(kBase64[i])] = static_cast<int8_t>(i);
  }
  return values;
}

std::string DecodeBase64(std::string_view text, bool pass_over_others) {
  static constexpr auto kValues = Base64Values();
  std::string bytes;
  // Four digits give three bytes, and up to three digits left over give at most two more.
  bytes.reserve(text.size() / 4 * 3 + 2);
  uint32_t bits = 0;
  int count = 0;
  for (char c : text) {
    const int value = kValues[static_cast<uint8_t>(c)];
    if (value < 0) {
      if (pass_over_others) continue;
      break;
    }
    // Old bits may run off the top, since only the newest `count` bits still matter. For "YW" the
    // value is 24 * 64 + 22 = 1558 with 12 bits; shifted right by 4 it gives 97, "a". Fewer than 8
    // bits at the end are dropped.
    bits = bits << 6 | static_cast<uint32_t>(value);
    count += 6;
    if (count >= 8) {
      count -= 8;
      bytes += static_cast<char>(bits >> count);
    }
  }
  return bytes;
}

}  // namespace

bool TryUtf8ToWide(std::string_view utf8, std::u16string* wide) {
  std::u16string result;
  // UTF-16 needs no more units than UTF-8 has bytes: four bytes become two units, and shorter
  // sequences one.
  result.reserve(utf8.size());
  while (!utf8.empty()) {
    const auto c = TakeCodePoint(&utf8);
    if (!c) return false;
    if (*c < 0x10000) {
      // Surrogates spelled as two three-byte sequences pass here one after the other and so form a
      // proper pair.
      result += static_cast<char16_t>(*c);
    } else {
      // 0xD7C0 is 0xD800 less 0x40, which takes off the 0x10000 that a pair does not store.
      // U+1F600 gives 0xD7C0 + 0x7D = 0xD83D, and then 0xDE00.
      result += static_cast<char16_t>(0xD7C0 + (*c >> 10));
      result += static_cast<char16_t>(0xDC00 | (*c & 0x3FF));
    }
  }
  *wide = std::move(result);
  return true;
}

bool TryWideToUtf8(std::u16string_view wide, std::string* utf8) {
  std::string result;
  result.reserve(wide.size());
  for (size_t i = 0; i < wide.size(); ++i) {
    char32_t c = wide[i];
    if (i + 1 < wide.size() && IsPair(wide[i], wide[i + 1])) {
      // The increment also uses up the low half, so that the loop does not write it again.
      c = 0x10000 + ((c & 0x3FF) << 10) + (wide[++i] & 0x3FF);
    }
    AppendUtf8(c, &result);
  }
  *utf8 = std::move(result);
  return true;
}

bool TryAnsiToWide(std::string_view ansi, std::u16string* wide) {
  auto text = platform::DecodeCodePage(ansi, platform::kSystemCodePage);
  if (text) *wide = std::move(*text);
  return text.has_value();
}

bool TryWideToAnsi(std::u16string_view wide, std::string* ansi) {
  auto text = platform::EncodeCodePage(wide, platform::kSystemCodePage);
  if (text) *ansi = std::move(*text);
  return text.has_value();
}

bool TryUtf8ToAnsi(std::string_view utf8, std::string* ansi) {
  std::u16string wide;
  return TryUtf8ToWide(utf8, &wide) && TryWideToAnsi(wide, ansi);
}

bool TryAnsiToUtf8(std::string_view ansi, std::string* utf8) {
  std::u16string wide;
  return TryAnsiToWide(ansi, &wide) && TryWideToUtf8(wide, utf8);
}

std::string BytesToHexString(ByteView bytes) { return ToHex(bytes, kUpperDigits); }
std::string BytesToLowerHexString(ByteView bytes) { return ToHex(bytes, kLowerDigits); }

namespace Common {

// Only the low four bits count, so 16 gives "0" again.
char ToHexChar(unsigned value) { return kUpperDigits[value & 15]; }

std::string Base64Encode(ByteView bytes) {
  std::string text;
  text.reserve((bytes.size() + 2) / 3 * 4);
  for (size_t i = 0; i < bytes.size(); i += 3) {
    const size_t count = std::min<size_t>(3, bytes.size() - i);
    uint32_t group = 0;
    for (size_t k = 0; k < 3; ++k) {
      // Bytes beyond the end count as zero, so the group has 24 bits in any case.
      group = group << 8 | (k < count ? std::to_integer<uint32_t>(bytes[i + k]) : 0);
    }
    for (size_t k = 0; k < 4; ++k) {
      // `count` bytes fill count + 1 digits, and the rest is padding. The single byte "a" is the
      // group 0x610000, which gives 24 and 16, so "YQ==".
      text += k <= count ? kBase64[group >> (18 - 6 * k) & 63] : '=';
    }
  }
  return text;
}

std::string Base64Decode(std::string_view text) { return DecodeBase64(text, false); }
std::string Base64DecodeLoose(std::string_view text) { return DecodeBase64(text, true); }

}  // namespace Common
}  // namespace pelmo
