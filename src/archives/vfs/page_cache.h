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

/// Not safe from several threads at once: its owner locks.
class PageCache {
 public:
  static constexpr uint32_t kDefaultCapacity = 50 * 1024 * 1024;

  /// Makes the piece of the file that holds `offset`, and says where it starts: at the begin of a
  /// page. Only the last piece of a file may end within one.
  using Fetch = std::function<bool(uint32_t offset, Buffer* piece, uint32_t* start)>;

  explicit PageCache(uint32_t capacity = kDefaultCapacity) : capacity_(capacity) {}

  /// In bytes; 0 keeps nothing.
  void SetCapacity(uint32_t bytes);

  /// Only files of registered file systems are kept.
  void RegisterFileSystem(uint32_t file_system, uint32_t file_count);
  void ForgetFileSystem(uint32_t file_system);

  /// Whether contents that come in pieces of this size stay here.
  bool Keeps(uint32_t file_system, uint32_t piece_size) const;

  /// Copies what is kept and fetches the rest. `destination` lies within the file. `read` counts
  /// the bytes that are in place, also after a failure.
  bool ReadThrough(uint32_t file_system, uint32_t file, uint32_t offset,
                   std::span<std::byte> destination, const Fetch& fetch, uint32_t* read);

 private:
  struct FilePages;
  struct Page {
    Page() {}  // leaves the bytes as they are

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
  Pages pages_;  // the one used last stands first
  std::unordered_map<uint32_t, std::unordered_map<uint32_t, FilePages>> file_systems_;
};

}  // namespace pelmo::vfs
