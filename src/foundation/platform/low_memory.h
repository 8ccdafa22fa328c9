// Memory whose address fits into 32 bits, for formats that have no room for more.
#pragma once

#include <cstddef>

namespace pelmo::platform {

/// Zero, and never freed. Null (last error) when there is none.
void* AllocateLowMemory(size_t size);

}  // namespace pelmo::platform
