// libcurl, for who transfers. It brings some twenty-five other libraries along, and most of the
// time to load this one would be theirs. So nothing here is linked against it: the first call of
// one of its functions opens it.
#pragma once

#include <curl/curl.h>

namespace pelmo {

/// Where libcurl's functions are: nowhere, when the machine has none.
struct CurlLibrary {
#define CURL_FUNCTION(name) decltype(&::name) name = nullptr;
#include "http/curl_functions.inc"
#undef CURL_FUNCTION
};

const CurlLibrary& Curl();

/// What libcurl wants at the end. Does nothing when it has not been opened.
void CleanUpCurl();

// The functions stand here under their own names. Without libcurl they answer null or 0, as if it
// had no memory. The parentheses keep libcurl's macros out.
#define CURL_FUNCTION(name)                                   \
  inline constexpr auto name = [](auto... values) {           \
    using Result = decltype((Curl().name)(values...));        \
    return Curl().name ? (Curl().name)(values...) : Result(); \
  };
#include "http/curl_functions.inc"
#undef CURL_FUNCTION

}  // namespace pelmo
