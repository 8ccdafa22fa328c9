// The words of a database, as numbers: whether a text holds one of them is found without the words.
#pragma once

#include <cstdint>
#include <limits>
#include <unordered_set>
#include <vector>

#include "codec/byte_reader.h"

namespace pelmo {

/// Words and texts are bytes here, two for each character.
class UicWordIndex {
 public:
  /// A place in a text, in bytes.
  struct Hit {
    size_t start = 0;
    size_t length = 0;
  };

  /// Takes the place of the words before. False for what is no database: then there are no words,
  /// and `ready` says so.
  bool Load(ByteView database);
  bool ready() const { return ready_; }

  /// Words in the order of their beginnings, up to `most` of them. They may overlap.
  std::vector<Hit> Search(ByteView text, size_t most) const;

 private:
  void Add(ByteView word);

  bool ready_ = false;
  size_t shortest_ = std::numeric_limits<size_t>::max();
  size_t longest_ = 0;
  std::unordered_set<uint64_t> words_;  // hash and length
  // Beginnings of words, by the low bits of their hashes: most places of a text are done with one
  // look.
  std::vector<bool> beginnings_;
};

}  // namespace pelmo
