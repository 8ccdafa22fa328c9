#include "bus/tables/index.h"

#include <algorithm>
#include <string>

#include "base/log.h"
#include "platform/clock.h"

namespace pelmo::bus {
namespace {

constexpr uint32_t kMagic = 0x18790314;
constexpr int32_t kIndexKey = 0x18790314;
constexpr uint32_t kVersion = 1, kHeaderSize = 204;
constexpr uint64_t kPageSize = 4'096;

// In the index's header
constexpr uint32_t kCheckWord = 16, kVersionAt = 20, kHeaderSizeAt = 24;
constexpr uint32_t kMetaHeads = 28, kDataHeads = 68, kHash = 108;

// In the head of an object, and at the beginning of its segment
constexpr uint32_t kAttached = 0, kIndexMagic = 4, kSegment = 8, kDataOffset = 12, kDataSize = 16;
constexpr uint32_t kCreationTime = 20;  // in the segment only
constexpr uint32_t kDataUri = 468, kMetaHeadSize = 468, kHeadSize = 964;
constexpr uint32_t kType = 964, kMagicAt = 968, kData = 972;
constexpr uint32_t kDataType = 2;

// In the fields of a name
constexpr uint32_t kNumber = 0, kSize = 4, kTexts = 8, kTextSize = 32;

/// How many heads there are, and how many keys each of them has in the hash table.
struct Counts {
  uint32_t meta_keys = 8, meta_heads = 3'000;
  uint32_t data_keys = 8, data_heads = 10'000;
};

/// Where the parts of the index begin, each on a page of its own.
struct Sections {
  explicit Sections(const Counts& counts) {
    const auto pages = [](uint64_t size) { return (size + kPageSize - 1) / kPageSize * kPageSize; };
    const uint64_t all_keys = uint64_t{counts.meta_keys} * counts.meta_heads +
                              uint64_t{counts.data_keys} * counts.data_heads;
    keys = static_cast<uint32_t>(std::min<uint64_t>(all_keys, UINT32_MAX / 64));
    meta_heads = pages(kHeaderSize);
    data_heads =
        meta_heads + pages(uint64_t{counts.meta_heads} * (kMetaHeadSize + RelArray::kNodeSize));
    hash = data_heads + pages(uint64_t{counts.data_heads} * (kHeadSize + RelArray::kNodeSize));
    end = hash + pages((uint64_t{RelHash::BucketsFor(keys)} + keys) * 8);
  }

