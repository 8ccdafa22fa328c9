// The bus's own log, which shows what its channels do.
#pragma once

#include <string>

#include "bus/error.h"
#include "bus/log/conf.h"

namespace pelmo::bus {

/// "file" for "mlane.log" in the folder, "ring" for memory whose content the next process of this
/// program writes to "mlane_ring.log", or "tcp://HOST:PORT".
KLGDevAny BusLogDevice(const std::string& name, std::string folder);

/// Switches the log on, until the process ends. It takes errors, and everything once a proxy has
/// opened a channel. Only the first call does anything.
MlaneResult mlane_init_log(const KLGDevAny& device);

}  // namespace pelmo::bus
