#include <fcntl.h>
#include <sys/uio.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "platform/text.h"

namespace pelmo::platform {
namespace {

const std::string& OutputPath() {
  static const std::string& path = *new std::string([] {
    const char* value = std::getenv("ORVA_DEBUG_OUTPUT");
    return value == nullptr ? "" : value;
  }());
  return path;
}

}  // namespace

// The file is opened anew for each line: the host could close a descriptor that stays open, and get
// its number for a file of its own. Only people who search for a fault use this, so speed is no
// concern.
void DebugOutput(std::string_view text) {
  if (OutputPath().empty()) return;
  const int file = open(OutputPath().c_str(),
                        O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NOCTTY | O_NONBLOCK, 0600);
  if (file < 0) return;
  char line_end = '\n';
  const iovec parts[] = {{const_cast<char*>(text.data()), text.size()}, {&line_end, 1}};
  [[maybe_unused]] const ssize_t written = writev(file, parts, 2);
  close(file);
}

}  // namespace pelmo::platform
