// The code of the stb libraries, made fit for pictures from strangers:
// - What they assert about a picture is an error of that picture, not the end of the host. It
//   becomes an exception, which "core/image.cpp" catches.
// - A picture that ends too early shows black, not what the heap held before.
// - Radiance pictures are left out: one that ends too early is read for ever.
#include <cstdlib>
#include <stdexcept>

#define STBI_ASSERT(condition) ((condition) ? void() : throw std::runtime_error(#condition))
#define STBIR_ASSERT STBI_ASSERT

#define STBI_MALLOC(size) std::calloc(1, size)
#define STBI_REALLOC std::realloc
#define STBI_FREE std::free

#define STBI_NO_HDR
#define STBI_NO_LINEAR
#define STBI_NO_STDIO
#define STB_IMAGE_IMPLEMENTATION
#include <stb/stb_image.h>

#define STB_IMAGE_RESIZE_IMPLEMENTATION
#include <stb/stb_image_resize.h>
