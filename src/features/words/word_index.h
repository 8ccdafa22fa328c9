// An index of the words in a database. It holds hashes, and not the words themselves.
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

  /// Loads a database in place of the old one. When it is none, the answer and `ready` are false,
  /// and there are no words.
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
  // True at the low bits of the hash of each word's beginning. At most places of a text one look
  // here shows that no word begins there.
  std::vector<bool> beginnings_;
};

}  // namespace pelmo
