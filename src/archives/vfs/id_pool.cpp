/*
 * Hands out released ids again, the last one first, before it counts up to new ones.
 */
#include "vfs/id_pool.h"

namespace pelmo::vfs {

uint32_t IdPool::Alloc() {
  if (released_.empty()) return next_++;
  uint32_t id = released_.back();
  released_.pop_back();
  return id;
}

void IdPool::Release(uint32_t id) {
  // The highest id just lowers the counter, so it must not enter the list as well, or it would be
  // handed out twice.
  if (id + 1 == next_) {
    --next_;
  } else {
    released_.push_back(id);
  }
}

}  // namespace pelmo::vfs
