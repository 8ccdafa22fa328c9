// The code of the stb libraries, made fit for pictures from strangers:
// - What the scaler asserts is an error of that picture, not the end of the host: it becomes an
//   exception, which "core/image.cpp" catches. What stb_image asserts guards no memory, and damaged
//   pictures may well break it.
// - A picture that ends too early shows black, not what the heap held before.
// - PNG data is inflated by zlib, and no further than the picture's pixels reach.
#include <zlib.h>

#include <cstdlib>
#include <memory>
#include <stdexcept>

#include "platform/free_with.h"

#define STBI_ASSERT(condition) void(condition)
#define STBIR_ASSERT(condition) ((condition) ? void() : throw std::runtime_error(#condition))

#define STBI_MALLOC(size) std::calloc(1, size)
#define STBI_REALLOC std::realloc
#define STBI_FREE std::free

#define STBI_NO_FAILURE_STRINGS  // several threads would write to one of them
#define STBI_NO_LINEAR
#define STBI_NO_STDIO
#define STBI_NO_ZLIB
#define STB_IMAGE_IMPLEMENTATION
#include <stb/stb_image.h>

#define STB_IMAGE_RESIZE_IMPLEMENTATION
#include <stb/stb_image_resize.h>

/// stb_image calls this for the data of a PNG, and expects so many bytes. An interlaced picture has
/// up to twice as many, and a few more when it is tiny.
char* stbi_zlib_decode_malloc_guesssize_headerflag(const char* data, int size, int expected,
                                                   int* inflated, int has_header) {
  const int header_size = has_header != 0 ? 2 : 0;
  if (size < header_size) return nullptr;
  const uInt room = 2 * static_cast<uInt>(expected) + 64;
  std::unique_ptr<Bytef, pelmo::FreeWith<std::free>> pixels(static_cast<Bytef*>(STBI_MALLOC(room)));
  if (pixels == nullptr) return nullptr;

  z_stream stream = {};
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data + header_size));
  stream.avail_in = static_cast<uInt>(size - header_size);
  stream.next_out = pixels.get();
  stream.avail_out = room;
  constexpr int kRaw = -MAX_WBITS;  // a wrong check sum does not hide a picture
  if (inflateInit2(&stream, kRaw) != Z_OK) return nullptr;
  const bool complete = inflate(&stream, Z_FINISH) == Z_STREAM_END;
  *inflated = static_cast<int>(stream.total_out);
  inflateEnd(&stream);
  return complete ? reinterpret_cast<char*>(pixels.release()) : nullptr;
}
