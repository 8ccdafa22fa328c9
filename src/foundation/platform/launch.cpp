#include "platform/launch.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>

#include "platform/error.h"
#include "platform/file_descriptor.h"
#include "platform/program_start.h"

namespace pelmo::platform {
namespace {

/// The files that a started program gets: its standard streams lead to /dev/null, and there are no
/// others but `kept`, where that is open.
class InheritedFiles {
 public:
  explicit InheritedFiles(const Descriptor& kept = Descriptor()) {
    int next = STDERR_FILENO + 1;
    posix_spawn_file_actions_init(&actions_);
    for (int file : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
      posix_spawn_file_actions_addopen(&actions_, file, "/dev/null", O_RDWR, 0);
    }
    if (kept) posix_spawn_file_actions_adddup2(&actions_, kept.get(), next++);
    posix_spawn_file_actions_addclosefrom_np(&actions_, next);
  }
  ~InheritedFiles() { posix_spawn_file_actions_destroy(&actions_); }
  InheritedFiles(const InheritedFiles&) = delete;
  InheritedFiles& operator=(const InheritedFiles&) = delete;

  posix_spawn_file_actions_t* get() { return &actions_; }

 private:
  posix_spawn_file_actions_t actions_;
};

struct Started {
  int error = ECHILD;
  pid_t process = 0;
};

/// As `StartProgram`, but the program's parent is a copy of this process that ends at once, so that
/// the system, and not the host, has to collect the program's exit code. The copy answers through a
/// socket, since the host may ignore the exit codes of its children or collect them itself.
/// `program` receives a descriptor that becomes readable when the program has ended. The copy stays
/// until this descriptor is open, so that the program's number can't belong to another process by
/// then.
int StartOrphan(const std::string& system_path, InheritedFiles& files, char* const arguments[],
                Descriptor* program) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) return errno;
  Descriptor own(ends[0]), other(ends[1]);
  // The list is made before the fork: in the copied process, another thread may have left the
  // loader's or the heap's lock taken for ever.
  const std::vector<char*> variables = VariablesForPrograms();
  const pid_t parent = fork();
  if (parent < 0) return errno;
  if (parent == 0) {
    close(own.Release());
    setsid();
    Started started;
    started.error =
        StartProgram(system_path, *files.get(), arguments, variables.data(), &started.process);
    char end;
    const bool told = send(other.get(), &started, sizeof started, MSG_NOSIGNAL) > 0;
    _exit(told && recv(other.get(), &end, 1, 0) == 0 ? 0 : 1);
  }
  other.Close();
  Started started;
  while (recv(own.get(), &started, sizeof started, 0) < 0 && errno == EINTR) {
  }
  if (started.error == 0) {
    *program = Descriptor(static_cast<int>(syscall(SYS_pidfd_open, started.process, 0)));
    if (!*program) started.error = errno;
  }
  shutdown(own.get(), SHUT_RDWR);  // also where another copy of this process holds it
  while (waitpid(parent, nullptr, 0) < 0 && errno == EINTR) {
  }
  return started.error;
}

}  // namespace

bool LaunchProgram(const PathText& path, const std::string& argument, const PathText& folder) {
  std::string program = SystemPath(path), only_argument = argument;
  char* arguments[] = {program.data(), only_argument.data(), nullptr};
  InheritedFiles files;
  posix_spawn_file_actions_addchdir_np(files.get(), SystemPath(folder).c_str());
  Descriptor launched;
  const int error = StartOrphan(program, files, arguments, &launched);
  return error == 0 || FailWith(error);
}

bool RunProgram(const PathText& path, const PathText& locked_folder, std::stop_token stop) {
  std::string program = SystemPath(path);
  char* arguments[] = {program.data(), nullptr};
  const Descriptor lock = OpenDescriptor(SystemPath(locked_folder), O_RDONLY | O_DIRECTORY);
  TryLock(lock.get(), LOCK_SH);  // shared, so that several programs can run
  InheritedFiles files(lock);
  Descriptor running;
  const int error = StartOrphan(program, files, arguments, &running);
  if (error != 0) return FailWith(error);
  const uint32_t ended = SocketWait().Wait(running, POLLIN, stop);
  if (ended != kNoError) {
    SetLastError(ended);
    return false;
  }
  TryLock(lock.get(), LOCK_UN);  // also where the program has left others behind
  return true;
}

}  // namespace pelmo::platform
