// Text between UTF-8, UTF-16 and the code pages that older files and programs use.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace pelmo::platform {

/// Malformed input becomes U+FFFD; code points above U+FFFF are surrogate pairs.
std::u16string Utf8ToWide(std::string_view utf8);
std::string WideToUtf8(std::u16string_view wide);

/// Code page numbers: 0 means the system's page, 65001 is UTF-8; 936, 1252 and the like are
/// converted where the machine knows them. An unknown page gives nothing.
inline constexpr uint32_t kSystemCodePage = 0;
inline constexpr uint32_t kUtf8CodePage = 65001;

std::optional<std::u16string> DecodeCodePage(std::string_view text, uint32_t code_page);
/// Characters that the page lacks become '?'.
std::optional<std::string> EncodeCodePage(std::u16string_view text, uint32_t code_page);

/// Which page number 0 stands for. UTF-8 unless set.
void SetSystemCodePage(uint32_t code_page);

/// ASCII only, whatever the host's locale is.
constexpr char LowerAscii(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }
constexpr char16_t LowerAscii(char16_t c) {
  return c >= u'A' && c <= u'Z' ? static_cast<char16_t>(c + 32) : c;
}

/// Equal but for the case of A to Z.
constexpr bool SameName(std::string_view a, std::string_view b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](char x, char y) { return LowerAscii(x) == LowerAscii(y); });
}

inline constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";

/// Removes white space, or the characters of `outside`, from both ends.
constexpr std::string_view Trim(std::string_view text, std::string_view outside = kWhiteSpace) {
  const size_t first = text.find_first_not_of(outside);
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(outside) - first + 1);
}

/// What stands between the separators, empty pieces too: "a,,b" has three.
std::vector<std::string_view> Split(std::string_view text, char separator);

/// Writes a line for programmers to the file that the variable ORVA_DEBUG_OUTPUT names. Does
/// nothing when the variable isn't set.
void DebugOutput(std::string_view text);

}  // namespace pelmo::platform
