// The text that the library and a game hand to each other: UTF-8, with a terminating zero.
#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>
#include <type_traits>

#include "orva/array.h"

namespace pelmo {

/// An array of characters whose last element is the zero. So `count()` is `length() + 1`.
class OrvaBaseString : public OrvaArray<char> {
  template <class Text>
  using IfText = std::enable_if_t<std::is_convertible_v<const Text&, std::string_view>>;
  template <class Text>
  using IfOtherText = std::enable_if_t<!std::is_same_v<Text, OrvaBaseString>, IfText<Text>>;

 public:
  OrvaBaseString() { PushBack('\0'); }
  OrvaBaseString(const char* text) : OrvaBaseString(View(text)) {}
  OrvaBaseString(std::string_view text) { assign(text); }
  /// std::string and whatever else can be read as a std::string_view.
  template <class Text,
            class = std::enable_if_t<std::is_convertible_v<const Text&, std::string_view> &&
                                     !std::is_convertible_v<const Text&, const char*>>>
  OrvaBaseString(const Text& text) : OrvaBaseString(static_cast<std::string_view>(text)) {}

  const char* text() const { return data() == nullptr ? "" : data(); }
  std::uint32_t length() const { return count() == 0 ? 0 : count() - 1; }
  bool empty() const { return length() == 0; }
  operator std::string_view() const { return {text(), length()}; }

  /// A null pointer gives the empty text.
  bool assign(const char* text, std::uint32_t length) {
    if (text == nullptr || length == 0) {
      clear();
      return true;
    }
    if (length == UINT32_MAX || !Reserve(length + 1)) return false;
    return Assign(text, length) && PushBack('\0');
  }
  bool assign(std::string_view text) {
    return text.size() < UINT32_MAX && assign(text.data(), static_cast<std::uint32_t>(text.size()));
  }

  void clear() {
    FreeBuffer();
    PushBack('\0');
  }

  /// Negative, 0 or positive, by the bytes and then by the length.
  static std::int32_t Compare(const OrvaBaseString& a, const OrvaBaseString& b) {
    if (a.data() == nullptr || b.data() == nullptr) {
      return static_cast<std::int32_t>(a.data() != nullptr) - (b.data() != nullptr);
    }
    int order = std::memcmp(a.data(), b.data(), std::min(a.length(), b.length()));
    return order != 0 ? order : static_cast<std::int32_t>(a.length() - b.length());
  }
  /// Compares with everything that converts to std::string_view.
  template <class Text, class = IfText<Text>>
  friend bool operator==(const OrvaBaseString& a, const Text& b) {
    return std::string_view(a) == std::string_view(b);
  }
  template <class Text, class = IfText<Text>>
  friend bool operator!=(const OrvaBaseString& a, const Text& b) {
    return !(a == b);
  }
  template <class Text, class = IfOtherText<Text>>
  friend bool operator==(const Text& a, const OrvaBaseString& b) {
    return b == a;
  }
  template <class Text, class = IfOtherText<Text>>
  friend bool operator!=(const Text& a, const OrvaBaseString& b) {
    return !(b == a);
  }

 private:
  static std::string_view View(const char* text) { return text == nullptr ? "" : text; }
};

}  // namespace pelmo
