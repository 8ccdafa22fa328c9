// Names of objects in shared memory: "hsx-data://1/log:ring/a/b".
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace pelmo::bus {

/// What identifies an object. A number of -1 and the text "*" stand for any.
struct HsxDataUri {
  int32_t number = 0;
  std::array<std::string, 4> texts;

  /// The standard form.
  std::string text() const;
  /// Whether it names one object.
  bool is_value() const;
  bool operator==(const HsxDataUri&) const = default;
};

enum HsxUriError { kHsxNoUri = 2, kHsxBadSeparator = 3, kHsxTooLong = 4, kHsxOtherScheme = 5 };

/// Nothing (`error`) for a text that is none. What the text leaves out is empty, or "*" after a
/// "*".
std::optional<HsxDataUri> hsx_uri_set_data(std::string_view text, HsxUriError* error);

}  // namespace pelmo::bus
