// Names in HTTP count without regard to the case of A to Z.
#pragma once

#include <string>
#include <string_view>

#include "platform/text.h"

namespace pelmo {

inline std::string LowerCase(std::string_view text) {
  std::string lower(text);
  for (char& c : lower) c = platform::LowerAscii(c);
  return lower;
}

}  // namespace pelmo
