// Recently decoded file contents, in pages of 4,096 bytes. The page used longest ago goes first.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <list>
#include <span>
#include <unordered_map>
#include <vector>

#include "package/pool.h"

namespace pelmo::vfs {

inline constexpr uint32_t kPageSize = 4096;

/// Only one thread at a time may use it: its owner has a lock for that.
class PageCache {
 public:
  static constexpr uint32_t kDefaultCapacity = 50 * 1024 * 1024;

  /// Decodes the piece of the file that holds `offset`, and says where the piece starts, which is
  /// at the beginning of a page. Only a file's last piece may end within a page.
  using Fetch = std::function<bool(uint32_t offset, Buffer* piece, uint32_t* start)>;

  explicit PageCache(uint32_t capacity = kDefaultCapacity) : capacity_(capacity) {}

  /// In bytes; 0 keeps nothing.
  void SetCapacity(uint32_t bytes);

  /// Only files of registered file systems are kept.
  void RegisterFileSystem(uint32_t file_system, uint32_t file_count);
  void ForgetFileSystem(uint32_t file_system);

  /// Whether the cache keeps contents that are decoded in pieces of this size.
  bool Keeps(uint32_t file_system, uint32_t piece_size) const;

  /// Copies what is kept and fetches the rest. `destination` lies within the file. `read` counts
  /// the bytes that are in place, also after a failure.
  bool ReadThrough(uint32_t file_system, uint32_t file, uint32_t offset,
                   std::span<std::byte> destination, const Fetch& fetch, uint32_t* read);

 private:
  struct FilePages;
  struct Page {
    Page() {}  // doesn't clear the bytes, which are written at once

    FilePages* file;
    uint32_t number;
    std::array<std::byte, kPageSize> bytes;
  };
  using Pages = std::list<Page>;
  /// By page number; the end of `pages_` stands for a page that is not kept.
  struct FilePages {
    std::vector<Pages::iterator> places;
  };

  const Page* Find(const FilePages& file, uint32_t number);
  void Insert(FilePages* file, uint32_t start, std::span<const std::byte> piece);
  Page& MakePage(FilePages* file, uint32_t number);
  void Shrink();

  uint32_t capacity_;
  Pages pages_;  // the page that was used last stands first
  std::unordered_map<uint32_t, std::unordered_map<uint32_t, FilePages>> file_systems_;
};

}  // namespace pelmo::vfs
