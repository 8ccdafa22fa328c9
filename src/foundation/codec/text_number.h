// Decimal numbers at the beginning of a text, read as the C library reads them.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace pelmo {

struct LeadingNumber {
  uint64_t value = 0;  // the largest one when the digits say more
  bool too_large = false;
  std::string_view rest;  // what follows the digits
};

/// Accepts white space and one sign before the digits; a minus gives 2^64 less the number.
std::optional<LeadingNumber> ReadLeadingNumber(std::string_view text);

}  // namespace pelmo
