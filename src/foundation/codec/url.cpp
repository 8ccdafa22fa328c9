#include "codec/url.h"

#include <algorithm>
#include <optional>

#include "codec/encoding.h"

namespace pelmo {
namespace {

bool IsKept(char c) {
  return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
         std::string_view("-_.~/").find(c) != std::string_view::npos;
}

bool MayStandInUrl(char c) {
  return c > ' ' && c < '\x7F' &&
         std::string_view("\"#<>\\^`{|}").find(c) == std::string_view::npos;
}

std::string EncodeUnless(bool (*is_kept)(char), std::string_view text) {
  std::string encoded;
  encoded.reserve(text.size());
  for (char c : text) {
    if (is_kept(c)) {
      encoded += c;
    } else {
      encoded += '%';
      encoded += Common::ToHexChar(static_cast<unsigned char>(c) >> 4);
      encoded += Common::ToHexChar(static_cast<unsigned char>(c));
    }
  }
  return encoded;
}

std::optional<int> HexDigitValue(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return std::nullopt;
}

}  // namespace

bool PercentDecode(std::string* text) {
  std::string& in = *text;
  size_t length = 0;
  for (size_t i = 0; i < in.size(); ++i) {
    char c = in[i] == '+' ? ' ' : in[i];
    if (c == '%') {
      if (in.size() - i < 3) return false;
      const auto high = HexDigitValue(in[i + 1]), low = HexDigitValue(in[i + 2]);
      if (!high || !low) return false;
      c = static_cast<char>(*high << 4 | *low);
      i += 2;
    }
    in[length++] = c;
  }
  in.resize(length);
  return true;
}

namespace Common {

std::string UrlEncode(std::string_view text) { return EncodeUnless(IsKept, text); }

std::string CompleteUrl(std::string_view url) { return EncodeUnless(MayStandInUrl, url); }

void ParseUrlQuery(std::string_view url, std::map<std::string, std::string>* query) {
  size_t at = url.find('?');
  while (query && at != std::string_view::npos) {
    url.remove_prefix(at + 1);
    const std::string_view key = url.substr(0, url.find('='));
    url.remove_prefix(std::min(key.size() + 1, url.size()));
    at = url.find('&');
    query->emplace(key, url.substr(0, at));
  }
}

}  // namespace Common
}  // namespace pelmo
