#include "bus/tables/uri.h"

#include <algorithm>

#include "bus/tables/error.h"
#include "codec/text_number.h"
#include "platform/text.h"

namespace pelmo::bus {
namespace {

constexpr std::string_view kSchemeEnd = "://";
constexpr size_t kMaxSchemeEnd = 1'018;
constexpr size_t kMaxNumber = 31;

constexpr HsxField kMetaFields[] = {{0, 0, '/'},   {8, 32, ':'}, {40, 0, ':'}, {44, 0, '/'},
                                    {48, 32, ':'}, {80, 0, '/'}, {84, 360, 0}};
constexpr HsxField kDataFields[] = {{0, 0, '/'},   {8, 32, ':'}, {40, 32, '/'},
                                    {72, 32, '/'}, {104, 32, 0}, {136, 360, 0}};
constexpr HsxScheme kSchemes[] = {{kHsxMeta, "hsx-meta", kMetaFields, 4, 7},
                                  {kHsxData, "hsx-data", kDataFields, 5, 5}};

/// As it comes back from memory.
std::string NumberText(std::string_view text) {
  if (text == "*") return "*";
  const auto number = ReadLeadingNumber(text);
  const auto value = static_cast<int32_t>(number ? number->value : 0);
  return value == -1 ? "*" : std::to_string(value);
}

int32_t ReadFields(const HsxScheme& scheme, std::string_view text,
                   std::vector<std::string>* fields) {
  bool is_over = false;
  for (const HsxField& field : scheme.fields) {
    const bool is_number = field.room == 0;
    std::string value;
    if (is_over) {
      if (fields->back() == "*") value = "*";
    } else {
      const size_t end = std::min(text.find_first_of(":/"), text.size());
      if (end > (is_number ? kMaxNumber : field.room - 1)) {
        return HSX_ERROR(4, "a field is too long: {}", text);
      }
      value = text.substr(0, end);
      is_over = end == text.size();
      if (!is_over && field.separator == '/' && text[end] == ':') {
        return HSX_ERROR(3, "\":\" in place of \"/\": {}", text);
      }
      text.remove_prefix(is_over ? end : end + 1);
    }
    fields->push_back(is_number ? NumberText(value) : value);
  }
  return 0;
}

}  // namespace

const HsxScheme& SchemeOf(HsxType type) { return kSchemes[type == kHsxData]; }

std::string HsxUri::text() const {
  if (type == kHsxNone) return {};
  const HsxScheme& scheme = SchemeOf(type);
  std::string text = std::string(scheme.name) + "://";
  for (size_t i = 0; i < scheme.shown; ++i) {
    text += fields[i];
    if (i + 1 < scheme.shown) text += scheme.fields[i].separator;
  }
  return text;
}

HsxUri HsxUri::standard() const {
  HsxUri uri = *this;
  if (type == kHsxNone) return uri;
  const HsxScheme& scheme = SchemeOf(type);
  for (size_t i = scheme.identifying; i < fields.size(); ++i) {
    uri.fields[i] = scheme.fields[i].room == 0 ? "0" : "";
  }
  return uri;
}

bool HsxUri::is_value() const {
  if (type == kHsxNone) return false;
  const HsxScheme& scheme = SchemeOf(type);
  for (size_t i = 0; i < scheme.identifying; ++i) {
    const bool is_negative = scheme.fields[i].room == 0 && fields[i].starts_with('-');
    if (fields[i].empty() || fields[i] == "*" || is_negative) return false;
  }
  return true;
}

int32_t hsx_uri_set(HsxUri* uri, std::string_view text) {
  if (text.empty()) return HSX_ERROR(1, "no name");
  const size_t scheme_end = text.substr(0, kMaxSchemeEnd).find(kSchemeEnd);
  if (scheme_end == text.npos) return HSX_ERROR(2, "no \"://\" in {}", text);
  const auto* const scheme = std::ranges::find_if(kSchemes, [&](const HsxScheme& known) {
    return platform::SameName(known.name, text.substr(0, scheme_end));
  });
  if (scheme == std::end(kSchemes)) return HSX_ERROR(5, "another scheme: {}", text);

  HsxUri result{scheme->type, {}};
  const int32_t error =
      ReadFields(*scheme, text.substr(scheme_end + kSchemeEnd.size()), &result.fields);
  if (error != 0) return error;
  *uri = std::move(result);
  return 0;
}

}  // namespace pelmo::bus
