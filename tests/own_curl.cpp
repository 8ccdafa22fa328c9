// The libcurl and the heap of a game, which the library must leave alone. Blocks of this heap can't
// be given back to the C library's own one.
#include <cstddef>
#include <cstdlib>

#define EXPORT extern "C" __attribute__((visibility("default")))

EXPORT void curl_easy_init() { std::abort(); }
EXPORT void curl_global_init_mem() { std::abort(); }
EXPORT void curl_url() { std::abort(); }

using Head = std::max_align_t;
extern "C" Head* __libc_realloc(Head* block, size_t size);
extern "C" Head* __libc_calloc(size_t count, size_t size);
extern "C" void __libc_free(Head* block);

EXPORT void* malloc(size_t size) { return __libc_realloc(nullptr, sizeof(Head) + size) + 1; }
EXPORT void* calloc(size_t count, size_t size) {
  return __libc_calloc(1, sizeof(Head) + count * size) + 1;
}
EXPORT void* realloc(void* bytes, size_t size) {
  Head* const block = bytes != nullptr ? static_cast<Head*>(bytes) - 1 : nullptr;
  return __libc_realloc(block, sizeof(Head) + size) + 1;
}
EXPORT void free(void* bytes) {
  if (bytes != nullptr) __libc_free(static_cast<Head*>(bytes) - 1);
}
