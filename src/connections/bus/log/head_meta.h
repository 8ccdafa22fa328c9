#pragma once

#include "bus/print/record_printer.h"

namespace pelmo::bus {

/// Describes `MlaneHead` (bus/head.h) to the record printer.
extern const VpkMeta kMlaneHeadMeta;

}  // namespace pelmo::bus
