/*
 * Turns a 16-bit unit into two bytes with round keys taken from the MD5 digest of a setting.
 * Making a database and searching a text both go through `Instance`, so words are found only when
 * both ran with the same key.
 */
#include "words/uic_scrambler.h"

#include "codec/digest.h"
#include "core/settings.h"

namespace pelmo {

const UicScrambler& UicScrambler::Instance() {
  static const UicScrambler& scrambler = *new UicScrambler(SettingText(Setting::kWordsKey));
  return scrambler;
}

UicScrambler::UicScrambler(const std::string& key) {
  const auto digest = Md5Digest(ByteView(key));
  for (size_t i = 0; i < 4; ++i) {
    keys_[i] = static_cast<uint16_t>(digest[i * 2] | digest[i * 2 + 1] << 8);
  }
}

/// Four rounds over the two halves: no two characters come out the same.
void UicScrambler::Append(char16_t unit, std::string* bytes) const {
  auto left = static_cast<uint8_t>(unit >> 8), right = static_cast<uint8_t>(unit);
  for (const uint16_t key : keys_) {
    // At most 255 * 167 + 255 = 42840, so the two lowest bytes hold all of it, and the next line
    // uses both.
    const uint32_t mixed = (right ^ (key & 0xFFu)) * 167u + (key >> 8);
    const auto next = static_cast<uint8_t>(left ^ mixed ^ (mixed >> 8));
    left = right;
    right = next;
  }
  bytes->push_back(static_cast<char>(left));
  bytes->push_back(static_cast<char>(right));
}

}  // namespace pelmo
