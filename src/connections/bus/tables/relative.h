// Lists and a hash table in shared memory. All refer to their parts by offsets from its start, so
// that every process may map it elsewhere.
//
// Other processes write there as well. So no offset that is read is trusted: beyond the end
// everything is 0, and what is written is lost.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string_view>

namespace pelmo::bus {

class RelMemory {
 public:
  explicit RelMemory(std::span<std::byte> bytes) : bytes_(bytes) {}

  size_t size() const { return bytes_.size(); }
  uint32_t Get(uint64_t offset) const;
  void Set(uint64_t offset, uint32_t value);
  void Put(uint64_t offset, std::string_view bytes);
  /// Empty when it is not all there.
  std::span<std::byte> Bytes(uint64_t offset, uint64_t size) const;

 private:
  std::span<std::byte> bytes_;
};

/// A pool of elements of one size. None is ever given back.
class RelArray {
 public:
  static constexpr uint32_t kHeaderSize = 40;
  static constexpr uint32_t kNodeSize = 8;  // in front of each element

  RelArray(RelMemory memory, uint32_t header) : memory_(memory), header_(header) {}

  /// `tag` is a number for the owner. With a negative one nothing is taken from the pool.
  void Init(uint32_t start, int32_t tag, uint32_t element_size, uint32_t capacity);
  /// The index of a new element, which is zero. Nothing when all are taken.
  std::optional<uint32_t> Alloc();
  /// Where the element lies.
  uint32_t OffsetOf(uint32_t index) const;

  uint32_t start() const { return memory_.Get(header_); }
  int32_t tag() const { return static_cast<int32_t>(memory_.Get(header_ + 8)); }
  uint32_t element_size() const { return memory_.Get(header_ + 12); }
  uint32_t capacity() const { return memory_.Get(header_ + 16); }

 private:
  RelMemory memory_;
  const uint32_t header_;
};

/// Finds numbers by the hash of a key. It stores no keys, so the caller must compare them.
class RelHash {
 public:
  static constexpr uint32_t kHeaderSize = 96;

  RelHash(RelMemory memory, uint32_t header) : memory_(memory), header_(header) {}

  static uint32_t BucketsFor(uint32_t capacity);
  static uint32_t HashOf(std::string_view key);

  void Init(uint32_t start, uint32_t capacity);
  /// False when the number is in the table already, or too large for it.
  bool Add(uint32_t number, std::string_view key);
  /// The latest one first.
  std::optional<uint32_t> Find(std::string_view key,
                               const std::function<bool(uint32_t)>& is_wanted) const;

 private:
  uint32_t start() const { return memory_.Get(header_); }
  uint32_t capacity() const { return memory_.Get(header_ + 8); }
  uint32_t BucketOf(std::string_view key) const;

  RelMemory memory_;
  const uint32_t header_;
};

}  // namespace pelmo::bus
