#include "platform/text.h"

#include <fcntl.h>
#include <iconv.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>

namespace pelmo::platform {
namespace {

constexpr char32_t kReplacement = 0xFFFD;

std::atomic<uint32_t> system_code_page = kUtf8CodePage;

uint32_t Resolve(uint32_t code_page) {
  return code_page == kSystemCodePage ? system_code_page.load() : code_page;
}

bool IsHighSurrogate(char32_t c) { return c >= 0xD800 && c < 0xDC00; }
bool IsLowSurrogate(char32_t c) { return c >= 0xDC00 && c < 0xE000; }

/// Takes one code point from the front of `text`, which is not empty.
char32_t TakeCodePoint(std::string_view* text) {
  auto byte = [&](size_t i) { return static_cast<unsigned char>((*text)[i]); };
  unsigned char first = byte(0);
  size_t length = first < 0x80 ? 1 : first < 0xC2 ? 0 : first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
  if (length == 0 || first > 0xF4) {
    text->remove_prefix(1);
    return kReplacement;
  }

  char32_t code = length == 1 ? first : first & (0x7F >> length);
  size_t taken = 1;
  for (; taken < length; ++taken) {
    if (taken == text->size() || (byte(taken) & 0xC0) != 0x80) break;
    code = code << 6 | (byte(taken) & 0x3F);
  }
  text->remove_prefix(taken);
  bool overlong = (length == 3 && code < 0x800) || (length == 4 && code < 0x10000);
  return taken < length || overlong || code > 0x10FFFF ? kReplacement : code;
}

void AppendWide(char32_t code, std::u16string* out) {
  if (code < 0x10000) {
    out->push_back(static_cast<char16_t>(code));
  } else {
    out->push_back(static_cast<char16_t>(0xD7C0 + (code >> 10)));
    out->push_back(static_cast<char16_t>(0xDC00 + (code & 0x3FF)));
  }
}

void AppendUtf8(char32_t code, std::string* out) {
  if (code < 0x80) {
    out->push_back(static_cast<char>(code));
    return;
  }
  int tail = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
  out->push_back(static_cast<char>((0xFF00 >> (tail + 1)) | (code >> (6 * tail))));
  while (tail-- > 0) out->push_back(static_cast<char>(0x80 | ((code >> (6 * tail)) & 0x3F)));
}

class Converter {
 public:
  Converter(const std::string& to, const std::string& from)
      : handle_(iconv_open(to.c_str(), from.c_str())) {}
  ~Converter() {
    if (ok()) iconv_close(handle_);
  }
  Converter(const Converter&) = delete;
  Converter& operator=(const Converter&) = delete;

  bool ok() const { return handle_ != reinterpret_cast<iconv_t>(-1); }

  /// Input that cannot be converted is passed over, `unit` bytes at a time.
  std::string Convert(std::string_view text, size_t unit, std::string_view instead) {
    std::string out;
    char* in = const_cast<char*>(text.data());
    size_t left = text.size();
    while (left > 0) {
      char buffer[512];
      char* next = buffer;
      size_t room = sizeof buffer;
      size_t result = iconv(handle_, &in, &left, &next, &room);
      int error = errno;
      out.append(buffer, sizeof buffer - room);
      if (result != static_cast<size_t>(-1) || error == E2BIG) continue;
      out.append(instead);
      size_t skip = std::min(unit, left);
      in += skip;
      left -= skip;
    }
    return out;
  }

 private:
  iconv_t handle_;
};

std::string PageName(uint32_t code_page) { return "CP" + std::to_string(code_page); }

}  // namespace

std::u16string ToWide(std::string_view utf8) {
  std::u16string wide;
  wide.reserve(utf8.size());
  while (!utf8.empty()) AppendWide(TakeCodePoint(&utf8), &wide);
  return wide;
}

std::string ToUtf8(std::u16string_view wide) {
  std::string utf8;
  utf8.reserve(wide.size());
  for (size_t i = 0; i < wide.size(); ++i) {
    char32_t code = wide[i];
    if (IsHighSurrogate(code) && i + 1 < wide.size() && IsLowSurrogate(wide[i + 1])) {
      code = 0x10000 + ((code - 0xD800) << 10) + (wide[++i] - 0xDC00);
    } else if (IsHighSurrogate(code) || IsLowSurrogate(code)) {
      code = kReplacement;
    }
    AppendUtf8(code, &utf8);
  }
  return utf8;
}

std::optional<std::u16string> DecodeCodePage(std::string_view text, uint32_t code_page) {
  code_page = Resolve(code_page);
  if (code_page == kUtf8CodePage) return ToWide(text);
  Converter converter("UTF-8", PageName(code_page));
  if (!converter.ok()) return std::nullopt;
  return ToWide(converter.Convert(text, 1, "\uFFFD"));
}

std::optional<std::string> EncodeCodePage(std::u16string_view text, uint32_t code_page) {
  code_page = Resolve(code_page);
  if (code_page == kUtf8CodePage) return ToUtf8(text);
  Converter converter(PageName(code_page), "UTF-16LE");
  if (!converter.ok()) return std::nullopt;
  std::string_view bytes(reinterpret_cast<const char*>(text.data()), text.size() * 2);
  return converter.Convert(bytes, 2, "?");
}

void SetSystemCodePage(uint32_t code_page) { system_code_page = code_page; }

void DebugOutput(std::string_view text) {
  static const char* const file = std::getenv("ORVA_DEBUG_OUTPUT");
  if (file == nullptr) return;
  int descriptor = open(file, O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600);
  if (descriptor < 0) return;
  std::string line(text);
  line += '\n';
  [[maybe_unused]] ssize_t written = write(descriptor, line.data(), line.size());
  close(descriptor);
}

}  // namespace pelmo::platform
