#include "platform/process_watch.h"

#include <poll.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "platform/file_descriptor.h"

namespace pelmo::platform {

std::unique_ptr<ProcessWatch> ProcessWatch::Start(uint32_t process) {
  const auto descriptor = static_cast<int>(syscall(SYS_pidfd_open, process, 0));
  if (descriptor < 0) {
    FailWith();
    return nullptr;
  }
  return std::unique_ptr<ProcessWatch>(new ProcessWatch(descriptor));
}

ProcessWatch::~ProcessWatch() { close(descriptor_); }

bool ProcessWatch::HasEnded() const {
  pollfd state = {descriptor_, POLLIN, 0};
  return poll(&state, 1, 0) == 1;
}

}  // namespace pelmo::platform