  uint64_t meta_heads, data_heads, hash, end;
  uint32_t keys;
};

void InitIndex(uint32_t, std::span<std::byte> bytes) {
  const Counts counts;
  const Sections sections(counts);
  RelMemory memory(bytes);
  memory.Set(0, kMagic);
  memory.Set(kCheckWord, kMagic ^ kVersion ^ kHeaderSize);
  memory.Set(kVersionAt, kVersion);
  memory.Set(kHeaderSizeAt, kHeaderSize);
  RelArray(memory, kMetaHeads)
      .Init(static_cast<uint32_t>(sections.meta_heads), static_cast<int32_t>(counts.meta_keys),
            kMetaHeadSize, counts.meta_heads);
  RelArray(memory, kDataHeads)
      .Init(static_cast<uint32_t>(sections.data_heads), static_cast<int32_t>(counts.data_keys),
            kHeadSize, counts.data_heads);
  RelHash(memory, kHash).Init(static_cast<uint32_t>(sections.hash), sections.keys);
}

void PutUri(RelMemory& memory, uint32_t at, const HsxDataUri& uri, uint32_t size) {
  memory.Set(at + kNumber, static_cast<uint32_t>(uri.number));
  memory.Set(at + kSize, size);
  for (uint32_t i = 0; i < uri.texts.size(); ++i) {
    memory.Put(at + kTexts + i * kTextSize, uri.texts[i]);
  }
}

HsxDataUri ReadUri(const RelMemory& memory, uint32_t at) {
  HsxDataUri uri{static_cast<int32_t>(memory.Get(at + kNumber)), {}};
  for (uint32_t i = 0; i < uri.texts.size(); ++i) {
    const auto bytes = memory.Bytes(at + kTexts + i * kTextSize, kTextSize);
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    uri.texts[i] = text.substr(0, text.find('\0'));
  }
  return uri;
}

/// In the object's head and at the beginning of its segment.
void PutReference(RelMemory& memory, uint32_t at, uint32_t segment, uint32_t size) {
  memory.Set(at + kIndexMagic, kMagic);
  memory.Set(at + kSegment, segment);
  memory.Set(at + kDataOffset, kData);
  memory.Set(at + kDataSize, size);
}

std::optional<uint32_t> MakeObject(const HsxDataUri& uri, uint32_t size) {
  return Segment::Make(Segment::kPrivate, size + kData,
                       [&](uint32_t id, std::span<std::byte> bytes) {
                         RelMemory memory(bytes);
                         PutReference(memory, 0, id, size);
                         memory.Set(kCreationTime, static_cast<uint32_t>(platform::UnixSeconds()));
                         PutUri(memory, kDataUri, uri, size);
                         memory.Set(kType, kDataType);
                         memory.Set(kMagicAt, kMagic);
                       });
}

}  // namespace

std::unique_ptr<ObjectIndex> ObjectIndex::Mount() {
  std::optional<uint32_t> id = Segment::Find(kIndexKey);
  if (!id) {
    id = Segment::Make(kIndexKey, static_cast<uint32_t>(Sections(Counts()).end), InitIndex);
  }
  auto segment = id ? Segment::Attach(*id) : nullptr;
  if (!segment) return ORVA_FAIL(nullptr, "no index of shared objects");

  const RelMemory memory(segment->bytes());
  const RelArray metas(memory, kMetaHeads), datas(memory, kDataHeads);
  const Sections sections({static_cast<uint32_t>(metas.tag()), metas.capacity(),
                           static_cast<uint32_t>(datas.tag()), datas.capacity()});
  if (memory.Get(0) != kMagic || memory.Get(kVersionAt) != kVersion ||
      memory.Get(kHeaderSizeAt) != kHeaderSize || sections.end > segment->bytes().size() ||
      datas.start() != sections.data_heads || memory.Get(kHash) != sections.hash) {
    return ORVA_FAIL(nullptr, "the index of shared objects is damaged");
  }
  return std::unique_ptr<ObjectIndex>(new ObjectIndex(std::move(segment)));
}

ObjectIndex::ObjectIndex(std::unique_ptr<Segment> segment)
    : segment_(std::move(segment)),
      memory_(segment_->bytes()),
      heads_(memory_, kDataHeads),
      hash_(memory_, kHash) {
  const RelArray metas(memory_, kMetaHeads);
  first_key_ = static_cast<uint32_t>(metas.tag()) * metas.capacity();
  keys_ = std::max<uint32_t>(static_cast<uint32_t>(heads_.tag()), 1);
}

std::optional<uint32_t> ObjectIndex::Find(const HsxDataUri& uri) const {
  const auto found = hash_.Find(uri.text(), [&](uint32_t number) {
    const uint32_t key = number - first_key_;
    return number >= first_key_ && key % keys_ == 0 &&
           ReadUri(memory_, heads_.OffsetOf(key / keys_) + kDataUri) == uri;
  });
  return found ? std::optional((*found - first_key_) / keys_) : std::nullopt;
}

// The row comes last: none is ever given back.
std::optional<uint32_t> ObjectIndex::Add(const HsxDataUri& uri, uint32_t size) {
  if (!uri.is_value() || size > INT32_MAX) return std::nullopt;
  const std::optional<uint32_t> segment = MakeObject(uri, size);
  const std::optional<uint32_t> row = segment ? heads_.Alloc() : std::nullopt;
  if (!row) {
    if (const auto object = segment ? Segment::Attach(*segment) : nullptr) object->Remove();
    return ORVA_FAIL(std::nullopt, "no room for the shared object {}", uri.text());
  }
  const uint32_t head = heads_.OffsetOf(*row);
  PutReference(memory_, head, *segment, size);
  PutUri(memory_, head + kDataUri, uri, size);

  uint32_t key = first_key_ + keys_ * *row;
  const std::string number(reinterpret_cast<const char*>(&uri.number), sizeof uri.number);
  hash_.Add(key, uri.text());
  hash_.Add(++key, number);
  for (const std::string& text : uri.texts) hash_.Add(++key, text);
  return row;
}

uint32_t ObjectIndex::SizeOf(uint32_t row) const {
  return memory_.Get(heads_.OffsetOf(row) + kDataSize);
}

std::unique_ptr<SharedObject> ObjectIndex::Attach(uint32_t row) {
  const uint32_t head = heads_.OffsetOf(row);
  auto segment = Segment::Attach(memory_.Get(head + kSegment));
  if (!segment) return nullptr;
  const RelMemory object(segment->bytes());
  for (const uint32_t field : {kIndexMagic, kSegment, kDataOffset, kDataSize}) {
    if (object.Get(field) != memory_.Get(head + field)) return nullptr;
  }
  const auto bytes = object.Bytes(kData, object.Get(kDataSize));
  if (bytes.empty()) return nullptr;
  memory_.Set(head + kAttached, memory_.Get(head + kAttached) + 1);
  return std::make_unique<SharedObject>(std::move(segment), bytes);
}

SharedObject::SharedObject(std::unique_ptr<Segment> segment, std::span<std::byte> bytes)
    : segment_(std::move(segment)), bytes_(bytes) {
  RelMemory memory(segment_->bytes());
  memory.Set(kAttached, memory.Get(kAttached) + 1);
}

SharedObject::~SharedObject() {
  RelMemory memory(segment_->bytes());
  memory.Set(kAttached, memory.Get(kAttached) - 1);
}

}  // namespace pelmo::bus
