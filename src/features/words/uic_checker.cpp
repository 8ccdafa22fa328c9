#include "words/uic_checker.h"

#include <algorithm>
#include <cstdio>
#include <optional>

#include "codec/encoding.h"
#include "platform/text.h"
#include "words/uic_scrambler.h"

namespace pelmo {
namespace {

constexpr size_t kLongestText = 4096;  // characters
constexpr size_t kMostHits = 512;      // of one form

/// A character of the text: its 16-bit unit, and the bytes that stand for it.
struct Character {
  char16_t unit = 0;
  std::string_view bytes;
  bool is_masked = false;
};

/// A 16-bit unit, and the number of the character in the text to which it belongs.
struct Unit {
  char16_t value = 0;
  size_t character = 0;
};
using Units = std::vector<Unit>;

/// How many bytes a character takes that begins with `lead`; malformed ones take the most.
size_t LengthFrom(unsigned char lead) {
  if (lead < 0x80) return 1;
  if (lead < 0xC0 || lead >= 0xF8) return 5;
  return lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
}

/// Splits a text into characters. Malformed ones and those above U+FFFF stand in no word, and get a
/// unit that matches nothing. The answer is empty for a text that ends within a character.
std::vector<Character> Characters(std::string_view text) {
  constexpr char16_t kNone = 0xFFFD;
  std::vector<Character> characters;
  while (!text.empty()) {
    size_t length = LengthFrom(static_cast<unsigned char>(text.front()));
    if (length > text.size()) return {};
    std::u16string unit;
    if (!TryUtf8ToWide(text.substr(0, length), &unit)) length = 1;
    characters.push_back({unit.size() == 1 ? unit.front() : kNone, text.substr(0, length)});
    text.remove_prefix(length);
  }
  return characters;
}

bool IsBetween(char16_t c, char16_t first, char16_t last) { return c >= first && c <= last; }

char16_t Small(char16_t c) { return platform::LowerAscii(c); }

/// The small letter of normal width for a Latin letter; nothing for other characters.
std::optional<char16_t> LatinOnly(char16_t c) {
  if (IsBetween(c, 0xFF21, 0xFF3A) || IsBetween(c, 0xFF41, 0xFF5A)) c -= 0xFEE0;  // full width
  c = Small(c);
  return IsBetween(c, 'a', 'z') ? std::optional(c) : std::nullopt;
}

std::optional<char16_t> SimplifiedOnly(char16_t c) {
  static constexpr struct {
    char16_t form;
    char16_t simplified;
  } kForms[] = {
#include "words/simplified.inc"
  };
  if (!IsBetween(c, 0x4E00, 0x9FA5)) return std::nullopt;
  const auto* found =
      std::lower_bound(std::begin(kForms), std::end(kForms), c,
                       [](const auto& entry, char16_t key) { return entry.form < key; });
  return found != std::end(kForms) && found->form == c ? found->simplified : c;
}

std::optional<char16_t> WithoutSeparators(char16_t c) {
  const char16_t narrow = c > 0xFF00 ? static_cast<char16_t>(c - 0xFEE0) : c;
  const bool is_separator = IsBetween(narrow, 0x20, 0x2F) || IsBetween(narrow, 0x3A, 0x40) ||
                            IsBetween(narrow, 0x5B, 0x60) || IsBetween(narrow, 0x7B, 0x7E) ||
                            c == 0x3000;
  return is_separator ? std::nullopt : std::optional(Small(c));
}

/// The text is searched once in each of these forms.
constexpr std::optional<char16_t> (*kForms[])(char16_t) = {
    [](char16_t c) { return std::optional(Small(c)); }, LatinOnly, SimplifiedOnly,
    WithoutSeparators};

Units InForm(const std::vector<Character>& text, std::optional<char16_t> (*form)(char16_t)) {
  Units units;
  for (size_t i = 0; i < text.size(); ++i) {
    const char16_t unit = text[i].is_masked ? u'*' : text[i].unit;
    if (const auto value = form(unit)) units.push_back({*value, i});
  }
  return units;
}

std::string Scrambled(const Units& units) {
  std::string bytes;
  bytes.reserve(units.size() * 2);
  for (const Unit& unit : units) UicScrambler::Instance().Append(unit.value, &bytes);
  return bytes;
}

std::string Written(const std::vector<Character>& text) {
  std::string written;
  for (const Character& character : text) {
    if (character.is_masked) {
      written += '*';
    } else {
      written += character.bytes;
    }
  }
  return written;
}

/// Whether the text contains a word. The search ends at the first one, unless all are to be masked.
bool CheckUtf8(const UicWordIndex& index, std::string* utf8, bool replace) {
  std::vector<Character> text = Characters(*utf8);
  bool found = false;
  for (const auto form : kForms) {
    const Units units = InForm(text, form);
    for (const auto& hit : index.Search(ByteView(Scrambled(units)), replace ? kMostHits : 1)) {
      found = true;
      const size_t first = units[hit.start / 2].character;
      const size_t last = units[(hit.start + hit.length) / 2 - 1].character;
      for (size_t i = first; i <= last; ++i) text[i].is_masked = true;
    }
    if (found && !replace) return true;
  }
  if (found) *utf8 = Written(text);
  return found;
}

/// Prints why a text can't be read to the standard output, not to the log, and answers -1.
int Unreadable(const char* reason) {
  std::printf("in UicTranscoding::%s\n", reason);
  return -1;
}

bool ReadAsUtf8(const std::string& text, UicChecker::Encoding encoding, std::string* utf8) {
  switch (encoding) {
    case UicChecker::kUtf8:
      *utf8 = text;
      return true;
    case UicChecker::kAnsi:
      return TryAnsiToUtf8(text, utf8);
    case UicChecker::kUtf16: {
      std::u16string wide(text.size() / 2, u'\0');
      text.copy(reinterpret_cast<char*>(wide.data()), wide.size() * 2);
      return TryWideToUtf8(wide, utf8);
    }
  }
  return false;
}

bool FromUtf8(const std::string& utf8, UicChecker::Encoding encoding, std::string* text) {
  std::u16string wide;
  switch (encoding) {
    case UicChecker::kUtf8:
      *text = utf8;
      return true;
    case UicChecker::kAnsi:
      return TryUtf8ToAnsi(utf8, text);
    case UicChecker::kUtf16:
      if (!TryUtf8ToWide(utf8, &wide)) return false;
      text->assign(reinterpret_cast<const char*>(wide.data()), wide.size() * 2);
      return true;
  }
  return false;
}

}  // namespace

int UicChecker::LoadDatabase(Encoding encoding, std::string_view database) {
  if (!index_.Load(ByteView(database))) return -1;
  encoding_ = encoding;
  return 0;
}

int UicChecker::uic_check(std::string* text, uint32_t* dirty_type, bool replace) const {
  *dirty_type = kClean;
  std::string utf8;
  if (text->empty()) return Unreadable("utf8_to_unicode, param error");
  if (!index_.ready() || !ReadAsUtf8(*text, encoding_, &utf8)) return -1;
  const size_t length = Characters(utf8).size();
  if (length == 0) {
    Unreadable("utf8_char_to_unicode, need_utf8_char_len > utf8_char_left_len");
    return Unreadable("utf8_to_unicode, utf8_char_to_unicode failed");
  }
  if (length > kLongestText) return -1;
  if (!CheckUtf8(index_, &utf8, replace)) return 0;
  if (replace && !FromUtf8(utf8, encoding_, text)) return -1;
  *dirty_type = kDirty;
  return 0;
}

std::string MakeWordDatabase(const std::vector<std::string>& words) {
  constexpr uint32_t kFormat = 2;
  std::string records;
  for (const std::string& word : words) {
    std::string scrambled;
    for (const char16_t unit : Utf8ToWide(word)) {
      UicScrambler::Instance().Append(Small(unit), &scrambled);
    }
    const auto length = static_cast<uint32_t>(scrambled.size() + 12);
    records += ByteWriter().U32(length).U32(0).Take() + scrambled + std::string(4, '\0');
  }
  records += std::string(8, '\0');  // zeros mark the end of the records
  const auto size = static_cast<uint32_t>(records.size() + 8);
  return ByteWriter().U32(size).U32(kFormat).Take() + records;
}

}  // namespace pelmo
