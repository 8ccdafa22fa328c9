#include "platform/partner_program.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <mutex>
#include <utility>

#include "platform/arrivals.h"
#include "platform/error.h"
#include "platform/program_start.h"
#include "platform/socket.h"

extern char** environ;

namespace pelmo::platform {
namespace {

/// Programs that are on their way out. Whoever starts the next one takes leave of them.
class Ended {
 public:
  static void Add(pid_t process) {
    std::lock_guard lock(mutex());
    processes().push_back(process);
  }
  static void TakeLeave() {
    std::lock_guard lock(mutex());
    std::erase_if(processes(),
                  [](pid_t process) { return waitpid(process, nullptr, WNOHANG) != 0; });
  }

 private:
  static std::mutex& mutex() {
    static std::mutex& mutex = *new std::mutex;
    return mutex;
  }
  static std::vector<pid_t>& processes() {
    static std::vector<pid_t>& processes = *new std::vector<pid_t>;
    return processes;
  }
};

/// Its standard input is the socket; no other file of ours comes along.
int Spawn(const std::string& path, int socket, char** variables, pid_t* process) {
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_adddup2(&files, socket, STDIN_FILENO);
  posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
  std::string name = path;
  char* arguments[] = {name.data(), nullptr};
  const int error = StartProgram(path, files, arguments, variables, process);
  posix_spawn_file_actions_destroy(&files);
  return error;
}

}  // namespace

std::unique_ptr<PartnerProgram> PartnerProgram::Start(const PathText& path,
                                                      const std::vector<std::string>& variables) {
  Ended::TakeLeave();
  int sockets[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, sockets) != 0) {
    SetLastError(ErrorFromErrno(errno));
    return nullptr;
  }
  Descriptor own(sockets[0]), other(sockets[1]);
  std::vector<char*> all;
  for (const std::string& variable : variables) all.push_back(const_cast<char*>(variable.c_str()));
  for (char** variable = environ; *variable != nullptr; ++variable) all.push_back(*variable);
  all.push_back(nullptr);

  pid_t process = 0;
  const int error = Spawn(SystemPath(path), other.get(), all.data(), &process);
  if (error != 0) {
    SetLastError(ErrorFromErrno(error));
    return nullptr;
  }
  return std::unique_ptr<PartnerProgram>(new PartnerProgram(own.Release(), process));
}

PartnerProgram::~PartnerProgram() {
  close(socket_);
  Ended::Add(process_);
  Ended::TakeLeave();
}

bool PartnerProgram::Send(std::string_view packet, const SharedBuffer* memory) {
  if (packet.size() > kLongestPacket) return false;
  iovec data = {const_cast<char*>(packet.data()), packet.size()};
  msghdr message = {.msg_iov = &data, .msg_iovlen = 1};
  alignas(cmsghdr) char attached[CMSG_SPACE(sizeof(int))] = {};
  if (memory != nullptr) {
    message.msg_control = attached;
    message.msg_controllen = sizeof attached;
    cmsghdr* head = CMSG_FIRSTHDR(&message);
    head->cmsg_level = SOL_SOCKET;
    head->cmsg_type = SCM_RIGHTS;
    head->cmsg_len = CMSG_LEN(sizeof(int));
    const int descriptor = memory->descriptor();
    std::memcpy(CMSG_DATA(head), &descriptor, sizeof descriptor);
  }
  return sendmsg(socket_, &message, MSG_DONTWAIT | MSG_NOSIGNAL) >= 0;
}

void PartnerProgram::Wait(std::chrono::milliseconds limit) {
  pollfd socket = {socket_, POLLIN, 0};
  poll(&socket, 1, static_cast<int>(limit.count()));
}

void PartnerProgram::HangUp() { shutdown(socket_, SHUT_RDWR); }

PartnerProgram::State PartnerProgram::Receive(std::string* packet) {
  const ssize_t size = recv(socket_, nullptr, 0, MSG_DONTWAIT | MSG_PEEK | MSG_TRUNC);
  if (size < 0 && (errno == EAGAIN || errno == EINTR)) return State::kNothingYet;
  if (size <= 0) return State::kEnded;
  packet->resize(static_cast<size_t>(size));
  recv(socket_, packet->data(), packet->size(), MSG_DONTWAIT);
  return State::kPacket;
}

PartnerProgram::State PartnerProgram::ReceiveInFrame(std::string* packet) {
  Arrivals& arrivals = Arrivals::Instance();
  if (!std::exchange(is_watched_, true)) arrivals.Watch(socket_);
  const uint64_t count = arrivals.Count();
  if (count == handled_arrivals_) return State::kNothingYet;
  const State state = Receive(packet);
  if (state == State::kNothingYet) handled_arrivals_ = count;
  return state;
}

}  // namespace pelmo::platform
