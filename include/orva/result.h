// The results that operations of the library answer and that their events carry.
#pragma once

#include <cstdint>

#include "orva/base_string.h"
#include "orva/export.h"

namespace pelmo {

/// Success is 0. Some results have no name here:
///
///   1000000 + N  a transfer failed: with the HTTP status N, or with libcurl's error N below 100
///   1010008      the platform is offline, as its client says
///   1010013      a server has refused the request, or its reply can't be read
///
/// Errors of the platform's servers are passed on unchanged.
enum OrvaResult : std::int32_t {
#define ORVA_RESULT(name, value) name = value,
#include "orva/result_codes.inc"
#undef ORVA_RESULT
};

/// "kErrorInvalidParam" for that result; "the error code is: 7" for one without a name.
ORVA_API OrvaBaseString ResultText(OrvaResult result);

}  // namespace pelmo
