// How the characters of a word database are written: each by itself, with a key, so that nobody
// reads the words by looking at the file.
#pragma once

#include <cstdint>
#include <string>

namespace pelmo {

class UicScrambler {
 public:
  /// With the key of the settings.
  static const UicScrambler& Instance();

  /// Two bytes, always the same for one character.
  void Append(char16_t unit, std::string* bytes) const;

 private:
  explicit UicScrambler(const std::string& key);
  uint16_t keys_[4];
};

}  // namespace pelmo
