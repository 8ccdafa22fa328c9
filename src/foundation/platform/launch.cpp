#include "platform/launch.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>

#include "platform/file_descriptor.h"
#include "platform/program_start.h"

extern char** environ;

namespace pelmo::platform {
namespace {

/// As `StartProgram`, but the program's parent is a copy of this process that ends at once. So it
/// is the system that takes leave of the program. The answer comes through a pipe: a host may
/// ignore how its children end, or look for itself.
int StartOrphan(const std::string& system_path, const posix_spawn_file_actions_t& files,
                char* const arguments[]) {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return errno;
  Descriptor reading(ends[0]), writing(ends[1]);
  const pid_t parent = fork();
  if (parent < 0) return errno;
  if (parent == 0) {
    setsid();
    pid_t process = 0;
    const int error = StartProgram(system_path, files, arguments, environ, &process);
    _exit(write(writing.get(), &error, sizeof error) == sizeof error ? 0 : 1);
  }
  writing.Close();
  int error = ECHILD;
  while (read(reading.get(), &error, sizeof error) < 0 && errno == EINTR) {
  }
  while (waitpid(parent, nullptr, 0) < 0 && errno == EINTR) {
  }
  return error;
}

}  // namespace

bool LaunchProgram(const PathText& path, const std::string& argument, const PathText& folder) {
  std::string program = SystemPath(path), only_argument = argument;
  char* arguments[] = {program.data(), only_argument.data(), nullptr};
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addchdir_np(&files, SystemPath(folder).c_str());
  for (int file : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
    posix_spawn_file_actions_addopen(&files, file, "/dev/null", O_RDWR, 0);
  }
  posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
  const int error = StartOrphan(program, files, arguments);
  posix_spawn_file_actions_destroy(&files);
  return error == 0 || FailWith(error);
}

}  // namespace pelmo::platform
