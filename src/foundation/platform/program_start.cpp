#include "platform/program_start.h"

#include <dlfcn.h>

#include <csignal>

namespace pelmo::platform {

int StartProgram(const std::string& system_path, const posix_spawn_file_actions_t& files,
                 char* const arguments[], char* const variables[], pid_t* process) {
  posix_spawnattr_t how;
  posix_spawnattr_init(&how);
  sigset_t signals;
  sigemptyset(&signals);
  posix_spawnattr_setsigmask(&how, &signals);
  sigfillset(&signals);
  posix_spawnattr_setsigdefault(&how, &signals);
  posix_spawnattr_setflags(&how, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
  const int error = posix_spawn(process, system_path.c_str(), &files, &how, arguments, variables);
  posix_spawnattr_destroy(&how);
  return error;
}

char** Variables() {
  static char* none[] = {nullptr};
  char** const variables = *static_cast<char***>(dlsym(dlopen(nullptr, RTLD_LAZY), "environ"));
  return variables != nullptr ? variables : none;  // null after `clearenv`
}

}  // namespace pelmo::platform
