/*
 * Converts text by two routes. UTF-8 and UTF-16 are translated here, character by character:
 * `TakeCharacter` or the pairing of surrogates yields a code point, and an `Append` writes it.
 * Other code pages go through iconv, wrapped in `Converter`, whose callers supply the substitute
 * for what can't be converted. Page 0 is resolved before the route is chosen, from a setting that
 * the whole process shares. Bad characters are replaced, and only a page that iconv can't open
 * gives no result.
 */
#include "platform/text.h"

#include <iconv.h>

#include <algorithm>
#include <atomic>
#include <cerrno>

namespace pelmo::platform {
namespace {

constexpr char32_t kReplacement = 0xFFFD;

// Never holds `kSystemCodePage`, because `SetSystemCodePage` stores UTF-8 instead. One look-up
// therefore always resolves page 0.
std::atomic<uint32_t> system_code_page = kUtf8CodePage;

constexpr bool IsHighSurrogate(char32_t c) { return c >= 0xD800 && c < 0xDC00; }
constexpr bool IsLowSurrogate(char32_t c) { return c >= 0xDC00 && c < 0xE000; }

void Append(std::u16string& out, char32_t c) {
  if (c < 0x10000) {
    out += static_cast<char16_t>(c);
  } else {
    // U+1F600 less 0x10000 is 0xF600, whose upper bits 0x3D give 0xD83D. The lower ten bits,
    // 0x200, give 0xDE00; the subtraction doesn't change them.
    out += static_cast<char16_t>(0xD800 + ((c - 0x10000) >> 10));
    out += static_cast<char16_t>(0xDC00 + (c & 0x3FF));
  }
}

void Append(std::string& out, char32_t c) {
  const auto tail = [&](int shift) { out += static_cast<char>(0x80 | ((c >> shift) & 0x3F)); };
  if (c < 0x80) {
    out += static_cast<char>(c);
  } else if (c < 0x800) {
    // U+00E9 becomes C3 A9: 0xC0 with the upper bits 3, then 0x80 with the lower six, 0x29.
    out += static_cast<char>(0xC0 | (c >> 6));
    tail(0);
  } else if (c < 0x10000) {
    out += static_cast<char>(0xE0 | (c >> 12));
    tail(6), tail(0);
  } else {
    out += static_cast<char>(0xF0 | (c >> 18));
    tail(12), tail(6), tail(0);
  }
}

/// Takes one character from the front of a text that is not empty. When it is malformed, only those
/// bytes are taken that can't begin the next character.
char32_t TakeCharacter(std::string_view* text) {
  const auto byte = [&](size_t i) { return static_cast<unsigned char>((*text)[i]); };
  const unsigned char lead = byte(0);
  // A stray byte from 0x80 to 0xBF also gets length 2 here, and is refused below for being under
  // 0xC2.
  const size_t length = lead < 0x80 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
  char32_t c = length == 1 ? lead : lead & (0x7F >> length);
  size_t taken = 1;
  // 0xC0 and 0xC1 could only begin ASCII characters spelt too long, and bytes above 0xF4 only code
  // points beyond U+10FFFF.
  if (length > 1 && (lead < 0xC2 || lead > 0xF4)) {
    c = kReplacement;
  } else {
    // The second byte tells characters that are spelt too long, too large, or half a surrogate.
    unsigned char low = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
    unsigned char high = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
    // The narrow limits hold for the second byte only, as each step widens them again. In ED A0 80
    // the A0 exceeds 0x9F, so just ED is taken. The other two bytes are then malformed by
    // themselves, which makes three replacements.
    for (; taken < length; ++taken, low = 0x80, high = 0xBF) {
      if (taken == text->size() || byte(taken) < low || byte(taken) > high) break;
      c = (c << 6) | (byte(taken) & 0x3F);
    }
    if (taken < length) c = kReplacement;
  }
  text->remove_prefix(taken);
  return c;
}

class Converter {
 public:
  Converter(const std::string& to, const std::string& from)
      : handle_(iconv_open(to.c_str(), from.c_str())) {}
  ~Converter() {
    if (is_open()) iconv_close(handle_);
  }
  Converter(const Converter&) = delete;
  Converter& operator=(const Converter&) = delete;

  bool is_open() const { return handle_ != reinterpret_cast<iconv_t>(-1); }

