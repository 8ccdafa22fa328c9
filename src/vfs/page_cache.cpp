/*
 * Serves reads of file contents from memory as far as it can and fetches the rest through a
 * callback. ReadThrough walks the wanted range, copies the pages it finds and fetches each gap,
 * which Insert then cuts into pages for later reads. The list holds the pages in order of use and
 * the map points into it by key, so both have to change together. File systems must be registered
 * first; contents of others pass through without being kept.
 */
#include "vfs/page_cache.h"

#include <algorithm>
#include <cstring>

namespace pelmo::vfs {
namespace {

/// Larger pieces would push out everything else, unless the cache is larger still.
constexpr uint32_t kLargePiece = 10 * 1024 * 1024;

}  // namespace

size_t PageCache::HashKey::operator()(const Key& key) const {
  uint64_t hash = (uint64_t{key.file_system} << 40) ^ (uint64_t{key.file} << 20) ^ key.page;
  // The parts may overlap and two keys may share a hash; that costs time only, since the map
  // compares the whole key.
  return static_cast<size_t>(hash * 0x9E3779B97F4A7C15u >> 7);
}

void PageCache::SetCapacity(uint32_t bytes) {
  capacity_ = bytes;
  Shrink();
}

void PageCache::RegisterFileSystem(uint32_t file_system, uint32_t file_count) {
  if (file_count > 0) file_systems_.insert(file_system);
}

void PageCache::ForgetFileSystem(uint32_t file_system) {
  // Insert keeps pages of registered file systems only, so there is nothing to search for when the
  // number is not in the set.
  if (file_systems_.erase(file_system) == 0) return;
  std::erase_if(index_, [=](const auto& entry) { return entry.first.file_system == file_system; });
  pages_.remove_if([=](const Page& page) { return page.key.file_system == file_system; });
}

bool PageCache::Keeps(uint32_t file_system, uint32_t size) const {
  // With the default 50 MiB a third is about 16.7 MiB, so a piece of 12 MiB stays; with 30 MiB it
  // does not.
  bool fits = size < kLargePiece || size < capacity_ / 3;
  return fits && size < capacity_ && file_systems_.contains(file_system);
}

void PageCache::Shrink() {
  while (!pages_.empty() && pages_.size() * kPageSize > capacity_) {
    index_.erase(pages_.back().key);
    pages_.pop_back();
  }
}

const std::byte* PageCache::Find(const Key& key) {
  auto found = index_.find(key);
  if (found == index_.end()) return nullptr;
  // Splicing moves the node without copying it, so the iterators in index_ stay valid.
  pages_.splice(pages_.begin(), pages_, found->second);
  return found->second->bytes->data();
}

void PageCache::Keep(const Key& key, std::span<const std::byte> bytes) {
  auto found = index_.find(key);
  if (found != index_.end()) {
    pages_.splice(pages_.begin(), pages_, found->second);
  } else if (pages_.size() * kPageSize < capacity_) {
    pages_.push_front({key, std::make_unique_for_overwrite<std::array<std::byte, kPageSize>>()});
    index_[key] = pages_.begin();
  } else {  // takes over the page used longest ago
    index_.erase(pages_.back().key);
    pages_.splice(pages_.begin(), pages_, std::prev(pages_.end()));
    pages_.front().key = key;
    index_[key] = pages_.begin();
  }
  std::memcpy(pages_.front().bytes->data(), bytes.data(), bytes.size());
}

void PageCache::Insert(uint32_t file_system, uint32_t file, uint32_t file_size, uint32_t start,
                       const Buffer& bytes) {
  if (start % kPageSize != 0 || !Keeps(file_system, bytes.size())) return;
  std::span<const std::byte> rest(bytes.data(), bytes.size());
  for (uint32_t page = start / kPageSize; !rest.empty(); ++page) {
    size_t size = std::min<size_t>(rest.size(), kPageSize);
    // Half a page in the middle of a file would later pass for a whole one.
    bool ends_file = uint64_t{page} * kPageSize + size >= file_size;
    // With a file of 10,000 bytes, page 2 starts at 8,192 and its 1,808 bytes reach the end, so
    // the short page is kept.
    if (size < kPageSize && !ends_file) return;
    Keep({file_system, file, page}, rest.first(size));
    rest = rest.subspan(size);
  }
}

bool PageCache::ReadThrough(uint32_t file_system, uint32_t file, uint32_t file_size,
                            uint32_t offset, std::span<std::byte> destination, const Fetch& fetch,
                            uint32_t* read) {
  const uint64_t end = uint64_t{offset} + destination.size();
  uint64_t position = offset;
  Buffer fetched;
  *read = 0;
  while (position < end) {
    uint32_t page = static_cast<uint32_t>(position / kPageSize);
    uint64_t page_start = uint64_t{page} * kPageSize;
    std::byte* target = destination.data() + (position - offset);

    if (const std::byte* kept = Find({file_system, file, page})) {
      uint64_t stop = std::min(page_start + kPageSize, end);
      std::memcpy(target, kept + (position - page_start), stop - position);
      position = stop;
    } else {
      uint32_t next = page + 1;
      // For 10,000 bytes from offset 5,000 of a larger file with nothing kept, next runs from 2 to
      // 4, and one fetch asks for 12,288 bytes from 4,096 on.
      while (uint64_t{next} * kPageSize < end && !index_.contains({file_system, file, next}))
        ++next;
      uint64_t stop = std::min<uint64_t>(uint64_t{next} * kPageSize, file_size);
      uint32_t start = 0;
      if (!fetch(static_cast<uint32_t>(page_start), static_cast<uint32_t>(stop - page_start),
                 &fetched, &start)) {
        return false;
      }
      Insert(file_system, file, file_size, start, fetched);
      // The source may deliver less than asked for; the loop then goes on behind the last byte it
      // got.
      uint64_t fetched_end = uint64_t{start} + fetched.size();
      if (start > position || fetched_end <= position) return false;  // would never end
      uint64_t copied_to = std::min(fetched_end, end);
      std::memcpy(target, fetched.data() + (position - start), copied_to - position);
      position = copied_to;
    }
    *read = static_cast<uint32_t>(position - offset);
  }
  return true;
}

}  // namespace pelmo::vfs
