/*
 * Finds words by running hashes, without comparing the words themselves. `Load` reads the records,
 * and `Add` notes the hash of every beginning of a word and of the whole word with its length.
 * `Search` starts at each character, hashes on one character at a time and gives up as soon as no
 * word begins that way. Both must hash in the same steps, or nothing would match.
 */
#include "words/word_index.h"

#include <array>

namespace pelmo {
namespace {

constexpr size_t kStep = 2;  // bytes of a character
constexpr size_t kLongestWord = 511;
constexpr size_t kRecordFrame = 12;  // bytes of a record beside its word
constexpr uint32_t kFormat = 2;
constexpr size_t kBeginnings = size_t{1} << 20;

/// CRC-32 with a start of its own and no last step.
class Hash {
 public:
  void Add(ByteView bytes) {
    for (const std::byte b : bytes) {
      value_ = (value_ >> 8) ^ kTable[(value_ ^ static_cast<uint32_t>(b)) & 0xFF];
    }
  }
  uint32_t value() const { return value_; }
  size_t beginning() const { return value_ % kBeginnings; }
  // The hash fills the upper half and the length the lower one; lengths are at most 511, so they
  // don't mix.
  uint64_t with_length(size_t length) const { return uint64_t{value_} << 32 | length; }

 private:
  static constexpr std::array<uint32_t, 256> kTable = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t i = 0; i < table.size(); ++i) {
      table[i] = i;
      for (int bit = 0; bit < 8; ++bit) {
        table[i] = (table[i] >> 1) ^ (table[i] & 1 ? 0xEDB88320 : 0);
      }
    }
    return table;
  }();

  uint32_t value_ = 0x012370B6;
};

}  // namespace

bool UicWordIndex::Load(ByteView database) {
  *this = {};
  ByteReader head(database);
  // The size in the head counts the whole database, the head included.
  if (head.U32() != database.size() || head.U32() != kFormat || !head.ok()) return false;
  beginnings_.resize(kBeginnings);
  for (size_t at = 8; at + 8 < database.size();) {
    const size_t length = ByteReader(database.subspan(at)).U32();
    if (length == 0) {  // padding
      at += 4;
      continue;
    }
    // Wraps around for lengths below 12, but the next line stops at those before it looks at
    // `word`.
    const size_t word = length - kRecordFrame;
    // A damaged record ends the reading, as the start of the next one is unknown. The words before
    // it stay in use.
    if (length > database.size() - at || length <= kRecordFrame || word > kLongestWord) break;
    Add(database.subspan(at + 8, word));
    at += length;
  }
  ready_ = true;
  return true;
}

/// Adds a word. One that ends within a character can't stand in any text, and is left out.
void UicWordIndex::Add(ByteView word) {
  if (word.size() % kStep != 0) return;
  shortest_ = std::min(shortest_, word.size());
  longest_ = std::max(longest_, word.size());
  Hash hash;
  for (size_t at = 0; at < word.size(); at += kStep) {
    hash.Add(word.subspan(at, kStep));
    beginnings_[hash.beginning()] = true;
  }
  words_.insert(hash.with_length(word.size()));
}

std::vector<UicWordIndex::Hit> UicWordIndex::Search(ByteView text, size_t most) const {
  std::vector<Hit> hits;
  // Without words `shortest_` is the largest number, so the loop ends at once. `text` must have an
  // even number of bytes, as steps of two are taken up to its end.
  for (size_t start = 0; start + shortest_ <= text.size() && hits.size() < most; start += kStep) {
    Hash hash;
    const size_t end = std::min(text.size(), start + longest_);
    for (size_t at = start; at < end; at += kStep) {
      hash.Add(text.subspan(at, kStep));
      if (!beginnings_[hash.beginning()]) break;
      const size_t length = at + kStep - start;
      // The loop goes on after a hit, so "bad" and "badword" are both found at one start. That is
      // why `most` is tested here again.
      if (length >= shortest_ && words_.contains(hash.with_length(length)) && hits.size() < most) {
        hits.push_back({start, length});
      }
    }
  }
  return hits;
}

}  // namespace pelmo
