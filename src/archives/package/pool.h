// Memory for working copies: large pieces are kept for the next one instead of going back to the
// heap each time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

namespace pelmo::vfs {

/// Pieces of one size. While no more than `kept` of them exist, none goes back to the heap.
class ChunkPool {
 public:
  constexpr ChunkPool(uint32_t chunk_size, uint32_t kept) : chunk_size_(chunk_size), kept_(kept) {}

  uint32_t chunk_size() const { return chunk_size_; }
  std::byte* Take();  // null when the memory is used up
  void Give(std::byte* chunk);
  /// Frees the pieces that nobody uses.
  void Destroy();

 private:
  const uint32_t chunk_size_;
  const uint32_t kept_;
  std::mutex lock_;
  uint32_t live_ = 0;  // in use or idle
  std::vector<std::byte*> idle_;
};

/// Null when there is no memory. `pooled` tells where it came from.
std::byte* VFS_AllocBuffer(uint32_t size, bool* pooled);
void VFS_FreeBuffer(std::byte* data, uint32_t size, bool pooled);

/// Pooling is on at first. Switched off, it gives all memory back to the heap at once.
void VFS_SetUseMemPool(bool use);

/// A buffer that can grow, in memory from the pools.
class Buffer {
 public:
  Buffer() = default;
  Buffer(Buffer&& other) noexcept { *this = static_cast<Buffer&&>(other); }
  Buffer& operator=(Buffer&& other) noexcept;
  ~Buffer() { Release(); }

  /// A buffer in the caller's memory, which must stay valid. Contents that don't fit there get
  /// memory from the pools.
  static Buffer Over(std::span<std::byte> memory);

  /// Makes room for `size` bytes, forgets the content and sets the size to 0. False, and
  /// `kErrorNoMemory`, when there is no memory.
  bool SetBufferSize(uint32_t size);
  bool SetSize(uint32_t size);  // within the room
  void Release();

  std::byte* data() { return data_; }
  const std::byte* data() const { return data_; }
  uint32_t size() const { return size_; }
  uint32_t capacity() const { return capacity_; }
  std::byte* begin() { return data_; }
  std::byte* end() { return data_ + size_; }
  const std::byte* begin() const { return data_; }
  const std::byte* end() const { return data_ + size_; }

 private:
  std::byte* data_ = nullptr;
  uint32_t capacity_ = 0;
  uint32_t size_ = 0;
  bool pooled_ = false;
  bool borrowed_ = false;
};

}  // namespace pelmo::vfs
