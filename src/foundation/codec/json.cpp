/*
 * Reads and writes JSON through jsoncpp and fetches typed members from it. Before parsing, the
 * text is rewritten so that its numbers have no decimal point, while strings and comments are
 * copied as they are. The typed readers share two templates, one for members that may be missing
 * and one for required ones, and each is given a conversion that answers nothing for a wrong type.
 * Failures therefore come back as false, and outputs are set only when a value has been converted.
 */
#include "codec/json.h"

#include <fmt/format.h>
#include <json/reader.h>
#include <json/writer.h>

#include <algorithm>
#include <exception>
#include <memory>
#include <optional>
#include <utility>

#include "codec/text_number.h"

namespace pelmo {
namespace {

// Made on the first call and not destroyed, so it stays usable while other static objects are torn
// down at exit. Comments in the text are accepted but not kept.
const Json::CharReaderBuilder& Reader() {
  static const auto& builder = *[] {
    auto* made = new Json::CharReaderBuilder;
    (*made)["collectComments"] = false;
    return made;
  }();
  return builder;
}

// Lives as long as the reader's settings. The empty indentation is what puts everything on one
// line.
const Json::StreamWriterBuilder& Writer() {
  static const auto& builder = *[] {
    auto* made = new Json::StreamWriterBuilder;
    (*made)["indentation"] = "";
    (*made)["commentStyle"] = "None";
    (*made)["emitUTF8"] = true;
    return made;
  }();
  return builder;
}

/// The number "9.99e5" as "999e3". What isn't a number stays as it is.
std::string WithoutPoint(std::string_view number) {
  // A number with two points comes back unchanged, so that jsoncpp still refuses it.
  const size_t point = number.find('.');
  if (point == number.npos || number.find('.', point + 1) != number.npos) {
    return std::string(number);
  }
  const size_t end = std::min(number.find_first_of("eE", point), number.size());
  const std::string_view fraction = number.substr(point + 1, end - point - 1);
  std::optional<LeadingNumber> exponent = LeadingNumber();
  if (end < number.size()) exponent = ReadLeadingNumber(number.substr(end + 1));
  // "1.5e5-3" has something left behind its exponent and stays as it is, to be refused by the
  // parser.
  if (!exponent || exponent->too_large || !exponent->rest.empty()) return std::string(number);
  // Each digit of the fraction lowers the exponent by one. A negative exponent is held as a
  // wrapped unsigned number, and the cast brings its sign back: "1.5e-7" becomes "15e-8".
  return fmt::format("{}{}e{}", number.substr(0, point), fraction,
                     static_cast<int64_t>(exponent->value - fraction.size()));
}

/// The length of the string or comment at the beginning of the text; 1 where there is neither.
size_t LengthOfText(std::string_view text) {
  size_t end = 1;
  if (text.starts_with('"')) {
    while (end < text.size() && text[end] != '"') end += text[end] == '\\' ? 2 : 1;
    // Takes in the closing quote. In an open string this goes beyond the text, as does a backslash
    // at its end; the minimum at the return corrects both.
    ++end;
  } else if (text.starts_with("//")) {
    end = text.find('\n');
  } else if (text.starts_with("/*")) {
    end = std::min(text.find("*/", 2), text.size() - 2) + 2;
  }
  return std::min(end, text.size());
}

/// jsoncpp reads numbers in the global C++ locale, which belongs to the game and may have another
/// decimal point. Numbers without a point are the same in every locale.
std::string WithoutPoints(std::string_view text) {
  std::string result;
  result.reserve(text.size() + text.size() / 8);
  while (!text.empty()) {
    size_t length = LengthOfText(text);
    // Only a digit or a sign starts a number. In [.5] the point is copied by itself, so the text
    // stays as wrong as it was.
    if (std::string_view("0123456789+-").find(text.front()) != text.npos) {
      length = std::min(text.find_first_not_of("0123456789+-.eE"), text.size());
      result += WithoutPoint(text.substr(0, length));
    } else {
      result += text.substr(0, length);
    }
    // The length is at least 1 for a text that isn't empty, so the loop comes to an end.
    text.remove_prefix(length);
  }
  return result;
}

const Json::Value* FindMemberOrSelf(const Json::Value& value, std::string_view name) {
  return name.empty() ? &value : FindJsonMember(value, name);
}

// Each function reads a value as one type, and answers nothing when the value has another type.

std::optional<uint32_t> AsUInt(const Json::Value& value) {
  return value.isUInt() ? std::optional(value.asUInt()) : std::nullopt;
}

std::optional<bool> AsBool(const Json::Value& value) {
  return value.isBool() ? std::optional(value.asBool()) : std::nullopt;
}

std::optional<std::string> AsString(const Json::Value& value) {
  return value.isString() ? std::optional(value.asString()) : std::nullopt;
}

/// Characters behind the digits are ignored, and digits beyond 64 bits give the largest number.
/// Only the text "0" itself counts as zero, so that a text without a number is not taken for one.
std::optional<uint64_t> AsDecimalText(const Json::Value& value) {
  const auto text = AsString(value);
  const auto number = text ? ReadLeadingNumber(*text) : std::nullopt;
  // "00" and "up" are refused here. "-1" is not: it wraps to 18446744073709551615.
  if (!number || (number->value == 0 && text != "0")) return std::nullopt;
  return number->value;
}

std::optional<uint64_t> AsUInt64(const Json::Value& value) {
  return value.isUInt64() ? std::optional<uint64_t>(value.asUInt64()) : AsDecimalText(value);
}

// A null `out` only skips the storing; the answer still tells whether the type was right.
template <typename T>
bool Store(std::optional<T> value, T* out) {
  if (value && out) *out = *std::move(value);
  return value.has_value();
}

// `if_missing` counts only when the member is absent. A member that is null is there with another
// type, so it gives false even if `if_missing` is true.
template <typename T>
bool Get(const Json::Value& object, std::string_view name, bool if_missing, T* out,
         std::optional<T> (*convert)(const Json::Value&)) {
  const Json::Value* member = FindJsonMember(object, name);
  return member ? Store(convert(*member), out) : if_missing;
}

template <typename T>
bool Read(const Json::Value& object, std::string_view name, T* out,
          std::optional<T> (*convert)(const Json::Value&)) {
  const Json::Value* member = FindMemberOrSelf(object, name);
  return member && Store(convert(*member), out);
}

}  // namespace

bool ParseJsonString(std::string_view text, Json::Value* value, std::string* error) {
  std::string messages;
  try {
    // The reader's messages give positions in this rewritten text, which can differ from those in
    // `text`.
    const std::string portable = WithoutPoints(text);
    // Parsed aside, so that a failure halfway leaves `value` untouched.
    Json::Value parsed;
    const std::unique_ptr<Json::CharReader> reader(Reader().newCharReader());
    if (reader->parse(portable.data(), portable.data() + portable.size(), &parsed, &messages)) {
      *value = std::move(parsed);
      return true;
    }
  } catch (const std::exception& e) {  // nested too deeply
    messages = e.what();
  }
  if (error) *error = std::move(messages);
  return false;
}

const Json::Value* FindJsonMember(const Json::Value& object, std::string_view name) {
  // The type is checked first because jsoncpp's find raises an error on arrays and plain values.
  // The pointer leads into `object` and is good only while that member exists.
  return object.isObject() ? object.find(name.data(), name.data() + name.size()) : nullptr;
}

std::string JsonValueToString(const Json::Value& value) {
  return Json::writeString(Writer(), value);
}

Json::Value WithoutNulls(Json::Value object) {
  if (!object.isObject()) return object;
  // The names are a list of their own, so members can be removed during the loop. Only the top
  // level is looked at: {"a":null,"b":{"c":null}} becomes {"b":{"c":null}}.
  for (const std::string& name : object.getMemberNames()) {
    if (object[name].isNull()) object.removeMember(name);
  }
  return object;
}

bool GetJsonUInt64(const Json::Value& object, std::string_view name, bool if_missing,
                   uint64_t* out) {
  return Get(object, name, if_missing, out, AsUInt64);
}
bool GetJsonUInt(const Json::Value& object, std::string_view name, bool if_missing, uint32_t* out) {
  return Get(object, name, if_missing, out, AsUInt);
}
bool GetJsonBool(const Json::Value& object, std::string_view name, bool if_missing, bool* out) {
  return Get(object, name, if_missing, out, AsBool);
}
bool GetJsonString(const Json::Value& object, std::string_view name, bool if_missing,
                   std::string* out) {
  return Get(object, name, if_missing, out, AsString);
}

bool ReadJsonUInt(const Json::Value& object, std::string_view name, uint32_t* out) {
  return Read(object, name, out, AsUInt);
}
// A JSON number is refused here, unlike in GetJsonUInt64, which takes 7 as well as "7".
bool ReadJsonUInt64Text(const Json::Value& object, std::string_view name, uint64_t* out) {
  return Read(object, name, out, AsDecimalText);
}
bool ReadJsonString(const Json::Value& object, std::string_view name, std::string* out) {
  return Read(object, name, out, AsString);
}

}  // namespace pelmo
