// Opens libcurl when one of its functions is first called. libcurl needs some twenty-five other
// libraries: linked against it, this library would take most of its loading time for them.
#pragma once

#include <curl/curl.h>

#include <cstdlib>
#include <cstring>

#include "platform/module.h"

namespace pelmo {

/// Pointers to libcurl's functions; null when the machine has no libcurl, and when the library was
/// stopped before it needed any.
struct CurlLibrary {
#define CURL_FUNCTION(name) decltype(&::name) name = nullptr;
#include "http/curl_functions.inc"
#undef CURL_FUNCTION
};

/// For `Curl`, which the library and its download engine each have.
inline CurlLibrary LoadCurl() {
  const platform::Module module = platform::Module::LoadCurl();
  CurlLibrary curl;
#define CURL_FUNCTION(name) curl.name = module.Find<decltype(::name)>(#name);
#include "http/curl_functions.inc"
#undef CURL_FUNCTION
  // A game's libcurl from before 7.83, on a machine without another one, may use another OpenSSL
  // than this library.
  return curl.curl_easy_header != nullptr ? curl : CurlLibrary();
}

/// Starts libcurl with this process's heap. By itself, a libcurl that is kept apart from the game
/// would not find the game's own `malloc`, from which the C library gives it some memory.
inline CURLcode StartCurl(const CurlLibrary& curl) {
  return curl.curl_global_init_mem(CURL_GLOBAL_ALL, malloc, free, realloc, strdup, calloc);
}

const CurlLibrary& Curl();

/// Calls libcurl's own clean-up function. Does nothing when libcurl has not been opened.
void CleanUpCurl();

// Functions with libcurl's own names. On a machine without libcurl they answer null or 0, as
// libcurl does when it has no memory. The parentheses keep libcurl's macros of the same names out.
#define CURL_FUNCTION(name)                                   \
  inline constexpr auto name = [](auto... values) {           \
    using Result = decltype((Curl().name)(values...));        \
    return Curl().name ? (Curl().name)(values...) : Result(); \
  };
#include "http/curl_functions.inc"
#undef CURL_FUNCTION

}  // namespace pelmo
