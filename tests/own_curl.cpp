// The libcurl of a game, which the library must leave alone.
#include <cstdlib>

extern "C" __attribute__((visibility("default"))) void curl_global_init() { std::abort(); }
