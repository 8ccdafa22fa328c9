#include "bus/tables/uri.h"

#include <algorithm>

#include "codec/text_number.h"
#include "platform/text.h"

namespace pelmo::bus {
namespace {

constexpr std::string_view kScheme = "hsx-data";
constexpr size_t kMaxSchemeEnd = 1'018;
constexpr size_t kMaxText = 31, kMaxLastText = 359;

}  // namespace

std::string HsxDataUri::text() const {
  return std::string(kScheme) + "://" + (number == -1 ? "*" : std::to_string(number)) + "/" +
         texts[0] + ":" + texts[1] + "/" + texts[2] + "/" + texts[3];
}

bool HsxDataUri::is_value() const {
  return number >= 0 && std::ranges::none_of(texts, [](const std::string& text) {
           return text.empty() || text == "*";
         });
}

std::optional<HsxDataUri> hsx_uri_set_data(std::string_view text, HsxUriError* error) {
  const auto fail = [&](HsxUriError reason) {
    *error = reason;
    return std::nullopt;
  };
  const size_t scheme_end = text.substr(0, kMaxSchemeEnd).find("://");
  if (scheme_end == text.npos) return fail(kHsxNoUri);
  if (!platform::SameName(text.substr(0, scheme_end), kScheme)) return fail(kHsxOtherScheme);
  text.remove_prefix(scheme_end + 3);

  // The number, four texts, and one more that identifies nothing
  std::array<std::string, 6> fields;
  bool is_over = false;
  for (size_t i = 0; i < fields.size(); ++i) {
    if (is_over) {
      if (fields[i - 1] == "*") fields[i] = "*";
      continue;
    }
    const size_t end = std::min(text.find_first_of(":/"), text.size());
    if (end > (i == 5 ? kMaxLastText : kMaxText)) return fail(kHsxTooLong);
    fields[i] = text.substr(0, end);
    is_over = end == text.size();
    const bool needs_slash = i == 0 || i == 2 || i == 3;
    if (!is_over && needs_slash && text[end] == ':') return fail(kHsxBadSeparator);
    text.remove_prefix(is_over ? end : end + 1);
  }
  HsxDataUri uri;
  const auto number = ReadLeadingNumber(fields[0]);
  uri.number = fields[0] == "*" ? -1 : number ? static_cast<int32_t>(number->value) : 0;
  std::copy_n(fields.begin() + 1, uri.texts.size(), uri.texts.begin());
  return uri;
}

}  // namespace pelmo::bus