  /// `skip` is called with what cannot be converted, writes a substitute and gives the number of
  /// bytes that it stands for.
  template <typename Skip>
  std::string Convert(std::string_view text, Skip skip) {
    std::string out;
    char buffer[1024];
    char* in = const_cast<char*>(text.data());
    size_t left = text.size();
    for (bool ended = false; !ended;) {
      char* free = buffer;
      size_t room = sizeof buffer;
      // The last call writes what brings the output back to its first state.
      ended = left == 0;
      const size_t result = iconv(handle_, ended ? nullptr : &in, &left, &free, &room);
      // Saved at once, because `append` may allocate and change `errno`.
      const int error = errno;
      out.append(buffer, free);
      // E2BIG only means that the buffer is full, so the loop goes on where iconv stopped. Other
      // errors, a character cut off at the end included, go to `skip`.
      if (result != static_cast<size_t>(-1) || error == E2BIG) continue;
      // The number must lie between 1 and `left`: 0 would repeat the same error forever, and more
      // would make `left` wrap.
      const size_t skipped = skip(std::string_view(in, left), out);
      in += skipped;
      left -= skipped;
    }
    return out;
  }

 private:
  iconv_t handle_;
};

uint32_t ResolveCodePage(uint32_t code_page) {
  return code_page == kSystemCodePage ? system_code_page.load() : code_page;
}

std::string CodePageName(uint32_t code_page) {
  if (code_page == 20127) return "ASCII";
  if (code_page == 54936) return "GB18030";
  // 28605, for example, is ISO-8859-15.
  if (code_page > 28590 && code_page < 28606)
    return "ISO-8859-" + std::to_string(code_page - 28590);
  return "CP" + std::to_string(code_page);
}

// With the byte order in the name, iconv neither writes nor expects a byte order mark. The callers
// copy these bytes from and to `char16_t`, which fits a little-endian machine.
constexpr char kWideName[] = "UTF-16LE";

}  // namespace

std::u16string Utf8ToWide(std::string_view utf8) {
  std::u16string wide;
  // Enough for any input, as no character has more UTF-16 units than UTF-8 bytes.
  wide.reserve(utf8.size());
  while (!utf8.empty()) {
    const auto special = std::ranges::find_if(utf8, [](char c) { return (c & 0x80) != 0; });
    wide.append(utf8.begin(), special);  // mostly all of it
    utf8.remove_prefix(static_cast<size_t>(special - utf8.begin()));
    if (!utf8.empty()) Append(wide, TakeCharacter(&utf8));
  }
  return wide;
}

std::string WideToUtf8(std::u16string_view wide) {
  std::string utf8;
  utf8.reserve(wide.size());
  for (size_t i = 0; i < wide.size(); ++i) {
    char32_t c = wide[i];
    if (IsHighSurrogate(c) && i + 1 < wide.size() && IsLowSurrogate(wide[i + 1])) {
      // D83D DE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600. The increment steps over the second
      // half.
      c = 0x10000 + ((c - 0xD800) << 10) + (wide[++i] - 0xDC00);
    } else if (IsHighSurrogate(c) || IsLowSurrogate(c)) {
      c = kReplacement;
    }
    Append(utf8, c);
  }
  return utf8;
}

std::optional<std::u16string> DecodeCodePage(std::string_view text, uint32_t code_page) {
  code_page = ResolveCodePage(code_page);
  if (code_page == kUtf8CodePage) return Utf8ToWide(text);
  Converter converter(kWideName, CodePageName(code_page));
  if (!converter.is_open()) return std::nullopt;

  const std::string bytes = converter.Convert(text, [](std::string_view, std::string& out) {
    // U+FFFD in UTF-16LE. One byte is skipped, and the conversion tries again from the next.
    out += "\xFD\xFF";
    return size_t{1};
  });
  std::u16string wide(bytes.size() / 2, u'\0');
  bytes.copy(reinterpret_cast<char*>(wide.data()), wide.size() * 2);
  return wide;
}

std::optional<std::string> EncodeCodePage(std::u16string_view text, uint32_t code_page) {
  code_page = ResolveCodePage(code_page);
  if (code_page == kUtf8CodePage) return WideToUtf8(text);
  Converter converter(CodePageName(code_page), kWideName);
  if (!converter.is_open()) return std::nullopt;

  const std::string_view bytes(reinterpret_cast<const char*>(text.data()), text.size() * 2);
  return converter.Convert(bytes, [](std::string_view rest, std::string& out) {
    out += '?';
    // The second byte of each unit is its upper one. 3D D8 00 DE is a pair, so one '?' stands for
    // all four bytes.
    const bool is_pair = rest.size() >= 4 && (rest[1] & 0xFC) == 0xD8 && (rest[3] & 0xFC) == 0xDC;
    return size_t{is_pair ? 4u : 2u};
  });
}

void SetSystemCodePage(uint32_t code_page) {
  system_code_page = code_page == kSystemCodePage ? kUtf8CodePage : code_page;
}

std::vector<std::string_view> Split(std::string_view text, char separator) {
  std::vector<std::string_view> pieces;
  // The pieces point into the caller's text, which must outlive them. An empty text gives one
  // empty piece.
  for (size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + 1)) {
    pieces.push_back(text.substr(0, end));
  }
  pieces.push_back(text);
  return pieces;
}

}  // namespace pelmo::platform
