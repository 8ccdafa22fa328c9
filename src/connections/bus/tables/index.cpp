/*
 * Keeps the names of shared objects in one segment that processes mount in common, while each
 * object lives in a segment of its own. Add makes that segment, writes a head for it and enters
 * its names in a hash table; Find goes from a name to the head, and Attach from the head to the
 * segment. Nothing here takes the SegmentLock, so callers have to hold it around these calls.
 */
#include "bus/tables/index.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "bus/tables/error.h"
#include "codec/byte_reader.h"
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
constexpr uint32_t kMetaUri = 24, kDataUri = 468;
constexpr uint32_t kSizeInUri = 4;  // of the object
// A metadata head ends at 468, where the name of data would begin. A segment starts out like a
// data head and goes on with the type and a second magic number, so its content begins at 972.
constexpr uint32_t kMetaHeadSize = 468, kHeadSize = 964;
constexpr uint32_t kType = 964, kMagicAt = 968, kData = 972;

/// How many heads there are, and how many keys each of them has in the hash table.
struct Counts {
  uint32_t meta_keys = 8, meta_heads = 3'000;
  uint32_t data_keys = 8, data_heads = 10'000;
};

/// Where the parts of the index begin, each on a page of its own.
struct Sections {
  explicit Sections(const Counts& counts) {
    // Rounds up to whole pages: 204 becomes 4,096, and 4,097 becomes 8,192.
    const auto pages = [](uint64_t size) { return (size + kPageSize - 1) / kPageSize * kPageSize; };
    const uint64_t all_keys = uint64_t{counts.meta_keys} * counts.meta_heads +
                              uint64_t{counts.data_keys} * counts.data_heads;
    // Mount passes counts read from the segment, whose product may exceed 32 bits; the cap keeps
    // the cast from dropping high bits.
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
  // The tag of each array holds the keys per head. Mount reads it back with the capacity to
  // calculate the same sections again.
  RelArray(memory, kMetaHeads)
      .Init(static_cast<uint32_t>(sections.meta_heads), static_cast<int32_t>(counts.meta_keys),
            kMetaHeadSize, counts.meta_heads);
  RelArray(memory, kDataHeads)
      .Init(static_cast<uint32_t>(sections.data_heads), static_cast<int32_t>(counts.data_keys),
            kHeadSize, counts.data_heads);
  RelHash(memory, kHash).Init(static_cast<uint32_t>(sections.hash), sections.keys);
}

// A wildcard is stored as -1, which UriOf turns back into an asterisk. Text that does not begin
// with a number becomes 0.
uint32_t NumberOf(const std::string& text) {
  return static_cast<uint32_t>(text == "*" ? -1 : std::atoi(text.c_str()));
}

/// Of a name, in the head and in the segment.
uint32_t PlaceOf(HsxType type) { return type == kHsxMeta ? kMetaUri : kDataUri; }

void PutUri(RelMemory& memory, uint32_t object, const HsxUri& uri, uint32_t size) {
  if (uri.type == kHsxNone) return;
  const uint32_t at = object + PlaceOf(uri.type);
  const auto fields = SchemeOf(uri.type).fields;
  for (size_t i = 0; i < fields.size(); ++i) {
    // Room 0 marks a field that is stored as a number and not as text.
    if (fields[i].room > 0) {
      memory.Put(at + fields[i].offset, uri.fields[i]);
    } else {
      memory.Set(at + fields[i].offset, NumberOf(uri.fields[i]));
    }
  }
  if (uri.type == kHsxData) memory.Set(at + kSizeInUri, size);
}

/// In the object's head and at the beginning of its segment.
void PutReference(RelMemory& memory, uint32_t at, uint32_t segment, uint32_t size) {
  memory.Set(at + kIndexMagic, kMagic);
  memory.Set(at + kSegment, segment);
  memory.Set(at + kDataOffset, kData);
  memory.Set(at + kDataSize, size);
}

// The segment is made as a private one, so it is reached through the id in the head. It repeats
// the head's reference, which Attach compares.
std::optional<uint32_t> MakeObject(const HsxUri& uri, const HsxUri& meta, uint32_t size) {
  return Segment::Make(Segment::kPrivate, size + kData,
                       [&](uint32_t id, std::span<std::byte> bytes) {
                         RelMemory memory(bytes);
                         PutReference(memory, 0, id, size);
                         memory.Set(kCreationTime, static_cast<uint32_t>(platform::UnixSeconds()));
                         PutUri(memory, 0, meta, size);
                         PutUri(memory, 0, uri, size);
                         memory.Set(kType, uri.type);
                         memory.Set(kMagicAt, kMagic);
                       });
}

}  // namespace

