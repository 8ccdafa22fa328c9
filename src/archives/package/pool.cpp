/*
 * Hands out memory from four pools of fixed chunk sizes, or straight from the heap when a request
 * is too large, pooling is off or a pool gets no memory. The `pooled` flag that comes with each
 * piece must go back with it, together with a size that leads to the same pool. Buffer keeps both
 * and so pairs the calls itself.
 */
#include "package/pool.h"

#include <array>
#include <atomic>
#include <cstdlib>
#include <utility>

#include "package/error.h"

namespace pelmo::vfs {
namespace {

constexpr uint32_t kKiB = 1024, kMiB = 1024 * kKiB;

std::atomic<bool> use_pools = true;

/// The pool that serves requests of a size; null for larger ones.
ChunkPool* PoolFor(uint32_t size) {
  // Created once and never destroyed, so that buffers released during the program's exit still
  // find their pool.
  static auto& pools =
      *new std::array<ChunkPool, 4>{{{128 * kKiB, 16}, {kMiB, 8}, {4 * kMiB, 4}, {8 * kMiB, 2}}};
  for (ChunkPool& pool : pools) {
    if (size <= pool.chunk_size()) return &pool;
  }
  return nullptr;
}

}  // namespace

std::byte* ChunkPool::Take() {
  std::lock_guard lock(lock_);
  if (!idle_.empty()) {
    std::byte* chunk = idle_.back();
    idle_.pop_back();
    return chunk;
  }
  auto* chunk = static_cast<std::byte*>(std::malloc(chunk_size_));
  if (chunk != nullptr) ++live_;
  return chunk;
}

void ChunkPool::Give(std::byte* chunk) {
  std::lock_guard lock(lock_);
  // With `kept_` 2 and three chunks alive, the first one given back is freed and the other two
  // stay idle.
  if (live_ <= kept_) {
    idle_.push_back(chunk);
  } else {
    --live_;
    std::free(chunk);
  }
}

void ChunkPool::Destroy() {
  std::lock_guard lock(lock_);
  for (std::byte* chunk : idle_) std::free(chunk);
  // Chunks still in use stay counted, since they come back through Give.
  live_ -= static_cast<uint32_t>(idle_.size());
  idle_.clear();
}

std::byte* VFS_AllocBuffer(uint32_t size, bool* pooled) {
  ChunkPool* pool = use_pools ? PoolFor(size) : nullptr;
  std::byte* data = pool != nullptr ? pool->Take() : nullptr;
  *pooled = data != nullptr;
  return data != nullptr ? data : static_cast<std::byte*>(std::malloc(size));
}

void VFS_FreeBuffer(std::byte* data, uint32_t size, bool pooled) {
  // The flag decides, not `use_pools`, which may have changed since the allocation.
  if (pooled) {
    PoolFor(size)->Give(data);
  } else {
    std::free(data);
  }
}

void VFS_SetUseMemPool(bool use) {
  use_pools = use;
  if (use) return;
  // Each size must lead to its own pool, so this list has to match the table in PoolFor.
  for (uint32_t size : {128 * kKiB, kMiB, 4 * kMiB, 8 * kMiB}) PoolFor(size)->Destroy();
}

Buffer& Buffer::operator=(Buffer&& other) noexcept {
  // The other buffer takes over the old memory and frees it when it is destroyed.
  std::swap(data_, other.data_);
  std::swap(capacity_, other.capacity_);
  std::swap(size_, other.size_);
  std::swap(pooled_, other.pooled_);
  std::swap(borrowed_, other.borrowed_);
  return *this;
}

Buffer Buffer::Over(std::span<std::byte> memory) {
  Buffer buffer;
  buffer.data_ = memory.data();
  buffer.capacity_ = static_cast<uint32_t>(memory.size());
  buffer.borrowed_ = true;
  return buffer;
}

bool Buffer::SetBufferSize(uint32_t size) {
  size_ = 0;
  if (size <= capacity_) return true;
  // Released before the new allocation, so the two never exist together; after a failure the
  // buffer is empty.
  Release();
  data_ = VFS_AllocBuffer(size, &pooled_);
  if (data_ == nullptr) {
    VFS_LogError("Buffer::SetBufferSize() 分配内存({}字节)失败", size);
    return Fail(kErrorNoMemory);
  }
  // The requested size, not the chunk's: 200,000 bytes sit in a chunk of 1 MiB, and Release finds
  // that pool again by this number.
  capacity_ = size;
  return true;
}

bool Buffer::SetSize(uint32_t size) {
  if (size > capacity_) return false;
  size_ = size;
  return true;
}

void Buffer::Release() {
  if (data_ != nullptr && !borrowed_) VFS_FreeBuffer(data_, capacity_, pooled_);
  data_ = nullptr;
  borrowed_ = false;
  capacity_ = size_ = 0;
}

}  // namespace pelmo::vfs
