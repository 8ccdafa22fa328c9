/*
 * Keeps all memory in `pieces_` and lists the unused pieces in `free_`, from which `Alloc` takes
 * the last one freed before it allocates.
 */
#include "base/fixed_mem_pool.h"

#include <new>

namespace pelmo {

void* FixedMemPool::Alloc() {
  std::lock_guard lock(mutex_);
  if (!free_.empty()) {
    void* piece = free_.back();
    free_.pop_back();
    return piece;
  }
  try {
    free_.reserve(pieces_.size() + 1);  // so that `Free` never allocates
    pieces_.push_back(std::make_unique_for_overwrite<std::byte[]>(kPieceSize));
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
  return pieces_.back().get();
}

void FixedMemPool::Free(void* piece) {
  std::lock_guard lock(mutex_);
  // A piece freed twice would be given to two callers.
  free_.push_back(piece);
}

void FixedMemPool::Destroy() {
  std::lock_guard lock(mutex_);
  free_.clear();
  pieces_.clear();
}

}  // namespace pelmo
