// Header names of HTTP, which are compared without regard to the case of A to Z.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/text.h"

namespace pelmo {

inline std::string LowerCase(std::string_view text) {
  std::string lower(text);
  for (char& c : lower) c = platform::LowerAscii(c);
  return lower;
}

/// The value of the first header of that name.
template <class Lines>
std::optional<std::string> FindHeader(const Lines& lines, std::string_view name) {
  for (std::string_view line : lines) {
    const size_t colon = line.find(':');
    if (colon == line.npos || !platform::SameName(line.substr(0, colon), name)) continue;
    line.remove_prefix(colon + 1);
    if (line.starts_with(' ')) line.remove_prefix(1);
    return std::string(line);
  }
  return std::nullopt;
}

}  // namespace pelmo
