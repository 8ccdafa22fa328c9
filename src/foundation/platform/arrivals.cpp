#include "platform/arrivals.h"

#include <sys/epoll.h>

#include <cerrno>
#include <chrono>
#include <iterator>
#include <thread>

namespace pelmo::platform {

Arrivals& Arrivals::Instance() {
  static Arrivals& arrivals = *new Arrivals;
  return arrivals;
}

Arrivals::Arrivals() : sockets_(epoll_create1(EPOLL_CLOEXEC)) {
  if (!thread_.Start([this] { Wait(); })) is_blind_ = true;
}

void Arrivals::Watch(int socket) {
  epoll_event readable{.events = EPOLLIN | EPOLLET, .data = {}};
  if (epoll_ctl(sockets_.get(), EPOLL_CTL_ADD, socket, &readable) != 0) is_blind_ = true;
}

void Arrivals::Wait() {
  epoll_event events[16];
  while (epoll_wait(sockets_.get(), events, std::size(events), -1) >= 0 || errno == EINTR) {
    Add();
    // The pause limits what a process costs that connects again and again.
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  is_blind_ = true;
}

}  // namespace pelmo::platform
