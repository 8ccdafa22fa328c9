// House-keeping of the log, once at each start.
#pragma once

#include <string_view>

namespace pelmo {

/// Deletes the logs that nobody has written to for five days, then the oldest ones while the rest
/// is larger than 50 MiB. `current_log` is neither touched nor counted, and no log is deleted that
/// a process has open. In a folder that `is_shared` with other files, only those count as logs
/// whose names have exactly the form that the library gives them.
void ClearLogFile(std::string_view log_folder, std::string_view current_log,
                  bool is_shared = false);

/// Sets from which level on lines go to the log file: "orva.cfg", section "log", key "level".
void LoadLogLevel();

}  // namespace pelmo
