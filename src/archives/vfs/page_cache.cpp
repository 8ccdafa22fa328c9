/*
 * Keeps pieces of files as pages of equal size in one list, the most recently used in front. Each
 * file has a table of places, indexed by page number, that points into the list; the list's end
 * stands for a page that is not kept. ReadThrough copies from kept pages and fetches and inserts
 * what is missing. Whatever removes or reuses a page must also update its owner's table, unless
 * that table is about to go too.
 */
#include "vfs/page_cache.h"

#include <algorithm>
#include <cstring>

#include "package/error.h"

namespace pelmo::vfs {
namespace {

/// Pieces above this size are kept only by a cache that has room for more than them: in a smaller
/// one they would push out everything else.
constexpr uint32_t kLargePiece = 10 * 1024 * 1024;

}  // namespace

void PageCache::SetCapacity(uint32_t bytes) {
  capacity_ = bytes;
  Shrink();
}

void PageCache::Shrink() {
  while (!pages_.empty() && pages_.size() * kPageSize > capacity_) {
    const Page& oldest = pages_.back();
    // Done before the page is popped, as the table would otherwise keep an iterator to a destroyed
    // element.
    oldest.file->places[oldest.number] = pages_.end();
    pages_.pop_back();
  }
}

void PageCache::RegisterFileSystem(uint32_t file_system, uint32_t file_count) {
  // A file system without files gets no entry, so Keeps answers false for it.
  if (file_count > 0) file_systems_.try_emplace(file_system);
}

void PageCache::ForgetFileSystem(uint32_t file_system) {
  auto found = file_systems_.find(file_system);
  if (found == file_systems_.end()) return;
  // Pages point to the tables of their files, so they have to go before the entry that owns these
  // tables.
  for (const auto& [id, file] : found->second) {
    for (Pages::iterator page : file.places) {
      if (page != pages_.end()) pages_.erase(page);
    }
  }
  file_systems_.erase(found);
}

bool PageCache::Keeps(uint32_t file_system, uint32_t piece_size) const {
  // A piece of exactly 10 MiB needs a cache of more than 30 MiB; a smaller piece only has to be
  // below the capacity.
  bool fits = piece_size < kLargePiece || piece_size < capacity_ / 3;
  return fits && piece_size < capacity_ && file_systems_.contains(file_system);
}

const PageCache::Page* PageCache::Find(const FilePages& file, uint32_t number) {
  if (number >= file.places.size() || file.places[number] == pages_.end()) return nullptr;
  // Splicing moves the page to the front without invalidating iterators, so the places in the
  // tables stay right.
  pages_.splice(pages_.begin(), pages_, file.places[number]);
  return &pages_.front();
}

/// The page if it is kept already; else a new page, or, in a full cache, the one used longest ago.
PageCache::Page& PageCache::MakePage(FilePages* file, uint32_t number) {
  if (Find(*file, number) != nullptr) return pages_.front();
  if (pages_.size() * kPageSize < capacity_) {
    pages_.emplace_front();
  } else {
    // Needs at least one page in the list. That holds because Insert turns away a capacity of 0,
    // and with any other an empty list takes the branch above.
    pages_.splice(pages_.begin(), pages_, std::prev(pages_.end()));
    Page& taken = pages_.front();
    taken.file->places[taken.number] = pages_.end();
  }
  file->places[number] = pages_.begin();
  pages_.front().file = file;
  pages_.front().number = number;
  return pages_.front();
}

void PageCache::Insert(FilePages* file, uint32_t start, std::span<const std::byte> piece) {
  if (capacity_ == 0) return;
  uint32_t number = start / kPageSize;
  const size_t end = number + (piece.size() + kPageSize - 1) / kPageSize;
  // New slots must hold the list's end, which Find reads as not kept.
  if (file->places.size() < end) file->places.resize(end, pages_.end());
  for (; !piece.empty(); ++number) {
    auto part = piece.first(std::min<size_t>(piece.size(), kPageSize));
    // A short last part leaves the rest of the page as it was, so bytes behind the end of a file
    // have no meaning.
    std::memcpy(MakePage(file, number).bytes.data(), part.data(), part.size());
    piece = piece.subspan(part.size());
  }
}

// The destination must not reach past the end of the file, since a kept page is handed out in full
// length. When a fetch fails, read still tells how many bytes were copied before it.
bool PageCache::ReadThrough(uint32_t file_system, uint32_t file, uint32_t offset,
                            std::span<std::byte> destination, const Fetch& fetch, uint32_t* read) {
  FilePages& kept = file_systems_[file_system][file];
  Buffer fetched;
  for (*read = 0; *read < destination.size();) {
    const uint32_t position = offset + *read;
    uint32_t start = position / kPageSize * kPageSize;
    std::span<const std::byte> piece;
    if (const Page* page = Find(kept, position / kPageSize)) {
      piece = page->bytes;
    } else {
      if (!fetch(position, &fetched, &start)) return false;
      // Points into the fetched buffer and not into the cache, so the read also works when Insert
      // keeps nothing or reuses pages of this same piece.
      piece = fetched;
      // The piece may begin before the position but must contain it; otherwise the cut below would
      // be out of range or the loop would not advance.
      if (start > position || position - start >= piece.size()) return Fail(kErrorRead);
      Insert(&kept, start, piece);
    }
    piece = piece.subspan(position - start);
    piece = piece.first(std::min(piece.size(), destination.size() - *read));
    std::memcpy(destination.data() + *read, piece.data(), piece.size());
    *read += static_cast<uint32_t>(piece.size());
  }
  return true;
}

}  // namespace pelmo::vfs
