#include "base/redact.h"

#include <algorithm>
#include <initializer_list>

#include "platform/text.h"

namespace pelmo {
namespace {

using platform::LowerAscii;

constexpr std::string_view kHidden = "***";

bool IsNameCharacter(char c) {
  return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' ||
         c == '-';
}

bool IsHexDigit(char c) {
  return (c >= '0' && c <= '9') || (LowerAscii(c) >= 'a' && LowerAscii(c) <= 'f');
}

bool IsSecretName(std::string_view name) {
  std::string lower(name);
  std::transform(lower.begin(), lower.end(), lower.begin(), [](char c) { return LowerAscii(c); });
  for (std::string_view word : {"ticket", "token", "cookie", "passw", "secret", "credential",
                                "usid", "signature", "verifier", "authorization"}) {
    if (lower.find(word) != std::string::npos) return true;
  }
  // "key" alone is mostly the name of something.
  return lower.ends_with("sign") || lower.ends_with("pwd") ||
         (lower.ends_with("key") && lower != "key");
}

/// Words that are secrets in an address, and harmless elsewhere.
bool IsSecretQueryName(std::string_view name) { return name == "key" || name == "code"; }

/// Also in an address that is itself a value of a query.
bool BeginsInQuery(std::string_view text, size_t name) {
  const std::string_view before = text.substr(0, name);
  for (std::string_view sign : {"?", "&", "%3F", "%3f", "%26"}) {
    if (before.ends_with(sign)) return true;
  }
  return false;
}

/// Finds out where the value ends that belongs to a name.
class ValueFinder {
 public:
  ValueFinder(std::string_view text, size_t name_end) : text_(text), at_(name_end) {}

  /// False when what follows is no value.
  bool Find() {
    const bool quoted_name = SkipQuote();
    SkipSpaces();
    const bool assigned = Skip("=") || Skip("%3D") || Skip("%3d");
    if (!assigned && !Skip(":")) return false;
    SkipSpaces();

    const size_t quote_from = at_;
    if (SkipQuote()) {
      end_ = FindQuote(text_.substr(quote_from, at_ - quote_from));
    } else if (at_ < text_.size() && (text_[at_] == '[' || text_[at_] == '{')) {
      end_ = FindClosingBracket();
    } else if (assigned) {
      const size_t size = text_.find_first_of("&;,\"'<>()[]{}# \t\r\n", at_) - at_;
      const std::string_view value = text_.substr(at_, size);
      end_ = at_ + std::min(value.find("%26"), value.size());
    } else {
      end_ = text_.find_first_of(quoted_name ? ",}] \t\r\n" : "\r\n", at_);
    }
    end_ = std::min(end_, text_.size());
    return end_ > at_;
  }

  size_t begin() const { return at_; }
  size_t end() const { return end_; }

 private:
  bool Skip(std::string_view word) {
    if (!text_.substr(at_).starts_with(word)) return false;
    at_ += word.size();
    return true;
  }

  void SkipSpaces() {
    while (Skip(" ")) {
    }
  }

  /// JSON inside of JSON has its quotes behind backslashes.
  bool SkipQuote() {
    const size_t quote = text_.find_first_not_of('\\', at_);
    if (quote == std::string_view::npos || (text_[quote] != '"' && text_[quote] != '\'')) {
      return false;
    }
    at_ = quote + 1;
    return true;
  }

  /// The next quote with as many backslashes before it as the opening one has.
  size_t FindQuote(std::string_view opening) const {
    size_t found = text_.find(opening, at_);
    while (found != std::string_view::npos && found > at_ && text_[found - 1] == '\\') {
      found = text_.find(opening, found + opening.size());
    }
    return found;
  }

  size_t FindClosingBracket() const {
    int depth = 0;
    for (size_t i = at_; i < text_.size(); ++i) {
      if (text_[i] == '[' || text_[i] == '{') ++depth;
      if ((text_[i] == ']' || text_[i] == '}') && --depth == 0) return i + 1;
    }
    return text_.size();
  }

  std::string_view text_;
  size_t at_;
  size_t end_ = 0;
};

/// Where "NAME:PASSWORD" ends that follows "://" in an address; `at` when there is none.
size_t UserInfoEnd(std::string_view text, size_t at) {
  const size_t end = text.find_first_of("@/?# \t\r\n\"'", at);
  return end != std::string_view::npos && text[end] == '@' ? end : at;
}

}  // namespace

std::string Redact(std::string_view text) {
  std::string result;
  size_t copied = 0;
  const auto hide = [&](size_t begin, size_t end) {
    result.append(text, copied, begin - copied).append(kHidden);
    copied = end;
  };

  for (size_t at = 0; at < text.size();) {
    if (text.substr(at).starts_with("://")) {
      at += 3;
      const size_t end = UserInfoEnd(text, at);
      if (end != at) hide(at, end);
      at = end;
    } else if (text[at] == '%' && at + 2 < text.size() && IsHexDigit(text[at + 1]) &&
               IsHexDigit(text[at + 2])) {
      at += 3;  // the two digits are no part of a name
    } else if (!IsNameCharacter(text[at])) {
      ++at;
    } else {
      const size_t begin = at;
      while (at < text.size() && IsNameCharacter(text[at])) ++at;
      const std::string_view name = text.substr(begin, at - begin);
      if (!IsSecretName(name) && !(IsSecretQueryName(name) && BeginsInQuery(text, begin))) continue;
      ValueFinder value(text, at);
      if (!value.Find()) continue;
      hide(value.begin(), value.end());
      at = value.end();
    }
  }
  return result.append(text, copied, text.size() - copied);
}

std::string_view RedactValue(std::string_view name, std::string_view value) {
  return IsSecretName(name) ? kHidden : value;
}

}  // namespace pelmo