// The caller's lock has to cover both finding and making, or two processes could find nothing and
// each try to make the index.
std::unique_ptr<ObjectIndex> ObjectIndex::Mount() {
  std::optional<uint32_t> id = Segment::Find(kIndexKey);
  if (!id) {
    id = Segment::Make(kIndexKey, static_cast<uint32_t>(Sections(Counts()).end), InitIndex);
  }
  if (!id) return HSX_FAIL(nullptr, 1, "the index cannot be made");
  auto segment = Segment::Attach(*id);
  if (!segment) return HSX_FAIL(nullptr, 4, "the index cannot be attached");

  const RelMemory memory(segment->bytes());
  const RelArray metas(memory, kMetaHeads), datas(memory, kDataHeads);
  // Calculated from the counts in the segment and not from the defaults, so an index with other
  // counts can be mounted if its layout agrees with them.
  const Sections sections({static_cast<uint32_t>(metas.tag()), metas.capacity(),
                           static_cast<uint32_t>(datas.tag()), datas.capacity()});
  if (memory.Get(0) != kMagic || memory.Get(kVersionAt) != kVersion ||
      memory.Get(kHeaderSizeAt) != kHeaderSize || sections.end > segment->bytes().size() ||
      datas.start() != sections.data_heads || memory.Get(kHash) != sections.hash) {
    return HSX_FAIL(nullptr, 6, "the index is damaged");
  }
  return std::unique_ptr<ObjectIndex>(new ObjectIndex(std::move(segment)));
}

ObjectIndex::ObjectIndex(std::unique_ptr<Segment> segment)
    : segment_(std::move(segment)),
      memory_(segment_->bytes()),
      hash_(memory_, kHash),
      metas_{RelArray(memory_, kMetaHeads), 0, 0},
      datas_{RelArray(memory_, kDataHeads), 0, 0} {
  // With 8 keys for each of 3,000 metadata heads, the numbers below 24,000 are for metadata and
  // data begins at 24,000.
  datas_.first_key = static_cast<uint32_t>(metas_.pool.tag()) * metas_.pool.capacity();
  for (Heads* heads : {&metas_, &datas_}) {
    // At least 1, since Find divides by it.
    heads->keys = std::max<uint32_t>(static_cast<uint32_t>(heads->pool.tag()), 1);
  }
}

std::optional<uint32_t> ObjectIndex::Find(const HsxUri& uri) const {
  const HsxUri wanted = uri.standard();
  uint32_t head = 0;
  const auto found = hash_.Find(wanted.text(), [&](uint32_t number) {
    // By default, number 24,017 is key 17 of data: row 2, remainder 1. Only remainder 0 stands for
    // a whole name, the others for parts of one.
    const bool is_meta = number < datas_.first_key;
    const Heads& heads = is_meta ? metas_ : datas_;
    const uint32_t key = number - heads.first_key;
    head = heads.pool.OffsetOf(key / heads.keys);
    // The kind is tested before UriOf reads the name, because a metadata head has no place for a
    // data name. Comparing the stored name rules out other names with the same hash.
    return is_meta == (uri.type == kHsxMeta) && key % heads.keys == 0 &&
           UriOf(head, uri.type).standard() == wanted;
  });
  return found ? std::optional(head) : std::nullopt;
}

