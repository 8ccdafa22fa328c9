#include "codec/text_number.h"

#include <algorithm>
#include <charconv>

#include "platform/text.h"

namespace pelmo {

std::optional<LeadingNumber> ReadLeadingNumber(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(platform::kWhiteSpace), text.size()));
  const bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);

  LeadingNumber number;
  const char* end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, number.value);
  if (error == std::errc::invalid_argument) return std::nullopt;
  number.too_large = error == std::errc::result_out_of_range;
  if (number.too_large) {
    number.value = UINT64_MAX;
  } else if (negative) {
    number.value = 0 - number.value;
  }
  number.rest = {stop, static_cast<size_t>(end - stop)};
  return number;
}

}  // namespace pelmo
