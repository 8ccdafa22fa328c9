#include "base/redact.h"

#include <algorithm>

#include "base/log.h"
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
  // Anybody could redeem a gift with its code, pay or read an order with the parameters of its
  // page, and add slices to an upload with its session.
  if (lower == "gift" || lower == "url_params" || lower == "session") return true;
  // A member called just "key" mostly holds the name of something, not a secret.
  return lower.ends_with("sign") || lower.ends_with("pwd") ||
         (lower.ends_with("key") && lower != "key");
}

/// Words that are secrets in an address, and harmless elsewhere.
bool IsSecretQueryName(std::string_view name) {
  return name == "key" || name == "code" || name == "sig";
}

/// The text form of a message shows a field that our schema doesn't know as `7: "..."`. Such a
/// field may hold a secret.
bool IsUnknownField(std::string_view name, std::string_view rest) {
  return rest.starts_with(": \"") && name.find_first_not_of("0123456789") == name.npos;
}

/// Whether a query parameter begins at `name`, also in an address that is itself the value of
/// another query parameter and therefore encoded.
bool BeginsInQuery(std::string_view text, size_t name) {
  const std::string_view before = text.substr(0, name);
  for (std::string_view sign : {"?", "&", "%3F", "%3f", "%26"}) {
    if (before.ends_with(sign)) return true;
  }
  return false;
}

/// JSON stands in addresses and on pages too.
constexpr std::string_view kQuotes[] = {"\"", "'", "%22", "&quot;", "&#34;", "&#39;", "&#x27;"};

/// Finds the value that belongs to a name. It never reads beyond the value's end, so that a text
/// with many names takes no longer than any other text.
class Value {
 public:
  Value(std::string_view text, size_t name_end) : text_(text), begin_(name_end) {}

  /// False when what follows the name is no value.
  bool FindBegin() {
    is_name_quoted_ = !SkipQuote().empty();
    SkipWhiteSpace();
    is_in_address_ = Skip("=") || Skip("%3D") || Skip("%3d") || Skip("%3A") || Skip("%3a");
    if (!is_in_address_ && !Skip(":")) return false;
    SkipWhiteSpace();
    return begin_ < text_.size();
  }

  /// False when the value is empty.
  bool FindEnd() {
    const char before = text_[begin_ - 1];
    const bool is_on_new_line = before == '\n' || before == '\r';
    if (const std::string_view quote = SkipQuote(); !quote.empty()) {
      end_ = FindQuote(quote);
    } else if (text_[begin_] == '[' || text_[begin_] == '{') {
      end_ = FindClosingBracket();
    } else if (is_name_quoted_ && !is_in_address_) {
      end_ = text_.find_first_of(",}] \t\r\n", begin_);
    } else if (is_on_new_line) {
      return false;  // the next header line
    } else {
      end_ = is_in_address_ ? FindEndInAddress() : text_.find_first_of("\r\n", begin_);
    }
    end_ = std::min(end_, text_.size());
    return end_ > begin_;
  }

  size_t begin() const { return begin_; }
  size_t end() const { return end_; }

 private:
  bool Skip(std::string_view word) {
    if (!text_.substr(begin_).starts_with(word)) return false;
    begin_ += word.size();
    return true;
  }

  void SkipWhiteSpace() {
    begin_ = std::min(text_.find_first_not_of(platform::kWhiteSpace, begin_), text_.size());
  }

  /// The quote with the backslashes before it, which JSON inside of JSON has; empty without one.
  std::string_view SkipQuote() {
    const size_t start = begin_;
    const size_t quote = std::min(text_.find_first_not_of('\\', begin_), text_.size());
    for (std::string_view spelling : kQuotes) {
      if (!text_.substr(quote).starts_with(spelling)) continue;
      begin_ = quote + spelling.size();
      return text_.substr(start, begin_ - start);
    }
    return {};
  }

  /// The next quote with as many backslashes before it as the opening one has.
  size_t FindQuote(std::string_view opening) const {
    size_t found = text_.find(opening, begin_);
    while (found != std::string_view::npos && found > begin_ && text_[found - 1] == '\\') {
      found = text_.find(opening, found + opening.size());
    }
    return found;
  }

  size_t FindClosingBracket() const {
    int depth = 0;
    for (size_t i = begin_; i < text_.size(); ++i) {
      if (text_[i] == '[' || text_[i] == '{') ++depth;
      if ((text_[i] == ']' || text_[i] == '}') && --depth == 0) return i + 1;
    }
    return text_.size();
  }

  size_t FindEndInAddress() const {
    constexpr std::string_view kEnds = "&;,\"'<>()[]{}# \t\r\n";
    size_t end = begin_;
    while (end < text_.size() && kEnds.find(text_[end]) == kEnds.npos &&
           !text_.substr(end).starts_with("%26")) {
      ++end;
    }
    return end;
  }

  std::string_view text_;
  size_t begin_;
  size_t end_ = 0;
  bool is_name_quoted_ = false;
  bool is_in_address_ = false;
};

/// Where "NAME:PASSWORD" ends that follows "://" in an address; `at` when there is none.
size_t UserInfoEnd(std::string_view text, size_t at) {
  const size_t end = text.find_first_of("@/?# \t\r\n\"'", at);
  return end != std::string_view::npos && text[end] == '@' ? end : at;
}

}  // namespace

std::string Redact(std::string_view text) {
  text = CutLogMessage(text);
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
      Value value(text, at);
      if (!value.FindBegin()) continue;
      if (!IsSecretName(name) && !(IsSecretQueryName(name) && BeginsInQuery(text, begin)) &&
          !IsUnknownField(name, text.substr(at))) {
        continue;
      }
      if (!value.FindEnd()) continue;
      hide(value.begin(), value.end());
      at = value.end();
    }
  }
  return result.append(text, copied, text.size() - copied);
}

std::string RedactValue(std::string_view name, std::string_view value) {
  return IsSecretName(name) ? std::string(kHidden) : Redact(value);
}

}  // namespace pelmo
