// What the operations of the library answer, and what their events carry.
#pragma once

#include <cstdint>

#include "orva/base_string.h"
#include "orva/export.h"

namespace pelmo {

/// Success is 0. Numbers without a name are possible: errors of the platform's servers come
/// through as they are.
enum OrvaResult : std::int32_t {
#define ORVA_RESULT(name, value) name = value,
#include "orva/result_codes.inc"
#undef ORVA_RESULT
};

/// "kErrorInvalidParam" for that result; "the error code is: 7" for one without a name.
ORVA_API OrvaBaseString ResultText(OrvaResult result);

}  // namespace pelmo
