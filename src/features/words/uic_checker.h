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

  /// 0, or -1 for what is no database. Then there are no words, and every check fails.
  int LoadDatabase(Encoding encoding, std::string_view database);

  /// 0, or -1 for a text that cannot be checked, such as an empty one: it stays as it is. Words
  /// become asterisks, one for each character, when `replace` is set.
  int uic_check(std::string* text, uint32_t* dirty_type, bool replace) const;

 private:
  UicWordIndex index_;
  Encoding encoding_ = kAnsi;
};

/// A database as `LoadDatabase` takes it. Words are UTF-8, in small letters and simplified
/// characters.
std::string MakeWordDatabase(const std::vector<std::string>& words);

}  // namespace pelmo
