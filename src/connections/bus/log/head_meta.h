#pragma once

#include "bus/print/record_printer.h"

namespace pelmo::bus {

/// Describes `MlaneHead` (bus/head.h) to the record printer, with all that it consists of.
extern const VpkLibrary kMlaneHeadLibrary;

}  // namespace pelmo::bus
