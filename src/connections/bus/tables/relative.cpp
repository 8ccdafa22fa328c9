#include "bus/tables/relative.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "bus/tables/error.h"

namespace pelmo::bus {
namespace {

// Of a header
constexpr uint32_t kUsed = 20, kFreeList = 24, kUsedList = 32;

// Lists are circles through a node of their own. A node is the offsets of the next and of the
// previous one.

void LinkToItself(RelMemory& memory, uint32_t node) {
  memory.Set(node, node);
  memory.Set(node + 4, node);
}

void AddAtEnd(RelMemory& memory, uint32_t list, uint32_t node) {
  const uint32_t last = memory.Get(list + 4);
  memory.Set(node, list);
  memory.Set(node + 4, last);
  memory.Set(last, node);
  memory.Set(list + 4, node);
}

void InitHeader(RelMemory& memory, uint32_t header, uint32_t start, int32_t tag,
                uint32_t element_size, uint32_t capacity) {
  const uint32_t end = start + capacity * (element_size + RelArray::kNodeSize);
  uint32_t at = header;
  for (const uint32_t value :
       {start, end, static_cast<uint32_t>(tag), element_size, capacity, 0u}) {
    memory.Set(at, value);
    at += 4;
  }
  LinkToItself(memory, header + kFreeList);
  LinkToItself(memory, header + kUsedList);
}

}  // namespace

uint32_t RelMemory::Get(uint64_t offset) const {
  uint32_t value = 0;
  const auto bytes = Bytes(offset, sizeof value);
  if (!bytes.empty()) std::memcpy(&value, bytes.data(), sizeof value);
  return value;
}

void RelMemory::Set(uint64_t offset, uint32_t value) {
  Put(offset, {reinterpret_cast<const char*>(&value), sizeof value});
}

void RelMemory::Put(uint64_t offset, std::string_view bytes) {
  const auto place = Bytes(offset, bytes.size());
  if (!place.empty()) std::memcpy(place.data(), bytes.data(), bytes.size());
}

std::span<std::byte> RelMemory::Bytes(uint64_t offset, uint64_t size) const {
  if (offset > bytes_.size() || size > bytes_.size() - offset) return {};
  return bytes_.subspan(offset, size);
}

void RelArray::Init(uint32_t start, int32_t tag, uint32_t element_size, uint32_t capacity) {
  InitHeader(memory_, header_, start, tag, element_size, capacity);
  for (uint32_t i = 0; tag >= 0 && i < capacity; ++i) {
    AddAtEnd(memory_, header_ + kFreeList, OffsetOf(i) - kNodeSize);
  }
}

std::optional<uint32_t> RelArray::Alloc() {
  const uint32_t used = memory_.Get(header_ + kUsed);
  const uint32_t node = memory_.Get(header_ + kFreeList + 4);
  const uint32_t step = std::max(element_size() + kNodeSize, 1u);
  const uint32_t index = (node - start()) / step;
  if (used >= capacity() || index >= capacity() || OffsetOf(index) != node + kNodeSize) {
    return HSX_FAIL(std::nullopt, 4, "{} of {} are taken", used, capacity());
  }

  const uint32_t before = memory_.Get(node + 4);
  memory_.Set(header_ + kFreeList + 4, before);
  memory_.Set(before, header_ + kFreeList);
  AddAtEnd(memory_, header_ + kUsedList, node);
  memory_.Set(header_ + kUsed, used + 1);
  std::ranges::fill(memory_.Bytes(node + kNodeSize, element_size()), std::byte{0});
  return index;
}

uint32_t RelArray::OffsetOf(uint32_t index) const {
  return start() + kNodeSize + index * (element_size() + kNodeSize);
}

uint32_t RelHash::BucketsFor(uint32_t capacity) {
  constexpr uint32_t kPrimes[] = {
      53,       97,       193,      389,       769,       1543,      3079,      6151,      12289,
      24593,    49157,    98317,    196613,    393241,    786433,    1572869,   3145739,   6291469,
      12582917, 25165843, 50331653, 100663319, 201326611, 402653189, 805306457, 1610612741};
  const auto wanted = static_cast<uint32_t>(uint64_t{capacity} * 10 / 7);
  const uint32_t* const prime = std::ranges::lower_bound(kPrimes, wanted);
  return prime == std::end(kPrimes) ? wanted : *prime;
}

uint32_t RelHash::HashOf(std::string_view key) {
  uint32_t hash = 0;
  for (const char c : key) hash = hash * 5 + static_cast<uint32_t>(static_cast<signed char>(c));
  return static_cast<int32_t>(hash) < 0 ? 0 - hash : hash;
}

void RelHash::Init(uint32_t start, uint32_t capacity) {
  const uint32_t buckets = BucketsFor(capacity);
  const uint32_t first_bucket = start + 8 * capacity;
  const uint32_t end = first_bucket + 8 * buckets;
  uint32_t at = header_;
  for (const uint32_t value : {start, end, capacity, buckets}) {
    memory_.Set(at, value);
    at += 4;
  }
  InitHeader(memory_, header_ + 16, start, -1, 0, capacity);
  InitHeader(memory_, header_ + 16 + RelArray::kHeaderSize, first_bucket, -1, 0, buckets);
  for (uint32_t node = start; node < end; node += 8) LinkToItself(memory_, node);
}

uint32_t RelHash::BucketOf(std::string_view key) const {
  const uint32_t count = std::max(memory_.Get(header_ + 12), 1u);
  return start() + 8 * (capacity() + HashOf(key) % count);
}

bool RelHash::Add(uint32_t number, std::string_view key) {
  const uint32_t node = start() + 8 * number;
  if (number >= capacity()) return HSX_FAIL(false, 4, "{} of {}", number, capacity());
  if (memory_.Get(node) != node) return HSX_FAIL(false, 5, "{} is there", number);
  AddAtEnd(memory_, BucketOf(key), node);
  return true;
}

std::optional<uint32_t> RelHash::Find(std::string_view key,
                                      const std::function<bool(uint32_t)>& is_wanted) const {
  const uint32_t bucket = BucketOf(key);
  uint32_t node = memory_.Get(bucket + 4);
  // A damaged circle may lead past the bucket.
  for (size_t left = memory_.size() / 8; node != bucket && left > 0; --left) {
    const uint32_t number = (node - start()) / 8;
    if (number >= capacity()) return HSX_FAIL(std::nullopt, 7, "leads to {}", number);
    if (is_wanted(number)) return number;
    node = memory_.Get(node + 4);
  }
  return std::nullopt;
}

}  // namespace pelmo::bus
