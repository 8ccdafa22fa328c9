#include "platform/program_start.h"

#include <dlfcn.h>

#include <csignal>
#include <string_view>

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

std::vector<char*> VariablesForPrograms() {
  // In a game that has opened the library with `RTLD_DEEPBIND`, the library's `environ` itself is
  // another one, and stays empty.
  char** variable = *static_cast<char***>(dlsym(dlopen(nullptr, RTLD_LAZY), "environ"));
  std::vector<char*> variables;
  for (; variable != nullptr && *variable != nullptr; ++variable) {  // null after `clearenv`
    const bool is_games = std::string_view(*variable).starts_with("LD_LIBRARY_PATH=");
    if (!is_games) variables.push_back(*variable);
  }
  variables.push_back(nullptr);
  return variables;
}

}  // namespace pelmo::platform
