// Memory whose address fits into 32 bits, for formats that have no room for more.
#pragma once

#include <cstddef>

namespace pelmo::platform {

/// Memory that is filled with zeros and never freed. Null (last error) when no such address is
/// free.
void* AllocateLowMemory(size_t size);

}  // namespace pelmo::platform
