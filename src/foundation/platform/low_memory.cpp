#include "platform/low_memory.h"

#include <sys/mman.h>

#include <cerrno>

#include "platform/error.h"

namespace pelmo::platform {

void* AllocateLowMemory(size_t size) {
  void* memory =
      mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_32BIT, -1, 0);
  if (memory != MAP_FAILED) return memory;
  SetLastError(ErrorFromErrno(errno));
  return nullptr;
}

}  // namespace pelmo::platform
