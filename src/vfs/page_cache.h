// Recently read file contents, in pages of 4,096 bytes. The page used longest ago goes first.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <span>
#include <unordered_map>
#include <unordered_set>

#include "vfs/pool.h"

namespace pelmo::vfs {

inline constexpr uint32_t kPageSize = 4096;

/// Not safe from several threads at once: its owner locks.
class PageCache {
 public:
  static constexpr uint32_t kDefaultCapacity = 50 * 1024 * 1024;

  /// Fills `out` with the source's bytes from `start` on, which is at a page's begin and at or
  /// before `offset`. They cover at least the first byte wanted.
  using Fetch = std::function<bool(uint32_t offset, uint32_t size, Buffer* out, uint32_t* start)>;

  explicit PageCache(uint32_t capacity = kDefaultCapacity) : capacity_(capacity) {}

  /// In bytes; 0 keeps nothing.
  void SetCapacity(uint32_t bytes);

  /// Only files of registered file systems are kept.
  void RegisterFileSystem(uint32_t file_system, uint32_t file_count);
  void ForgetFileSystem(uint32_t file_system);

  /// Whether contents that are read in pieces of this size stay here.
  bool Keeps(uint32_t file_system, uint32_t size) const;

  /// Copies what is kept and fetches the gaps, each in one go. `destination` lies within the file.
  /// `read` counts the bytes that are in place, also after a failure.
  bool ReadThrough(uint32_t file_system, uint32_t file, uint32_t file_size, uint32_t offset,
                   std::span<std::byte> destination, const Fetch& fetch, uint32_t* read);

 private:
  struct Key {
    uint32_t file_system;
    uint32_t file;
    uint32_t page;
    bool operator==(const Key&) const = default;
  };
  struct HashKey {
    size_t operator()(const Key& key) const;
  };
  struct Page {
    Key key;
    std::unique_ptr<std::array<std::byte, kPageSize>> bytes;
  };
  using Pages = std::list<Page>;  // the one used last stands first

  const std::byte* Find(const Key& key);
  void Insert(uint32_t file_system, uint32_t file, uint32_t file_size, uint32_t start,
              const Buffer& bytes);
  void Keep(const Key& key, std::span<const std::byte> bytes);
  void Shrink();

  uint32_t capacity_;
  std::unordered_set<uint32_t> file_systems_;
  Pages pages_;
  std::unordered_map<Key, Pages::iterator, HashKey> index_;
};

}  // namespace pelmo::vfs
