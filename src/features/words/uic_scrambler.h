// Scrambles the characters of a word database, each by itself, with a key, so that the words can't
// be read by looking at the file.
#pragma once

#include <cstdint>
#include <string>

namespace pelmo {

class UicScrambler {
 public:
  /// The scrambler with the key from the settings.
  static const UicScrambler& Instance();

  /// Appends two bytes, which are always the same for the same character.
  void Append(char16_t unit, std::string* bytes) const;

 private:
  explicit UicScrambler(const std::string& key);
  uint16_t keys_[4];
};

}  // namespace pelmo
