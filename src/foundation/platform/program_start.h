// How other programs are started. For this folder only.
#pragma once

#include <spawn.h>

#include <string>

namespace pelmo::platform {

/// 0, or the reason as a value of `errno`. Signals are as for any new program.
int StartProgram(const std::string& system_path, const posix_spawn_file_actions_t& files,
                 char* const arguments[], char* const variables[], pid_t* process);

/// The process's variables, as `environ` has them. In a game that has opened the library with
/// `RTLD_DEEPBIND`, the library's `environ` itself is another one, and stays empty.
char** Variables();

}  // namespace pelmo::platform
