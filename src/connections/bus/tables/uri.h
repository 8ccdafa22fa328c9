// Names of objects in shared memory, and of the metadata that may describe them:
//
//   hsx-data://1/log:ring/a/b/more
//   hsx-meta://1/name:2:3/more:4/more
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace pelmo::bus {

enum HsxType : uint32_t { kHsxNone = 0, kHsxMeta = 1, kHsxData = 2 };

/// How a field of a name stands in the text, and in memory.
struct HsxField {
  uint32_t offset;
  uint32_t room;   // of a text, with its end; 0 for a number, which has 4 bytes
  char separator;  // behind it; 0: any
};

struct HsxScheme {
  HsxType type;
  std::string_view name;
  std::span<const HsxField> fields;
  size_t identifying;  // so many fields, from the first on
  size_t shown;
};
/// Of all types but `kHsxNone`.
const HsxScheme& SchemeOf(HsxType type);

struct HsxUri {
  HsxType type = kHsxNone;
  std::vector<std::string> fields;  // "*" stands for any

  std::string text() const;
  /// Only what identifies the object.
  HsxUri standard() const;
  /// Whether it names one object.
  bool is_value() const;
  bool operator==(const HsxUri&) const = default;
};

/// What the text leaves out is 0 or empty, or "*" after a "*". -1 for an empty text, -2 without
/// "://", -3 for a ":" in place of a "/", -4 for a field that is too long, -5 for another scheme.
int32_t hsx_uri_set(HsxUri* uri, std::string_view text);

}  // namespace pelmo::bus
