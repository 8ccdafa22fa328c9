// The functions of libcurl, which this engine opens as the library does.
#pragma once

#include "http/curl_library.h"

namespace download {

#define CURL_FUNCTION(name) using pelmo::name;
#include "http/curl_functions.inc"
#undef CURL_FUNCTION

}  // namespace download
