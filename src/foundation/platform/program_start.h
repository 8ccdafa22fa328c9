// How other programs are started. For this folder only.
#pragma once

#include <spawn.h>

#include <string>
#include <vector>

namespace pelmo::platform {

/// 0, or the reason as a value of `errno`. Signals are as for any new program.
int StartProgram(const std::string& system_path, const posix_spawn_file_actions_t& files,
                 char* const arguments[], char* const variables[], pid_t* process);

/// The variables for a program, with null at their end: those of this process but LD_LIBRARY_PATH,
/// which may lead to libraries of the game that are too old for the program.
std::vector<char*> VariablesForPrograms();

}  // namespace pelmo::platform
