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

/// The caller must hold the `SegmentLock`.
class ObjectIndex {
 public:
  /// Joins the index, or makes it. Null when it cannot be had, or is damaged.
  static std::unique_ptr<ObjectIndex> Mount();

  // An object is known by the place of its head in the index.
  std::optional<uint32_t> Find(const HsxUri& uri) const;
  /// Makes an object of zeros, whose content `meta` may describe. Nothing when there is no room, or
  /// a name does not stand for one object.
  std::optional<uint32_t> Add(const HsxUri& uri, const HsxUri& meta, uint32_t size);
  uint32_t SizeOf(uint32_t head) const;
  /// The object's own name or that of its metadata; of no type when it has none.
  HsxUri UriOf(uint32_t head, HsxType type) const;
  std::unique_ptr<SharedObject> Attach(uint32_t head);

 private:
  /// Of objects of one type.
  struct Heads {
    RelArray pool;
    uint32_t first_key;  // number of the first head's first key in the hash
    uint32_t keys;       // of each head
  };

  explicit ObjectIndex(std::unique_ptr<Segment> segment);
  Heads& HeadsOf(HsxType type) { return type == kHsxMeta ? metas_ : datas_; }
  void AddKeys(const HsxUri& uri, uint32_t key);

  std::unique_ptr<Segment> segment_;
  RelMemory memory_;
  RelHash hash_;
  Heads metas_, datas_;
};

}  // namespace pelmo::bus
