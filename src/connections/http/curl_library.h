// Opens libcurl when one of its functions is first called. libcurl needs some twenty-five other
// libraries: linked against it, this library would take most of its loading time for them.
#pragma once

#include <curl/curl.h>

#include <cstdlib>
#include <cstring>
#include <string_view>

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
  if (curl.curl_multi_wakeup == nullptr) return {};  // there is none, or one from before 7.68
  // The game's libcurl, where the system's can't be loaded, may use another OpenSSL than this
  // library.
  const char* const tls = curl.curl_version_info(CURLVERSION_NOW)->ssl_version;
  return tls != nullptr && std::string_view(tls).starts_with("OpenSSL/3.") ? curl : CurlLibrary();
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

/// Lets a transfer and its redirects use no other protocol than http and https.
inline void AllowOnlyHttp(CURL* easy) {
  constexpr long kProtocols = CURLPROTO_HTTP | CURLPROTO_HTTPS;
  // A libcurl from before 7.85 doesn't know the option that replaces this one.
  CURL_IGNORE_DEPRECATION(curl_easy_setopt(easy, CURLOPT_PROTOCOLS, kProtocols);)
}

}  // namespace pelmo
