// What the operations of the library answer, and what their events carry.
#pragma once

#include <cstdint>

#include "orva/base_string.h"
#include "orva/export.h"

namespace pelmo {

/// Success is 0. Numbers without a name are possible, such as
///
///   1000000 + N  a transfer failed: with the HTTP status N, or with libcurl's error N below 100
///   1010008      the platform is offline, as its client says
///   1010013      a server refused, or its reply makes no sense
///
/// and errors of the platform's servers as they are.
enum OrvaResult : std::int32_t {
#define ORVA_RESULT(name, value) name = value,
#include "orva/result_codes.inc"
#undef ORVA_RESULT
};

/// "kErrorInvalidParam" for that result; "the error code is: 7" for one without a name.
ORVA_API OrvaBaseString ResultText(OrvaResult result);

}  // namespace pelmo