// The head comes last: none is ever given back.
std::optional<uint32_t> ObjectIndex::Add(const HsxUri& uri, const HsxUri& meta, uint32_t size) {
  if (!uri.is_value() || (meta.type != kHsxNone && !meta.is_value())) {
    return HSX_FAIL(std::nullopt, 8, "{} with {} is no single object", uri.text(), meta.text());
  }
  Heads& heads = HeadsOf(uri.type);
  // The limit keeps the size plus the 972 bytes before the content within 32 bits.
  const auto segment = size <= INT32_MAX ? MakeObject(uri, meta, size) : std::nullopt;
  if (!segment) return HSX_FAIL(std::nullopt, 9, "no memory for {}", uri.text());
  const std::optional<uint32_t> row = heads.pool.Alloc();
  if (!row) {
    if (const auto object = Segment::Attach(*segment)) object->Remove();
    return HSX_FAIL(std::nullopt, 5, "no room for {}", uri.text());
  }
  const uint32_t head = heads.pool.OffsetOf(*row);
  PutReference(memory_, head, *segment, size);
  PutUri(memory_, head, meta, size);
  PutUri(memory_, head, uri, size);
  // Entered once the head is filled, so that Find compares with a complete name. By default, data
  // row 2 begins at 24,000 + 8 * 2 = 24,016.
  AddKeys(uri, heads.first_key + heads.keys * *row);
  return head;
}

/// The whole name, and what it consists of.
void ObjectIndex::AddKeys(const HsxUri& uri, uint32_t key) {
  hash_.Add(key, uri.standard().text());
  const HsxScheme& scheme = SchemeOf(uri.type);
  // The identifying fields have to be fewer than the keys per head, or their numbers run into
  // those of the next head. A number is entered as its four bytes, not as digits.
  for (size_t i = 0; i < scheme.identifying; ++i) {
    const uint32_t number = NumberOf(uri.fields[i]);
    const bool is_number = scheme.fields[i].room == 0;
    hash_.Add(++key, is_number ? ByteView(&number, sizeof number).text() : uri.fields[i]);
  }
}

uint32_t ObjectIndex::SizeOf(uint32_t head) const { return memory_.Get(head + kDataSize); }

HsxUri ObjectIndex::UriOf(uint32_t head, HsxType type) const {
  HsxUri uri{type, {}};
  for (const HsxField& field : SchemeOf(type).fields) {
    const uint64_t at = uint64_t{head} + PlaceOf(type) + field.offset;
    const auto number = static_cast<int32_t>(memory_.Get(at));
    const std::string_view text = ByteView(memory_.Bytes(at, field.room)).text();
    uri.fields.push_back(field.room > 0 ? std::string(text.substr(0, text.find('\0')))
                         : number == -1 ? "*"
                                        : std::to_string(number));
  }
  // An empty second field counts as no name, which is how hsx_vpk_bind_data learns that an object
  // has no metadata.
  return uri.fields[1].empty() ? HsxUri() : uri;
}

std::unique_ptr<SharedObject> ObjectIndex::Attach(uint32_t head) {
  auto segment = Segment::Attach(memory_.Get(head + kSegment));
  if (!segment) return HSX_FAIL(nullptr, 5, "the object's memory cannot be attached");
  const RelMemory object(segment->bytes());
  const auto bytes = object.Bytes(kData, object.Get(kDataSize));
  // The id alone does not prove that this is the object the head was written for, so the segment
  // has to carry the same reference.
  const auto is_same = [&](uint32_t field) {
    return object.Get(field) == memory_.Get(head + field);
  };
  if (bytes.empty() || !is_same(kIndexMagic) || !is_same(kSegment) || !is_same(kDataOffset) ||
      !is_same(kDataSize)) {
    return HSX_FAIL(nullptr, 6, "the object's memory is another one's");
  }
  // The head counts the attachments made; the count in the segment also goes down when a
  // SharedObject ends.
  memory_.Set(head + kAttached, memory_.Get(head + kAttached) + 1);
  return std::make_unique<SharedObject>(std::move(segment), bytes);
}

SharedObject::SharedObject(std::unique_ptr<Segment> segment, std::span<std::byte> bytes)
    : segment_(std::move(segment)), bytes_(bytes) {
  RelMemory memory(segment_->bytes());
  memory.Set(kAttached, memory.Get(kAttached) + 1);
}

SharedObject::~SharedObject() {
  // Members are destroyed after this body, so the segment is still there to be written.
  RelMemory memory(segment_->bytes());
  memory.Set(kAttached, memory.Get(kAttached) - 1);
}

}  // namespace pelmo::bus
