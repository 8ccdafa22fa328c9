// Texts in other forms: UTF-8 and UTF-16, the system's code page, hex, base64.
#pragma once

#include <string>
#include <string_view>

#include "codec/byte_reader.h"
#include "platform/text.h"

namespace pelmo {

/// Malformed input becomes U+FFFD.
using platform::Utf8ToWide;
using platform::WideToUtf8;

// The strict forms: false for malformed input, and then the output stays as it was. A code point
// above U+FFFF may come as two three-byte sequences, one for each surrogate, as older versions
// wrote it.
bool TryUtf8ToWide(std::string_view utf8, std::u16string* wide);
bool TryWideToUtf8(std::u16string_view wide, std::string* utf8);
// "Ansi" is the system's code page.
bool TryAnsiToWide(std::string_view ansi, std::u16string* wide);
bool TryWideToAnsi(std::u16string_view wide, std::string* ansi);
bool TryUtf8ToAnsi(std::string_view utf8, std::string* ansi);
bool TryAnsiToUtf8(std::string_view ansi, std::string* utf8);

/// Two upper-case digits for each byte.
std::string BytesToHexString(ByteView bytes);
std::string BytesToLowerHexString(ByteView bytes);

namespace Common {

/// 0 to 15 as "0" to "9", "A" to "F".
char ToHexChar(unsigned value);

std::string Base64Encode(ByteView bytes);
/// Stops without an error at the first character that is not of the alphabet, "=" included.
std::string Base64Decode(std::string_view text);
/// Skips characters that are not of the alphabet, and goes on behind them.
std::string Base64DecodeLoose(std::string_view text);

}  // namespace Common
}  // namespace pelmo
