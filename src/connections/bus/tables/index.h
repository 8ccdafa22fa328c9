// The index of all objects in shared memory, with their names.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "bus/tables/relative.h"
#include "bus/tables/segment.h"
#include "bus/tables/uri.h"

namespace pelmo::bus {

/// The memory of an object, for as long as this lives.
class SharedObject {
 public:
  SharedObject(std::unique_ptr<Segment> segment, std::span<std::byte> bytes);
  ~SharedObject();
  SharedObject(const SharedObject&) = delete;
  SharedObject& operator=(const SharedObject&) = delete;

  std::span<std::byte> bytes() const { return bytes_; }

 private:
  const std::unique_ptr<Segment> segment_;
  const std::span<std::byte> bytes_;
};

/// Who uses it holds the `SegmentLock`.
class ObjectIndex {
 public:
  /// Joins the index, or makes it. Null when it cannot be had, or is damaged.
  static std::unique_ptr<ObjectIndex> Mount();

  // Objects have a row each.
  std::optional<uint32_t> Find(const HsxDataUri& uri) const;
  /// Makes an object of zeros. Nothing when there is no room, or the name does not stand for one.
  std::optional<uint32_t> Add(const HsxDataUri& uri, uint32_t size);
  uint32_t SizeOf(uint32_t row) const;
  std::unique_ptr<SharedObject> Attach(uint32_t row);

 private:
  explicit ObjectIndex(std::unique_ptr<Segment> segment);

  std::unique_ptr<Segment> segment_;
  RelMemory memory_;
  RelArray heads_;
  RelHash hash_;
  uint32_t first_key_ = 0;  // number of the first head's first key in the hash
  uint32_t keys_ = 0;       // of each head
};

}  // namespace pelmo::bus
