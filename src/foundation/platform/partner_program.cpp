/*
 * Starts a program with one end of a socket pair as its standard input and exchanges messages with
 * it. Messages to send wait in a queue under a mutex; sending, receiving and waiting first push
 * out what the socket takes. An event descriptor wakes a thread in `Wait` when another one has
 * left something in the queue. The receiving side has no lock, so one thread at a time may
 * receive. Programs whose object is gone are listed and collected later, so that nothing waits for
 * their end.
 */
#include "platform/partner_program.h"

#include <fcntl.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <mutex>
#include <ranges>
#include <utility>

#include "platform/arrivals.h"
#include "platform/error.h"
#include "platform/program_start.h"
#include "platform/socket.h"

namespace pelmo::platform {
namespace {

constexpr size_t kLongestPacket = 128 * 1024;
constexpr char kPiece = '+', kLastPiece = '=';

/// Programs that are on their way out. Whoever starts the next one takes leave of them.
class Ended {
 public:
  static void Add(pid_t process) {
    std::lock_guard lock(mutex());
    processes().push_back(process);
  }
  static void TakeLeave() {
    std::lock_guard lock(mutex());
    // 0 means that the program still runs. Its number is removed when it has ended and this call
    // has collected it, or when there is no such child (-1).
    std::erase_if(processes(),
                  [](pid_t process) { return waitpid(process, nullptr, WNOHANG) != 0; });
  }

 private:
  static std::mutex& mutex() {
    // Never destroyed, so that an object that goes while the process exits can still use it.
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
  // `other` closes when this function returns, so that only the program holds that end and its
  // exit shows here as the end of the socket.
  Descriptor own(sockets[0]), other(sockets[1]), wake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
  if (!wake) {
    SetLastError(ErrorFromErrno(errno));
    return nullptr;
  }
  std::vector<char*> all;
  for (const std::string& variable : variables) all.push_back(const_cast<char*>(variable.c_str()));
  for (char* variable : VariablesForPrograms()) all.push_back(variable);  // null comes last

  pid_t process = 0;
  const int error = Spawn(SystemPath(path), other.get(), all.data(), &process);
  if (error != 0) {
    SetLastError(ErrorFromErrno(error));
    return nullptr;
  }
  return std::unique_ptr<PartnerProgram>(
      new PartnerProgram(own.Release(), wake.Release(), process));
}

PartnerProgram::~PartnerProgram() {
  close(socket_);
  close(wake_);
  Ended::Add(process_);
  Ended::TakeLeave();
}

bool PartnerProgram::Send(std::string message, std::shared_ptr<SharedBuffer> memory) {
  constexpr size_t kMostWaiting = 10'000, kMostBytes = 256 << 20;
  std::lock_guard lock(mutex_);
  waiting_.push_back({std::move(message), std::move(memory)});
  const bool is_there = SendWaiting();
  size_t bytes = 0;  // behind the first message, which may have any size
  for (const Message& later : waiting_ | std::views::drop(1)) bytes += later.text.size();
  if (waiting_.size() > kMostWaiting || bytes > kMostBytes) {
    HangUp();
    waiting_.clear();
  }
  // A thread in `Wait` may be polling for input alone; this makes it look again and ask for room
  // too.
  if (!waiting_.empty()) eventfd_write(wake_, 1);
  return is_there;
}

/// False when the program has gone.
bool PartnerProgram::SendWaiting() {
  while (!waiting_.empty()) {
    Message& message = waiting_.front();
    if (!SendPiece(message)) return errno == EAGAIN;
    if (message.sent == message.text.size()) waiting_.pop_front();
  }
  return true;
}

bool PartnerProgram::HasMoreToSend() {
  std::lock_guard lock(mutex_);
  SendWaiting();
  return !waiting_.empty();
}

bool PartnerProgram::SendPiece(Message& message) {
  const size_t left = message.text.size() - message.sent;
  // Judged by the whole text and not by what is left, since the last piece needs its sign too.
  // 300,000 bytes go as "+" with 131,071, "+" with 131,071 and "=" with 37,858.
  const bool is_whole = message.text.size() <= kLongestPacket;
  const size_t size = is_whole ? left : std::min(left, kLongestPacket - 1);
  char sign = size < left ? kPiece : kLastPiece;
  iovec data[] = {{&sign, is_whole ? 0u : 1u}, {message.text.data() + message.sent, size}};
  msghdr packet = {.msg_iov = data, .msg_iovlen = std::size(data)};
  alignas(cmsghdr) char attached[CMSG_SPACE(sizeof(int))] = {};
  // The descriptor goes with the last piece only, so it comes once and together with the message's
  // end.
  if (message.memory && size == left) {
    packet.msg_control = attached;
    packet.msg_controllen = sizeof attached;
    cmsghdr* head = CMSG_FIRSTHDR(&packet);
    head->cmsg_level = SOL_SOCKET;
    head->cmsg_type = SCM_RIGHTS;
    head->cmsg_len = CMSG_LEN(sizeof(int));
    const int descriptor = message.memory->descriptor();
    std::memcpy(CMSG_DATA(head), &descriptor, sizeof descriptor);
  }
  if (sendmsg(socket_, &packet, MSG_DONTWAIT | MSG_NOSIGNAL) < 0) return false;
  message.sent += size;
  return true;
}

void PartnerProgram::Wait() {
  const int socket_events = HasMoreToSend() ? POLLIN | POLLOUT : POLLIN;
  pollfd events[] = {{socket_, static_cast<short>(socket_events), 0}, {wake_, POLLIN, 0}};
  poll(events, std::size(events), -1);
  eventfd_t wakes;
  // Resets the count, or the next poll would return at once. It does not block when the socket
  // ended the wait, as the descriptor was made with EFD_NONBLOCK.
  eventfd_read(wake_, &wakes);
}

void PartnerProgram::HangUp() { shutdown(socket_, SHUT_RDWR); }

PartnerProgram::State PartnerProgram::Receive(std::string* message) {
  HasMoreToSend();
  for (;;) {
    // Asks for the size of the next packet and leaves it there, so that the buffer can be made to
    // fit: a packet that is read into a smaller one loses its rest.
    const ssize_t size = recv(socket_, nullptr, 0, MSG_DONTWAIT | MSG_PEEK | MSG_TRUNC);
    if (size < 0 && (errno == EAGAIN || errno == EINTR)) return State::kNothingYet;
    if (size <= 0) return State::kEnded;
    message->resize(static_cast<size_t>(size));
    recv(socket_, message->data(), message->size(), MSG_DONTWAIT);
    const char sign = message->front();
    if (sign != kPiece && sign != kLastPiece) return State::kMessage;
    begun_.append(*message, 1);
    // If the next piece has not come yet, the call ends with kNothingYet, and `begun_` keeps the
    // text for a later one.
    if (sign == kPiece) continue;
    *message = std::exchange(begun_, {});
    return State::kMessage;
  }
}

PartnerProgram::State PartnerProgram::ReceiveInFrame(std::string* message) {
  Arrivals& arrivals = Arrivals::Instance();
  if (!std::exchange(is_watched_, true)) arrivals.Watch(socket_);
  // Read before receiving: what arrives meanwhile makes the next count differ, so it is not
  // missed.
  const uint64_t count = arrivals.Count();
  if (count == handled_arrivals_ && !HasMoreToSend()) return State::kNothingYet;
  const State state = Receive(message);
  // Only an emptied socket counts as handled; after a message there may be more.
  if (state == State::kNothingYet) handled_arrivals_ = count;
  return state;
}

}  // namespace pelmo::platform
