// Finds the words of the platform's word database in what players write, and masks them.
//
// A word is also found in capital letters, with spaces or signs between its characters, in
// full-width letters, and in traditional characters. Not for two threads at once.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "words/word_index.h"

namespace pelmo {

class UicChecker {
 public:
  enum Encoding : uint32_t { kAnsi = 0, kUtf8 = 1, kUtf16 = 2 };
  enum DirtyType : uint32_t { kClean = 0, kDirty = 2 };

  /// Answers 0, or -1 when `database` is none. Every check fails then.
  int LoadDatabase(Encoding encoding, std::string_view database);

  /// Answers 0, or -1 for a text that can't be checked, such as an empty one, which stays as it is.
  /// With `replace`, each character of a word becomes an asterisk.
  int uic_check(std::string* text, uint32_t* dirty_type, bool replace) const;

 private:
  UicWordIndex index_;
  Encoding encoding_ = kAnsi;
};

/// Makes a database for `LoadDatabase`. Words are UTF-8, in simplified characters.
std::string MakeWordDatabase(const std::vector<std::string>& words);

}  // namespace pelmo
